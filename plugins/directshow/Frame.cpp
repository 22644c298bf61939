/*
 * Describes how the pixels of a V4L2 frame lie in memory and hands them to an `Image`. `fitsImage`
 * filters sizes before a format is set, `FrameFormat::length` tells how many bytes a whole frame
 * needs, and `showFrame` picks the call for the pixel format. Wrapped images point into the frame,
 * so its memory must outlast their use.
 */
#include "plugins/directshow/Frame.h"

#include <linux/videodev2.h>

#include "quarnel/image/Image.h"

namespace quarnel {

namespace {

bool isPlanar(std::uint32_t pixelFormat) {
    return pixelFormat == V4L2_PIX_FMT_YUV420 || pixelFormat == V4L2_PIX_FMT_YVU420;
}

bool isYUV420(std::uint32_t pixelFormat) {
    return isPlanar(pixelFormat) || pixelFormat == V4L2_PIX_FMT_NV12;
}

bool isYUV422(std::uint32_t pixelFormat) {
    return pixelFormat == V4L2_PIX_FMT_YUYV || pixelFormat == V4L2_PIX_FMT_UYVY;
}

// For 640x480 with a stride of 640, the chroma planes start at 307200 and 307200 + 320 * 240 =
// 384000. The image expects U before V; YVU420 stores V first, hence the swap.
bool wrapPlanes(Image& image, unsigned char* data, const FrameFormat& format) {
    const unsigned int chromaStride = format.stride / 2;
    unsigned char* first = data + std::size_t{format.stride} * format.size.getHeight();
    unsigned char* second = first + std::size_t{chromaStride} * (format.size.getHeight() / 2);
    if (format.pixelFormat == V4L2_PIX_FMT_YVU420) std::swap(first, second);

    unsigned char* const planes[] = {data, first, second};
    const unsigned int strides[] = {format.stride, chromaStride, chromaStride};
    return image.assignReference(planes, format.size, Image::YUV420, strides, Image::TOP_LEFT, 3);
}

}  // namespace

// In 4:2:0 the chroma adds half as many rows: 640 * (480 + 240) = 460800 bytes.
std::size_t FrameFormat::length() const {
    const std::size_t rows = size.getHeight();
    return stride * (isYUV420(pixelFormat) ? rows + rows / 2 : rows);
}

// 4:2:0 halves the chroma both ways and needs an even width and height; 4:2:2 halves it across
// only, so 640x481 fits. The RGB formats take any size.
bool fitsImage(std::uint32_t pixelFormat, const Size& size) {
    const bool isEvenWide = size.getWidth() % 2 == 0;
    const bool isEvenHigh = size.getHeight() % 2 == 0;
    return (isEvenWide || !(isYUV420(pixelFormat) || isYUV422(pixelFormat))) &&
           (isEvenHigh || !isYUV420(pixelFormat));
}

bool showFrame(Image& image, unsigned char* data, const FrameFormat& format) {
    const auto& [pixelFormat, size, stride] = format;
    switch (pixelFormat) {
        case V4L2_PIX_FMT_YUV420:
        case V4L2_PIX_FMT_YVU420: return wrapPlanes(image, data, format);
        case V4L2_PIX_FMT_NV12: return image.readNV12(data, stride, size);
        case V4L2_PIX_FMT_UYVY: return image.readUYVY(data, stride, size);
        case V4L2_PIX_FMT_YUYV: return image.readYUYV(data, stride, size);
        case V4L2_PIX_FMT_BGR24:
            return image.assignReference(data, size, Image::BGR24, stride, Image::TOP_LEFT);
        // These three share the byte order blue, green, red and differ only in the meaning of the
        // fourth byte.
        case V4L2_PIX_FMT_XBGR32:
        case V4L2_PIX_FMT_ABGR32:
        case V4L2_PIX_FMT_BGR32:
            return image.assignReference(data, size, Image::BGR32, stride, Image::TOP_LEFT);
        default: return false;
    }
}

}  // namespace quarnel
