#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

namespace quarnel::imagefiles {

enum class SampleKind { Unsigned, Signed, Fraction };

/// The samples of a grey picture that have a value.
struct SampleRange {
    double least = std::numeric_limits<double>::infinity();
    double greatest = -least;
    bool isWidened = false;  // from 8 bits, so that all bytes of each sample are equal
    bool isScaled = false;   // by the rules of the format, so that white has all bits

    void addUnsigned(std::uint32_t sample, unsigned int bits) {
        // Zero also fills borders and dead pixels, and is black in any case.
        if (sample != 0) least = std::min<double>(least, sample);
        greatest = std::max<double>(greatest, sample);
        isWidened = isWidened && sample % (bits == 16 ? 0x0101 : 0x01010101) == 0;
    }
};

/// Turns deep samples into levels of 0 to 255.
class GreyLevels {
public:
    GreyLevels(const SampleRange& range, SampleKind kind, unsigned int bits);

    std::uint8_t operator()(double sample) const {
        const double level = std::floor((sample - _black) / _step + _rounding);
        return level > 0 ? static_cast<std::uint8_t>(std::min(level, 255.0)) : 0;
    }

private:
    double _black = 0;
    double _step = 1;
    double _rounding = 0;
};

}  // namespace quarnel::imagefiles
