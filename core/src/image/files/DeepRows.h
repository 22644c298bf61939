#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

/// Samples of 16 bits, whose white a picture rarely states: it may have all bits, or the 10 to 14
/// of the sensor.
namespace quarnel::imagefiles {

/// A picture whose channels lie pixel by pixel: grey or three colours, and perhaps alpha.
struct DeepRows {
    std::size_t width;
    unsigned int height;
    unsigned int channels;
    std::function<const std::uint16_t*(unsigned int)> row;
    bool isSigned = false;              ///< With zero at 0x8000.
    bool hasRipples = false;            ///< From a coder that leaves out details.
    unsigned int significantBits = 16;  ///< Of the sensor. If all 16, the samples tell.
};

/// Writes a byte for each sample to the rows that `target` names.
void reduceToBytes(const DeepRows& picture,
                   const std::function<std::uint8_t*(unsigned int)>& target);

}  // namespace quarnel::imagefiles
