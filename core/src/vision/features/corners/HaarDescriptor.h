#pragma once

#include <vector>

#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// The 15 lowest Haar frequencies, without the mean, of the pixels from (x - 3, y - 3) to
/// (x + 4, y + 4), at unit length. Pixels outside the grey image are black.
std::vector<double> getHaarDescriptor(const Image& grey, int x, int y);

}  // namespace quarnel::vision
