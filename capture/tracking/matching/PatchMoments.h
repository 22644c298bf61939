#pragma once

#include "libs/imagecore/tic_image.h"

namespace Fenra {

/// Totals over the pairs of pixels of two patches.
struct VPatchMoments {
    double a = 0, b = 0, aa = 0, bb = 0, ab = 0;
};

/// Of patches of one size, at least this wide, with rows that are contiguous.
VPatchMoments MeasurePatches(const ByteImage& first, const ByteImage& second);
inline constexpr int kNarrowestPatch = 16;

}  // namespace Fenra
