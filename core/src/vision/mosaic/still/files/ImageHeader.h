#pragma once

#include <optional>
#include <string>

#include "core/src/vision/mosaic/still/files/FreeImageLibrary.h"

namespace quarnel::vision::sim {

struct ImageHeader {
    int width = 0;
    int height = 0;
    /// The bytes that hold the tags, laid out as a TIFF file; empty if there are none.
    std::string tags;
    /// A BMP file was cut off.
    bool lacksPixels = false;
};

/// JPEG, PNG, TIFF or BMP, by the extension; otherwise `FIF_UNKNOWN`.
FREE_IMAGE_FORMAT getFormatOfName(const std::string& path);

/// Nothing unless the file can safely be decoded, and is of a plausible size for its length.
std::optional<ImageHeader> loadImageHeader(const std::string& path);

}  // namespace quarnel::vision::sim
