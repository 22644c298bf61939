// Uncompressed video frames in the common FourCC layouts.

#include <cstring>

#include "core/src/image/Planes.h"

namespace quarnel {
namespace {

// Tests the arguments before it touches the image. A row of 640 pixels needs a stride of at least
// 1280 bytes for YUV422 and 640 otherwise. The length of the data is not known here, so the caller
// has to vouch for it.
bool shapeForFrame(Image& image, const unsigned char* data, unsigned int stride, const Size& size,
                   Image::ColorSpaceEnum space) {
    const std::size_t bytesPerPixel = space == Image::YUV422 ? 2 : 1;
    return data && !planes::isEmpty(size) && stride >= size.getWidth() * bytesPerPixel &&
           image.setParameters(size, space, Image::TOP_LEFT);
}

/// Fills a plane from every `Step`th byte of the frame's rows. Returns the end of those rows.
template <std::size_t Step>
const unsigned char* readPlane(Image& image, unsigned int plane, const unsigned char* rows,
                               std::size_t stride, std::size_t offset = 0) {
    // The width is the plane's own, and what the stride has beyond it is skipped. With a `Step` of
    // 4 and an offset of 1, sample 2 comes from byte 9.
    const std::size_t width = planes::width(image, plane);
    for (unsigned int y = 0; y < planes::height(image, plane); ++y, rows += stride) {
        unsigned char* out = planes::row(image, y, plane);
        if constexpr (Step == 1) {
            std::memmove(out, rows, width);
        } else {
            for (std::size_t x = 0; x < width; ++x) out[x] = rows[x * Step + offset];
        }
    }
    return rows;
}

// The three planes follow each other without a gap, so the end of one is the start of the next.
// Chroma rows have half the stride: at 640 by 480 with a stride of 640, the first chroma plane
// starts at byte 307200 and the second at 384000.
bool readPlanar(Image& image, const unsigned char* data, unsigned int stride, const Size& size,
                unsigned int firstChroma, unsigned int secondChroma) {
    if (!shapeForFrame(image, data, stride, size, Image::YUV420)) return false;
    data = readPlane<1>(image, 0, data, stride);
    data = readPlane<1>(image, firstChroma, data, stride / 2);
    readPlane<1>(image, secondChroma, data, stride / 2);
    return true;
}

// Four bytes hold two pixels: two luma samples and one of each chroma, which are two bytes apart.
bool readPacked(Image& image, const unsigned char* data, unsigned int stride, const Size& size,
                std::size_t lumaOffset, std::size_t chromaOffset) {
    if (!shapeForFrame(image, data, stride, size, Image::YUV422)) return false;
    readPlane<2>(image, 0, data, stride, lumaOffset);
    readPlane<4>(image, 1, data, stride, chromaOffset);
    readPlane<4>(image, 2, data, stride, chromaOffset + 2);
    return true;
}

}  // namespace

bool Image::readYU12(const unsigned char* data, unsigned int stride, const Size& size) {
    return readPlanar(*this, data, stride, size, 1, 2);
}

// Has the two chroma planes in the opposite order to YU12.
bool Image::readYV12(const unsigned char* data, unsigned int stride, const Size& size) {
    return readPlanar(*this, data, stride, size, 2, 1);
}

bool Image::readNV12(const unsigned char* data, unsigned int stride, const Size& size) {
    if (!shapeForFrame(*this, data, stride, size, YUV420)) return false;
    // The chroma samples alternate in one plane after the luma, so its rows have the full stride
    // and both reads start at the same place.
    const unsigned char* chromaRows = readPlane<1>(*this, 0, data, stride);
    readPlane<2>(*this, 1, chromaRows, stride, 0);
    readPlane<2>(*this, 2, chromaRows, stride, 1);
    return true;
}

bool Image::readYUYV(const unsigned char* data, unsigned int stride, const Size& size) {
    return readPacked(*this, data, stride, size, 0, 1);
}

bool Image::readUYVY(const unsigned char* data, unsigned int stride, const Size& size) {
    return readPacked(*this, data, stride, size, 1, 0);
}

}  // namespace quarnel
