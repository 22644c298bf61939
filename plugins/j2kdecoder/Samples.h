#pragma once

#include "plugins/support/Bytes.h"
#include "quarnel/image/Image.h"

// `Image::readJPEG2000` gives samples as they are coded. These make a picture to look at of them.
namespace quarnel::plugins {

/// Brings samples of fewer than eight bits to the full range. `file` is what `image` was read from.
void widenSamples(Image& image, ByteSpan file);

/// From sYCC, which unlike video uses the whole range of a byte, to `BGR24`.
bool convertSYCC(const Image& ycc, Image& bgr);

}  // namespace quarnel::plugins
