/*
 * Provides surfaces in ordinary memory and an MPEG-2 decoder that fills them. createSurface finds
 * the layout of the format, checks the size and allocates the samples. createMPEG2Decoder hands
 * the caller's surfaces on by pointer, under a stricter limit on their size. Both answer with null
 * when they refuse a request.
 */
#include "plugins/surfaces/ProcessorDevice.h"

#include <algorithm>
#include <cstdlib>
#include <new>

#include "libs/checks/Guarded.h"
#include "plugins/support/Bytes.h"
#include "plugins/surfaces/MPEG2ProcessorDecoder.h"

namespace quarnel::plugins {
namespace {

using display::Surface;
using display::SurfaceFormatEnum;

// Also keeps the pitch arithmetic within 32 bits: a row of 16384 pixels at 32 bits has 524288
// bits.
constexpr unsigned int kLargestSide = 16384;
/// More than any level of MPEG-2 allows. A few bytes of a stream can ask for the largest picture.
constexpr unsigned int kLargestDecodedSide = 4096;
constexpr unsigned int kPitchStep = 64;

struct Layout {
    unsigned int bitsPerPixel;  ///< Of the first plane.
    bool hasHalfHeightChroma;
};

/// No bits for an unknown format.
Layout layoutOf(SurfaceFormatEnum format) {
    switch (format) {
        case SurfaceFormatEnum::YV12:
        case SurfaceFormatEnum::NV12: return {8, true};
        case SurfaceFormatEnum::R8G8B8: return {24, false};
        case SurfaceFormatEnum::A8R8G8B8:
        case SurfaceFormatEnum::X8R8G8B8: return {32, false};
        case SurfaceFormatEnum::R5G6B5:
        case SurfaceFormatEnum::X1R5G5B5:
        case SurfaceFormatEnum::A1R5G5B5:
        case SurfaceFormatEnum::UYVY:
        case SurfaceFormatEnum::UYNV:
        case SurfaceFormatEnum::Y422:
        case SurfaceFormatEnum::YUY2:
        case SurfaceFormatEnum::YUNV:
        case SurfaceFormatEnum::V422: return {16, false};
        default: return {0, false};
    }
}

class MemorySurface : public Surface {
public:
    MemorySurface(const Size& size, SurfaceFormatEnum format, Layout layout)
        : _format(format), _size(size) {
        // Packed 4:2:2 formats store pixels in pairs, so an odd width needs room for one more.
        const unsigned int evenWidth = size.getWidth() + size.getWidth() % 2;
        // Rounds the bytes of a row up to a multiple of 64. In YV12, 721 pixels become 722; 722 +
        // 63 = 785 holds 12 whole steps, which makes the pitch 768.
        _pitch = (evenWidth * layout.bitsPerPixel / 8 + kPitchStep - 1) / kPitchStep * kPitchStep;
        // All chroma together takes half as many rows of the full pitch, rounded up: a height of
        // 481 gives 481 + 241 = 722 rows.
        const std::size_t rows =
            size.getHeight() + (layout.hasHalfHeightChroma ? (size.getHeight() + 1) / 2 : 0);
        // Fresh pages, which cost nothing until they are used.
        _samples.reset(static_cast<unsigned char*>(std::calloc(rows, _pitch)));
        if (!_samples) throw std::bad_alloc();
    }

    SurfaceFormatEnum getFormat() const override { return _format; }
    Size getSize() const override { return _size; }

    // The memory stays in place as long as the surface lives, so locking maps nothing and unlock
    // has nothing to undo.
    unsigned char* lock(unsigned int& pitch) override {
        pitch = _pitch;
        return _samples.get();
    }
    void unlock() override {}

private:
    // Memory from calloc has to go back through free, not delete[].
    struct Free {
        void operator()(unsigned char* memory) const { std::free(memory); }
    };

    SurfaceFormatEnum _format;
    Size _size;
    unsigned int _pitch;
    std::unique_ptr<unsigned char[], Free> _samples;
};

}  // namespace

std::vector<SurfaceFormatEnum> ProcessorDevice::getDecoderFormats(CodecEnum) const {
    // The decoder wraps its target as YV12, whatever the codec asked for here.
    return {SurfaceFormatEnum::YV12};
}

std::unique_ptr<Surface> ProcessorDevice::createSurface(const Size& size,
                                                        SurfaceFormatEnum format) {
    const auto fits = [](unsigned int side) { return side >= 1 && side <= kLargestSide; };
    const Layout layout = layoutOf(format);
    // Zero bits mark a format that layoutOf does not know.
    if (!fits(size.getWidth()) || !fits(size.getHeight()) || layout.bitsPerPixel == 0) {
        return nullptr;
    }
    return checks::guarded([&]() -> std::unique_ptr<Surface> {
        return std::make_unique<MemorySurface>(size, format, layout);
    });
}

std::unique_ptr<display::MPEG2SurfaceDecoder> ProcessorDevice::createMPEG2Decoder(
    const std::vector<Surface*>& surfaces) {
    const auto isTooLarge = [](const Surface* surface) {
        return std::max(surface->getSize().getWidth(), surface->getSize().getHeight()) >
               kLargestDecodedSide;
    };
    // A single side of 4097 refuses the whole list, while an empty list passes. The pointers must
    // not be null, as their sizes are read here.
    if (std::ranges::any_of(surfaces, isTooLarge)) return nullptr;
    return checks::guarded([&]() -> std::unique_ptr<display::MPEG2SurfaceDecoder> {
        return std::make_unique<MPEG2ProcessorDecoder>(surfaces);
    });
}

}  // namespace quarnel::plugins
