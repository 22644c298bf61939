#pragma once

#include <array>
#include <cmath>

#include "core/src/misb/items/Coding.h"

// The codings of MISB ST 0903 that several of its sets use.
namespace quarnel::misb::items {

/// An item that lives in a typed member (Members.h); the table holds only its place and presence.
constexpr Coding structured() {
    return opaque();
}

/// The same mapping, written in the fewest bytes.
constexpr Coding compact(Coding coding) {
    coding.wire = Coding::Wire::Compact;
    return coding;
}

constexpr Coding kPercentage = unsignedInteger(1).within(0, 100);
constexpr Coding kTime = compactInteger(8);
constexpr Coding kShortName = text(0, 127);
constexpr Coding kPixelNumber = compactInteger(6).within(0, 0xFFFFFFFFFFFF);
constexpr Coding kUpTo24Bits = compactInteger(3).within(0, 0xFFFFFF);
constexpr Coding kColor = unsignedInteger(3).within(0, 0xFFFFFF);
constexpr Coding kFrameExtent = compactInteger(3).within(1, 0xFFFFFF);
constexpr Coding kElevation =
    compact(unsignedLinear(2, {-900, 19000}, 3.29321608040201, 0.30365453574425877));
constexpr Coding kFieldOfView =
    compact(unsignedLinear(2, {0, 180}, 364.0833333333333, 0.0027466239414));

/// A real number that all codes of `width` bytes cover evenly.
struct Field {
    unsigned int width;
    Range range;
};

/// Three values, their standard deviations and their correlations.
using KinematicFields = std::array<Field, 9>;
constexpr unsigned int kGroupSize = 3;

constexpr KinematicFields withUncertainty(Field first, Field second, Field third) {
    constexpr Field kSigma{2, {0, 650}};
    constexpr Field kRho{2, {-1, 1}};
    return {first, second, third, kSigma, kSigma, kSigma, kRho, kRho, kRho};
}

constexpr Field kComponent{2, {-900, 900}};
constexpr KinematicFields kMotionFields = withUncertainty(kComponent, kComponent, kComponent);
constexpr KinematicFields kLocationFields =
    withUncertainty({4, {-90, 90}}, {4, {-180, 180}}, {2, {-900, 19000}});

// An offset is a sign and a magnitude. The sign alone stands for no value.

constexpr Coding kOffset = compactInteger(3);
constexpr std::uint32_t kOffsetSign = 0x800000;
constexpr Coding kOffsetMagnitude =
    unsignedLinear(3, {0, 19.2}, 436906.6145833333, 2.288818632223443e-6);

inline std::optional<double> decodeOffset(std::uint32_t code) {
    if (code == kOffsetSign) return std::nullopt;
    double degrees = 0;
    kOffsetMagnitude.decode(code & ~kOffsetSign, degrees);
    return code & kOffsetSign ? -degrees : degrees;
}

/// Nothing when the value is refused.
inline std::optional<std::uint32_t> encodeOffset(double degrees) {
    const auto magnitude = kOffsetMagnitude.encode(std::abs(degrees));
    if (!magnitude) return std::nullopt;
    const bool isNegative = degrees < 0 && *magnitude > 0;
    return static_cast<std::uint32_t>(isNegative ? *magnitude | kOffsetSign : *magnitude);
}

}  // namespace quarnel::misb::items
