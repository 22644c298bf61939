#pragma once

#include <array>

#include "libs/imagecore/tic_image.h"

namespace Fenra {

inline constexpr int kNarrowestPatch = 16;

/// The sums of a, b, a², b² and ab over the pixels of two patches of one size. Their rows are
/// contiguous, and no shorter than `kNarrowestPatch`.
std::array<double, 5> MeasurePatches(const ByteImage& first, const ByteImage& second);

}  // namespace Fenra
