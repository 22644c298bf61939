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
};

/// Turns deep samples into levels of 0 to 255.
class TiffLevels {
public:
    TiffLevels(const SampleRange& range, SampleKind kind, unsigned int bits);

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
