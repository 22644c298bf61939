#pragma once

#include "libs/imagecore/tic_image.h"

// The score maps of `CoarseTranslationEstimator`. A map has an odd size and the shift (0, 0) at its
// centre; its cell for the shift t compares A(p) with B(p - t). Distances are stored negated, so
// that higher is better. A cell that cannot be scored is left as it is.
namespace Tessel::ScoreMaps {

/// Adds to all pixels what moves the mean to 128, saturating. The mean is that of `region` (the
/// whole image if it is invalid or empty) where `mask` (unless it is empty) is not zero.
void normaliseBrightness(tic_grey_image& image, const tic_rectangle<int>& region,
                         const tic_grey_image& mask);

/// Compares the pairs whose pixels both lie in `region`, far edges included, and in `mask`. Of the
/// difference between the means of the two parts that overlap, it takes no account.
void meanAbsoluteDifference(const tic_grey_image& A, const tic_grey_image& B,
                            const tic_rectangle<int>& region, const tic_grey_image& mask,
                            tic_float_image& map);

/// These slide the middle of B's region over A's. False when the region does not lie in the
/// images or leaves no middle.
bool squaredDistance(const tic_grey_image& A, const tic_grey_image& B,
                     const tic_rectangle<int>& region, tic_float_image& map);
bool crossCorrelation(const tic_grey_image& A, const tic_grey_image& B,
                      const tic_rectangle<int>& region, tic_float_image& map);

}  // namespace Tessel::ScoreMaps
