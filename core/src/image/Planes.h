#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "quarnel/image/Image.h"

/// Plane geometry and the checks that the image operations share.
namespace quarnel::planes {

/// How many pixels, as a power of two, share one sample of a plane.
struct Subsampling {
    unsigned int x = 0;
    unsigned int y = 0;
};

constexpr Subsampling subsampling(Image::ColorSpaceEnum space, unsigned int plane) {
    if (plane == 0) {
        return {};
    }
    return {space == Image::YUV420 || space == Image::YUV422 ? 1U : 0U,
            space == Image::YUV420 ? 1U : 0U};
}

/// False if the last row or column would have no chroma, which only wrapped memory allows.
inline bool hasWholeChroma(const Size& size, Image::ColorSpaceEnum space) {
    const Subsampling chroma = subsampling(space, 1);
    return size.getWidth() % (1U << chroma.x) == 0 && size.getHeight() % (1U << chroma.y) == 0;
}

inline unsigned int width(const Image& image, unsigned int plane) {
    return image.getWidth() >> subsampling(image.getColorSpace(), plane).x;
}

inline unsigned int height(const Image& image, unsigned int plane) {
    return image.getHeight() >> subsampling(image.getColorSpace(), plane).y;
}

/// The bytes of a row that belong to pixels.
inline std::size_t rowLength(const Image& image, unsigned int plane = 0) {
    return std::size_t{width(image, plane)} * image.getBytesPerPixel();
}

/// Row `y` of a plane; const if the image is.
template <typename AnyImage>
auto* row(AnyImage& image, unsigned int y, unsigned int plane = 0) {
    return image.getBaseAddress(plane) + std::size_t{y} * image.getStride(plane);
}

/// The first byte of sample (x, y) of a plane.
template <typename AnyImage>
auto* at(AnyImage& image, unsigned int x, unsigned int y, unsigned int plane = 0) {
    return row(image, y, plane) + std::size_t{x} * image.getBytesPerPixel();
}

inline constexpr unsigned char kNeutralChroma = 128;

/// The sample of a YUV plane that belongs to pixel (x, y). A wrapped image may have an odd last
/// row or column with no chroma of its own, which then takes its neighbour's.
inline unsigned char sampleOfPixel(const Image& image, unsigned int plane, unsigned int x,
                                   unsigned int y) {
    const unsigned int columns = width(image, plane);
    const unsigned int rows = height(image, plane);
    if (columns == 0 || rows == 0) {
        return kNeutralChroma;
    }
    const Subsampling shift = subsampling(image.getColorSpace(), plane);
    return *at(image, std::min(x >> shift.x, columns - 1), std::min(y >> shift.y, rows - 1), plane);
}

inline bool isEmpty(const Size& size) {
    return size.getWidth() == 0 || size.getHeight() == 0;
}

inline bool isEmpty(const Image& image) {
    return image.getWidth() == 0 || image.getHeight() == 0;
}

/// True for the six spaces whose pixels hold red, green and blue.
inline bool isPackedColor(const Image& image) {
    return image.getColorSpace() < Image::GREYSCALE;
}

/// True where pixels have a fourth byte that belongs to the caller.
inline bool hasFiller(const Image& image) {
    return image.getBytesPerPixel() == 4 && !image.hasAlpha();
}

inline Rectangle bounds(const Image& image) {
    return Rectangle(0, 0, image.getSize());
}

/// Whether `region` lies inside the image; safe against overflow.
inline bool contains(const Image& image, const Rectangle& region) {
    const Size size = region.getSize();
    return region.getX() >= 0 && region.getY() >= 0 &&
           std::int64_t{region.getX()} + size.getWidth() <= image.getWidth() &&
           std::int64_t{region.getY()} + size.getHeight() <= image.getHeight();
}

/// Copies the pixels of a plane between images in which it has the same shape.
inline void copyPlane(Image& destination, const Image& source, unsigned int plane) {
    for (unsigned int y = 0; y < height(source, plane); ++y) {
        std::memmove(row(destination, y, plane), row(source, y, plane), rowLength(source, plane));
    }
}

/// Prepares a destination. One that wraps memory must have the size and colour space already.
inline bool shape(Image& destination, const Size& size, Image::ColorSpaceEnum space,
                  Image::OriginEnum origin) {
    if (destination.isReferenceAssigned() && destination.getColorSpace() != space) {
        return false;
    }
    return destination.setParameters(size, space, origin);
}

inline bool shapeLike(Image& destination, const Image& source) {
    return shape(destination, source.getSize(), source.getColorSpace(), source.getOrigin());
}

/// Runs `operation(Image&)` for a destination that is also its source, by way of a temporary.
template <typename Operation>
bool inPlace(Image& image, Operation operation) {
    Image result;
    return operation(result) && result.copy(image);
}

inline constexpr double kLumaWeights[3] = {0.299, 0.587, 0.114};

/// Grey weights must not be negative, NaN, or more than 1 in all.
inline bool areValidWeights(const double weights[3]) {
    return weights && weights[0] >= 0 && weights[1] >= 0 && weights[2] >= 0 &&
           weights[0] + weights[1] + weights[2] <= 1;
}

}  // namespace quarnel::planes
