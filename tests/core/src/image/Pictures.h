/*
 * Builds images from given bytes or seeded noise, reads their pixels back as plain bytes and
 * measures how far two such runs differ. Reading and filling walk plane by plane and row by row,
 * so bytes given to a picture come back in the same order.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "core/src/image/Planes.h"
#include "tests/support/Files.h"

namespace quarnel::test {

inline constexpr Image::ColorSpaceEnum kColorSpaces[] = {
    Image::RGB24,  Image::RGB32,     Image::RGBA32, Image::BGR24,  Image::BGR32,
    Image::BGRA32, Image::GREYSCALE, Image::YUV420, Image::YUV422, Image::YUV444};

/// The pixels of all planes, without the gaps between rows.
inline Bytes pixelsOf(const Image& image) {
    Bytes pixels;
    for (unsigned int plane = 0; plane < image.getNumberOfPlanes(); ++plane) {
        for (unsigned int y = 0; y < planes::height(image, plane); ++y) {
            const unsigned char* row = planes::row(image, y, plane);
            pixels.insert(pixels.end(), row, row + planes::rowLength(image, plane));
        }
    }
    return pixels;
}

/// An image that starts with given pixels, or with seeded noise.
struct Picture : Image {
    Picture(const Size& size, ColorSpaceEnum space, const Bytes& pixels) {
        EXPECT_TRUE(setParameters(size, space, TOP_LEFT));
        std::size_t next = 0;
        for (unsigned int plane = 0; plane < getNumberOfPlanes(); ++plane) {
            for (unsigned int y = 0; y < planes::height(*this, plane); ++y) {
                // Given bytes repeat when they run out, so {7} fills the whole image. They must
                // not be empty, for that would divide by zero. Padding after a row is left alone.
                std::generate_n(planes::row(*this, y, plane), planes::rowLength(*this, plane),
                                [&] { return pixels[next++ % pixels.size()]; });
            }
        }
    }

    // Four bytes per pixel are enough for any of the listed colour spaces, so the noise does not
    // repeat within an image.
    static Picture noise(const Size& size, ColorSpaceEnum space, std::uint32_t seed = 1) {
        return {size, space,
                randomBytes(std::size_t{4} * size.getWidth() * size.getHeight(), seed)};
    }
};

/// The largest difference between two runs of samples; 256 if their lengths differ.
inline int largestDifference(const Bytes& first, const Bytes& second) {
    if (first.size() != second.size()) {
        return 256;
    }
    int largest = 0;
    for (std::size_t i = 0; i < first.size(); ++i) {
        // The bytes are promoted to int before the subtraction, so a negative difference is kept.
        largest = std::max(largest, std::abs(first[i] - second[i]));
    }
    return largest;
}

}  // namespace quarnel::test
