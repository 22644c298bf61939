#pragma once

#include <cstddef>
#include <cstdint>

namespace quarnel::yuv {

/// How new samples come from old ones, with factors in 8192ths.
struct SampleMatrix {
    struct Mix {
        std::int16_t cb;
        std::int16_t cr;
    };

    std::int16_t lumaGain;
    std::int16_t black;  ///< The new luma of black, less what the gain makes of the old.
    Mix toLuma, toCb, toCr;
};

/// Converts a row of Cb and Cr. `lumaOffsets` receives what they add to each pixel's luma; with
/// `isHalved`, a sample stands for two pixels.
void convertChromaRow(const SampleMatrix& matrix, const std::uint8_t* cb, const std::uint8_t* cr,
                      std::uint8_t* newCb, std::uint8_t* newCr, std::int8_t* lumaOffsets,
                      std::size_t samples, bool isHalved);

void convertLumaRow(const SampleMatrix& matrix, const std::uint8_t* luma,
                    const std::int8_t* offsets, std::uint8_t* newLuma, std::size_t pixels);

}  // namespace quarnel::yuv
