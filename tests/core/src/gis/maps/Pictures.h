/*
 * Turns an image into a string, so that tests can compare two with ==.
 */
#pragma once

#include <string>

#include "quarnel/image/Image.h"

namespace quarnel::gis {

/// The shape and the pixels, for comparing.
inline std::string contentsOf(const Image& image) {
    std::string contents =
        std::to_string(image.getWidth()) + "/" + std::to_string(image.getColorSpace()) + "/";
    for (unsigned int y = 0; y < image.getHeight(); ++y) {
        // Row by row, because the stride may include padding that is no part of the picture.
        const unsigned char* row = image.getBaseAddress() + y * image.getStride();
        contents.append(row, row + image.getWidth() * image.getBytesPerPixel());
    }
    return contents;
}

}  // namespace quarnel::gis
