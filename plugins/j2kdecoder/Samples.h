#pragma once

#include "quarnel/image/Image.h"

namespace quarnel::plugins {

/// To `BGR24` from sYCC as `Image::readJPEG2000` gives it: unlike video, with the whole range of a
/// byte.
bool convertSYCC(const Image& ycc, Image& bgr);

}  // namespace quarnel::plugins
