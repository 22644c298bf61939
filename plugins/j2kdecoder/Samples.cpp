#include "plugins/j2kdecoder/Samples.h"

#include <algorithm>

namespace quarnel::plugins {
namespace {

/// From the palette box if there is one, else from the SIZ segment (ISO/IEC 15444-1, I.5.3.4 and
/// A.5.1).
unsigned int bitsOfChannel(ByteSpan file, std::size_t channel) {
    constexpr std::uint8_t kCodestreamStart[] = {0xFF, 0x4F, 0xFF, 0x51};
    constexpr std::uint8_t kPalette[] = {'p', 'c', 'l', 'r'};
    const std::size_t codestream = find(file, kCodestreamStart).value_or(file.size());
    const auto palette = find(file.first(codestream), kPalette);
    const std::size_t depth = palette ? *palette + 7 + channel : codestream + 42 + 3 * channel;
    return depth < file.size() ? (file[depth] & 0x7F) + 1 : 8;
}

unsigned int shiftX(const Image& image, unsigned int plane) {
    return plane > 0 && image.getColorSpace() != Image::YUV444;
}

unsigned int shiftY(const Image& image, unsigned int plane) {
    return plane > 0 && image.getColorSpace() == Image::YUV420;
}

auto* rowOf(auto& image, unsigned int plane, std::size_t y) {
    return image.getBaseAddress(plane) + y * image.getStride(plane);
}

}  // namespace

void widenSamples(Image& image, ByteSpan file) {
    for (unsigned int plane = 0; plane < image.getNumberOfPlanes(); ++plane) {
        const unsigned int bits = bitsOfChannel(file, plane);
        if (bits >= 8) continue;
        const unsigned int largest = (1u << bits) - 1;
        const std::size_t length =
            (image.getWidth() >> shiftX(image, plane)) * std::size_t{image.getBytesPerPixel()};
        for (unsigned int y = 0; y < image.getHeight() >> shiftY(image, plane); ++y) {
            for (unsigned char& sample : std::span(rowOf(image, plane, y), length)) {
                // A colour difference keeps its zero in the middle.
                sample = plane > 0 ? sample << (8 - bits) : (sample * 255 + largest / 2) / largest;
            }
        }
    }
}

bool convertSYCC(const Image& ycc, Image& bgr) {
    if (!bgr.setParameters(ycc.getSize(), Image::BGR24, Image::TOP_LEFT)) return false;
    const auto toByte = [](float value) {
        return static_cast<unsigned char>(std::clamp(value + 0.5f, 0.0f, 255.0f));
    };
    const unsigned int width = ycc.getWidth();
    const unsigned int shift = shiftX(ycc, 1);
    for (unsigned int y = 0; y < ycc.getHeight(); ++y) {
        const unsigned char* luma = rowOf(ycc, 0, y);
        const unsigned char* blue = rowOf(ycc, 1, y >> shiftY(ycc, 1));
        const unsigned char* red = rowOf(ycc, 2, y >> shiftY(ycc, 2));
        unsigned char* out = rowOf(bgr, 0, y);
        for (unsigned int x = 0; x < width; ++x) {
            const float cb = blue[x >> shift] - 128.0f;
            const float cr = red[x >> shift] - 128.0f;
            *out++ = toByte(luma[x] + 1.772f * cb);
            *out++ = toByte(luma[x] - 0.344136f * cb - 0.714136f * cr);
            *out++ = toByte(luma[x] + 1.402f * cr);
        }
    }
    return true;
}

}  // namespace quarnel::plugins
