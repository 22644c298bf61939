#pragma once

#include "core/src/vision/mosaic/still/stage/Falloff.h"
#include "libs/imagecore/ops/tic_tone.h"
#include "libs/imagecore/tic_image.h"

namespace quarnel::vision::sim {

/// Applies the gain, and makes up for what the lens has darkened. Leaves 16-bit images alone.
template <class Image>
void evenOut(Image& image, const Falloff& falloff, double gain);

/// What that makes of each level on the whole: the levels that are as common afterwards.
tic_lut findEvenLevels(const tic_grey_image& thumbnail, const Falloff& falloff, double gain);

}  // namespace quarnel::vision::sim
