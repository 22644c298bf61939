#pragma once

#include "libs/imagecore/tic_image.h"

namespace quarnel::vision::sim {

/// A copy of a picture in which what lies around the masked pixels (0 in the mask) goes on across
/// them. Else a caption would show in the features beside it, at the same place in every picture.
/// What lies beyond a mask that is too small is not masked.
tic_grey_image fillMasked(const tic_grey_image& image, const tic_grey_image& mask);

}  // namespace quarnel::vision::sim
