#pragma once

#include <tiffio.h>

#include <memory>

#include "core/src/image/files/Endpoints.h"

/// libtiff, whose messages about our files reach neither the host's handlers nor its screen.
namespace quarnel::imagefiles {

using TiffFile = std::unique_ptr<TIFF, decltype(&TIFFClose)>;
using TiffOptions = std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)>;

/// For opening one file. `isDamaged`, which has to outlive that, is set as soon as pixels are lost.
TiffOptions quietTiffOptions(bool& isDamaged);

/// A file in memory: the bytes to read, or those that were written.
struct TiffMemory {
    ByteSpan input;
    Bytes output;
    toff_t position = 0;
    bool isDamaged = false;
};

/// For `mode` "r" at the first picture, and null unless the directory of that can be read.
TiffFile openTiff(TiffMemory& file, const char* mode);

}  // namespace quarnel::imagefiles
