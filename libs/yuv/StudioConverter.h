#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "libs/yuv/StudioRows.h"

namespace quarnel::yuv {

/// How a video writes colours as Y, Cb and Cr. A matrix has the number that H.264, MPEG-2 and
/// MPEG-4 know it by (ITU-T H.273, table 4).
struct Coding {
    enum Matrix {
        BT709 = 1,
        FCC = 4,
        BT470BG = 5,
        BT601 = 6,
        SMPTE240M = 7,
        BT2020 = 9,
        BT2020_CONSTANT = 10
    };

    int matrix = BT601;
    bool isFullRange = false;

    /// Where a stream names no matrix that we know, it is taken as players do: BT.709 for high
    /// definition, which starts at 1280 columns or 577 rows, and else BT.601.
    static Coding of(int matrix, bool isFullRange, unsigned int width, unsigned int height);

    /// Whether this is what images hold: BT.601 in studio range.
    bool isStudio601() const { return matrix == BT601 && !isFullRange; }
};

template <class Byte>
struct Planes {
    std::array<Byte*, 3> first;
    std::array<std::ptrdiff_t, 3> strides;
};

/// By how many bits chroma is smaller than luma.
struct ChromaShift {
    int x;
    int y;
};

/// Brings the samples of any video into the coding that images hold.
class StudioConverter {
public:
    explicit StudioConverter(const Coding& coding);

    /// Between planes that do not overlap. The size is one of whole chroma samples.
    void convert(const Planes<const std::uint8_t>& from, const Planes<std::uint8_t>& to,
                 std::size_t width, std::size_t height, ChromaShift chroma) const;

private:
    SampleMatrix _matrix;
};

}  // namespace quarnel::yuv
