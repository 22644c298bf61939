#pragma once

#include "libs/imagecore/tic_image.h"

/// Smooth with a 5 x 5 Gaussian into `dst`, which is resized. Its outer two rows and columns are 0.
void tic_gauss5x5_8u(const tic_grey_image& src, tic_grey_image& dst);
void tic_gauss5x5_32f(const tic_float_image& src, tic_float_image& dst);

/// Repairs the pixels of an 8-bit image where `mask` differs from `value`.
///
/// Each run of them, with two more pixels at either end, becomes a ramp between the pixels beyond:
/// first along the rows, and then, averaged with that, along the columns. Only runs that end three
/// pixels inside `rect` are repaired. A `rect` that leaves the image or the mask fails a check.
void tic_fill_masked_runs(tic_image_base& image, const tic_grey_image& mask, std::uint8_t value,
                          const tic_rectangle<int>& rect);
