#pragma once

#include "core/src/image/files/Endpoints.h"

namespace quarnel::imagefiles {

/// That of a file's first picture. Nothing where it is of a kind that cannot be read, or larger
/// than the file can plausibly hold.
std::optional<Size> sizeOfTiff(ByteSpan file);

/// Reads the first picture as it is stored: as `BGRA32` where it is transparent, else as `BGR24`,
/// or `greySpace` if it is grey.
bool readTiff(Image& image, ByteSpan file, Image::ColorSpaceEnum greySpace = Image::BGR24);

}  // namespace quarnel::imagefiles
