#pragma once

#include <algorithm>
#include <array>

#include "core/src/image/Planes.h"

/// Pixel access across colour spaces, for `ImageUtilities`.
namespace quarnel::pixels {

/// Indexed by `Image::ChannelEnum`.
using Rgba = std::array<unsigned char, 4>;

inline Rgba read(const Image& image, int x, int y) {
    Rgba pixel;
    image.getRGBA(x, y, pixel[0], pixel[1], pixel[2], pixel[3]);
    return pixel;
}

inline void write(Image& image, int x, int y, const Rgba& pixel) {
    image.setRGBA(x, y, pixel[0], pixel[1], pixel[2], pixel[3]);
}

/// Whether every plane of the image's colour space has samples.
inline bool exist(const Image& image) {
    return image.getBytesPerPixel() > 0 && image.getBaseAddress() && planes::width(image, 1) > 0 &&
           planes::height(image, 1) > 0;
}

/// The sample of a plane that belongs to a pixel. The last column or row of a wrapped image of odd
/// size has no chroma of its own, and shares its neighbour's.
template <typename AnyImage>
auto& sample(AnyImage& image, unsigned int plane, unsigned int x, unsigned int y) {
    const planes::Subsampling shift = planes::subsampling(image.getColorSpace(), plane);
    return *planes::at(image, std::min(x >> shift.x, planes::width(image, plane) - 1),
                       std::min(y >> shift.y, planes::height(image, plane) - 1), plane);
}

/// Copies a pixel within the RGB family or within the YUV family.
inline void transfer(Image& destination, int x, int y, const Image& source, int u, int v) {
    if (source.isRGB()) return write(destination, x, y, read(source, u, v));
    for (unsigned int plane = 0; plane < 3; ++plane) {
        sample(destination, plane, x, y) = sample(source, plane, u, v);
    }
}

/// Calls `visit(x, y)` for each pixel, along the rows.
template <typename Visit>
void forEach(const Rectangle& region, Visit visit) {
    const int left = region.getLeft(), right = region.getRight(), top = region.getTop();
    for (int y = region.getBottom(); y < top; ++y) {
        for (int x = left; x < right; ++x) visit(x, y);
    }
}

}  // namespace quarnel::pixels
