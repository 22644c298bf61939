#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "quarnel/codecs/mpeg2/video/Sequence.h"

namespace quarnel::codecs::mpeg2 {

/// The first samples of Y, Cb and Cr.
using Planes = std::array<std::uint8_t*, 3>;

/// How the samples of a frame, or of one of its fields, lie in memory.
struct Raster {
    int width = 0;
    int height = 0;
    int chromaShiftX = 0;  ///< 1 where chroma has half the resolution.
    int chromaShiftY = 0;
    int lumaStride = 0;
    int chromaStride = 0;

    static Raster ofFrames(const Sequence& sequence) {
        const int width = sequence.getWidth();
        const int shiftX = sequence.getChromaFormat() != Sequence::CHROMA_444;
        const int shiftY = sequence.getChromaFormat() == Sequence::CHROMA_420;
        return {width,          static_cast<int>(sequence.getHeight()), shiftX, shiftY, width,
                width >> shiftX};
    }

    Raster ofFields() const {
        return {width, height / 2, chromaShiftX, chromaShiftY, 2 * lumaStride, 2 * chromaStride};
    }

    /// A frame in this raster whose planes follow each other.
    Planes planesAt(std::uint8_t* start) const {
        return {start, start + lumaSize(), start + lumaSize() + chromaSize()};
    }

    /// Field 0 (top) or 1 (bottom) of a frame in this raster.
    Planes field(const Planes& frame, int parity) const {
        return {frame[0] + parity * lumaStride, frame[1] + parity * chromaStride,
                frame[2] + parity * chromaStride};
    }

    /// The samples at luma position (x, y).
    Planes at(const Planes& origin, int x, int y) const {
        const int chroma = (y >> chromaShiftY) * chromaStride + (x >> chromaShiftX);
        return {origin[0] + y * lumaStride + x, origin[1] + chroma, origin[2] + chroma};
    }

    std::size_t lumaSize() const { return std::size_t(lumaStride) * height; }
    std::size_t chromaSize() const { return std::size_t(chromaStride) * (height >> chromaShiftY); }
    std::size_t size() const { return lumaSize() + 2 * chromaSize(); }

    bool operator==(const Raster&) const = default;
};

/// The frames that the decoding of one picture touches.
struct PictureFrames {
    Raster raster;
    Planes current;
    Planes forward;
    Planes backward;
    bool secondField = false;
};

}  // namespace quarnel::codecs::mpeg2
