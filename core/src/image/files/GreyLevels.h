#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

namespace quarnel::imagefiles {

enum class SampleKind { Unsigned, Signed, Fraction };

/// The samples of a picture that have a value.
struct SampleRange {
    double least = std::numeric_limits<double>::infinity();
    double greatest = -least;
    bool isWidened = true;  // from 8 bits, so that all bytes of each sample are equal

    void add(double sample) {
        least = std::min(least, sample);
        greatest = std::max(greatest, sample);
        isWidened = false;
    }

    void addUnsigned(std::uint32_t sample, unsigned int bits) {
        // Both ends also fill borders and dead pixels, and are black and white in any case.
        if (sample != 0) least = std::min<double>(least, sample);
        if (sample != UINT32_MAX >> (32 - bits)) greatest = std::max<double>(greatest, sample);
        isWidened = isWidened && sample % (bits == 16 ? 0x0101 : 0x01010101) == 0;
    }

    /// Lowers `greatest` to the white of a picture whose samples next to never exceed `usual`.
    void limitTo(double usual, unsigned int bits);
};

/// Turns deep samples into levels of 0 to 255.
class GreyLevels {
public:
    /// White has that many bits, all set.
    explicit GreyLevels(unsigned int bits);
    /// For a grey picture, which may hold measures instead of brightness.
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

/// How to show the samples of a picture.
struct PictureLevels {
    GreyLevels colors, alpha;

    PictureLevels(const SampleRange& colorRange, const SampleRange& alphaRange, bool isGrey,
                  SampleKind kind, unsigned int bits);
};

}  // namespace quarnel::imagefiles
