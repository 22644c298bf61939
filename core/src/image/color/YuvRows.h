#pragma once

#include <cstddef>
#include <cstdint>

namespace quarnel::yuv {

/// Rounded BT.601 studio-range conversions between rows of packed pixels and rows of Y, U and V,
/// on the processor's widest vectors. Where two pixels share their chroma, `width` is even.
struct RowConverter {
    /// `bytesPerPixel` is 3 or 4.
    static const RowConverter& forPixels(unsigned int bytesPerPixel, bool blueFirst);

    /// A fourth byte becomes 255.
    void (*toColor)(std::uint8_t* pixels, const std::uint8_t* y, const std::uint8_t* u,
                    const std::uint8_t* v, bool halfChroma, std::size_t width);

    void (*toLuma)(std::uint8_t* y, const std::uint8_t* pixels, std::size_t width);

    /// One U and V for each pixel.
    void (*toChroma)(std::uint8_t* u, std::uint8_t* v, const std::uint8_t* pixels,
                     std::size_t width);

    /// One U and V for the mean of each 2 x 2 block of two rows, which may be the same row.
    void (*toHalfChroma)(std::uint8_t* u, std::uint8_t* v, const std::uint8_t* upper,
                         const std::uint8_t* lower, std::size_t width);

    /// Rounded sums of the first three bytes, by weights in units of 2^-16.
    void (*toGrey)(std::uint8_t* grey, const std::uint8_t* pixels, const std::int32_t weights[3],
                   std::size_t width);
};

}  // namespace quarnel::yuv
