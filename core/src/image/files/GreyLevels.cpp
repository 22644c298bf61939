#include "core/src/image/files/GreyLevels.h"

namespace quarnel::imagefiles {
namespace {

double powerOfTwo(unsigned int exponent) {
    return std::ldexp(1, static_cast<int>(exponent));
}

/// The bits that a camera uses. Most hold 10 to 14 of them at the lower end of 16, and would be
/// black in the range of all 16.
unsigned int usedBits(const SampleRange& range, unsigned int most) {
    if (range.isWidened) return most;
    unsigned int bits = 8;
    while (bits < most && range.greatest >= powerOfTwo(bits)) bits += 2;
    return std::min(bits, most);
}

GreyLevels alphaLevels(const SampleRange& alpha, unsigned int colorBits, unsigned int bits) {
    // Some programs add a channel of all bits to colours that use fewer.
    return GreyLevels(alpha.greatest < powerOfTwo(colorBits) ? colorBits : bits);
}

}  // namespace

void SampleRange::limitTo(double usual, unsigned int bits) {
    const unsigned int used = usedBits({least, usual, isWidened}, bits);
    greatest = std::min(greatest, powerOfTwo(used) - 1);
}

GreyLevels::GreyLevels(unsigned int bits) : _step(powerOfTwo(bits - 8)) {}

GreyLevels::GreyLevels(const SampleRange& range, SampleKind kind, unsigned int bits) {
    if (kind == SampleKind::Fraction) {
        _step = range.greatest <= 1 ? 1.0 / 255 : 1;
        _rounding = 0.5;
    } else if (kind == SampleKind::Signed && range.least < 0) {
        _step = powerOfTwo(bits - 8);
        _black = -128 * _step;
    } else if (kind == SampleKind::Signed) {
        _step = powerOfTwo(usedBits(range, std::max(bits - 1, 8U)) - 8);
    } else {
        _step = powerOfTwo(usedBits(range, bits) - 8);
    }

    // Heights, temperatures and the like lie outside the range of pictures, or fill little of it.
    // The least of them becomes black, and the greatest white.
    const double spread = range.greatest - range.least;
    const double levels = spread / _step;
    const bool mayBeDark =
        kind == SampleKind::Unsigned || (range.least >= 0 && range.greatest <= 1);
    const bool isOutside = range.least < _black || range.greatest > _black + 256 * _step;
    // Next to no photograph lies so far above black.
    const bool isRaised = range.least > spread;
    const bool isNarrow = !range.isWidened && (isRaised ? levels < 64 : levels < 32 && !mayBeDark);
    if (spread > 0 && (isOutside || isNarrow)) {
        _black = range.least;
        _step = spread / 255;
        _rounding = 0.5;
    }
}

PictureLevels::PictureLevels(const SampleRange& colorRange, const SampleRange& alphaRange,
                             bool isGrey, SampleKind kind, unsigned int bits)
    : colors(isGrey ? GreyLevels(colorRange, kind, bits) : GreyLevels(usedBits(colorRange, bits))),
      alpha(alphaLevels(alphaRange, usedBits(colorRange, bits), bits)) {}

}  // namespace quarnel::imagefiles
