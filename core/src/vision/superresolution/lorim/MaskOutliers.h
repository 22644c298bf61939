#pragma once

#include "core/src/vision/superresolution/lorim/Conventions.h"

namespace Lorim {

/// Makes `mask` as large as `observed`, with 255 where a pixel differs by more than `threshold`
/// (from 0 to 1) from the cubic interpolation of `model`, and 0 elsewhere and beyond the model. `P`
/// maps the model to the observed image.
void MaskOutliers(const tic_grey_image& model, const tic_grey_image& observed,
                  const tnl_matrix_3x3& P, double threshold, tic_grey_image& mask);

/// The larger value of each pixel. `merged` may be one of the two, which have one size.
void MergeMasks(const tic_grey_image& MaskA, const tic_grey_image& MaskB, tic_grey_image& merged);

}  // namespace Lorim
