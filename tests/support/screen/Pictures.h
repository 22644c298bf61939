#pragma once

#include <algorithm>
#include <cstdlib>
#include <stdexcept>

#include "quarnel/base/Color.h"
#include "quarnel/image/Image.h"

// Pictures to draw, and what became of them. Rows are counted from the top whatever the origin.
namespace quarnel::test {

inline unsigned int rowInMemory(const Image& image, unsigned int y) {
    return image.getOrigin() == Image::TOP_LEFT ? y : image.getHeight() - 1 - y;
}

/// Red, green and blue.
inline Color pixelOf(const Image& image, unsigned int x, unsigned int y) {
    unsigned char r, g, b;
    image.getRGB(x, rowInMemory(image, y), r, g, b);
    return {r, g, b};
}

/// Shows the same picture whatever the colour space: nearly no two pixels of it are alike.
inline void paint(Image& image, const Size& size, Image::ColorSpaceEnum space,
                  Image::OriginEnum origin) {
    if (!image.setParameters(size, space, origin)) throw std::bad_alloc();
    for (unsigned int y = 0; y < size.getHeight(); ++y) {
        for (unsigned int x = 0; x < size.getWidth(); ++x) {
            const auto level = [](unsigned int value) { return static_cast<unsigned char>(value); };
            image.setRGBA(x, rowInMemory(image, y), level(x), level(y), level(x / 7 + y * 5), 255);
        }
    }
}

/// The largest difference between two pictures of one size, in any colour of any pixel.
inline int largestDifference(const Image& a, const Image& b) {
    if (!(a.getSize() == b.getSize()) || a.getWidth() == 0) return 256;
    int largest = 0;
    for (unsigned int y = 0; y < a.getHeight(); ++y) {
        for (unsigned int x = 0; x < a.getWidth(); ++x) {
            const Color p = pixelOf(a, x, y), q = pixelOf(b, x, y);
            for (const int difference : {p.getRed() - q.getRed(), p.getGreen() - q.getGreen(),
                                         p.getBlue() - q.getBlue()}) {
                largest = std::max(largest, std::abs(difference));
            }
        }
    }
    return largest;
}

/// The box around the pixels of a colour, from the top left corner; empty if there are none.
inline Rectangle boundsOf(const Image& image, const Color& color) {
    Rectangle bounds;
    for (unsigned int y = 0; y < image.getHeight(); ++y) {
        for (unsigned int x = 0; x < image.getWidth(); ++x) {
            if (pixelOf(image, x, y) == color) {
                bounds.include(Point<int>(static_cast<int>(x), static_cast<int>(y)));
            }
        }
    }
    return bounds;
}

}  // namespace quarnel::test
