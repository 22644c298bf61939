#pragma once

#include "quarnel/base/Buffer.h"
#include "quarnel/image/Image.h"

namespace quarnel::gis::maps {

/// Reads the first picture of a GIF file as `RGB24`, without its transparency. The bytes come from
/// the network, which is why they are not handed to FreeImage.
bool readGIF(Image& image, Buffer& data);

}  // namespace quarnel::gis::maps
