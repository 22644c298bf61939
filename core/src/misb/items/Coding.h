#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <string_view>

#include "quarnel/misb/ItemValues.h"

namespace quarnel::misb::items {

constexpr double kUnlimited = std::numeric_limits<double>::infinity();

/// Bounds are included. For text and bytes they limit the length.
struct Range {
    double minimum = -kUnlimited;
    double maximum = kUnlimited;

    constexpr bool contains(double value) const { return value >= minimum && value <= maximum; }
    /// An item without limits also takes NaN.
    constexpr bool admits(double value) const {
        return contains(value) || (minimum == -kUnlimited && maximum == kUnlimited);
    }
};

/// One value of an enumeration, and the text that stands for it in a universal set.
struct Name {
    std::uint8_t code;
    std::string_view text;
};

/// How an item travels and what its number means. Built with the functions below.
struct Coding {
    enum class Wire : std::uint8_t {
        Unsigned,
        Signed,
        Compact,  ///< Unsigned: read in up to `width` bytes, written in the fewest.
        Oid,
        Float,
        AnyFloat,  ///< Read in four or eight bytes, written in `width`.
        Bytes,
    };
    enum class Mapping : std::uint8_t { Truncated, Rounded, Imapb };

    Wire wire;
    std::uint8_t width = 0;
    Range range{};  ///< What setters accept.
    Mapping mapping = Mapping::Truncated;
    /// code = (value - origin) * toCode; value = code * toValue + origin
    double toCode = 1;
    double toValue = 1;
    double origin = 0;
    /// Unless `Valid`, the most negative code stands for this, and for all values out of range.
    Reading reserved = Reading::Valid;
    bool checksReceived = false;
    bool skipsEmpty = false;
    bool isShortInUniversalSet = false;
    std::span<const Name> names{};

    constexpr Coding within(double minimum, double maximum) const {
        Coding limited = *this;
        limited.range = {minimum, maximum};
        return limited;
    }

    /// Received items outside the range are skipped as well.
    constexpr Coding alsoOnReceipt() const {
        Coding checked = *this;
        checked.checksReceived = true;
        return checked;
    }

    std::uint64_t reservedCode() const { return ~std::uint64_t{0} << (8 * width - 1); }
    /// Nothing when the value is refused.
    std::optional<std::uint64_t> encode(double value) const;
    Reading decode(std::uint64_t code, double& value) const;
};

constexpr Coding unsignedInteger(std::uint8_t width) {
    return {Coding::Wire::Unsigned, width};
}

constexpr Coding signedInteger(std::uint8_t width) {
    return {Coding::Wire::Signed, width};
}

constexpr Coding compactInteger(std::uint8_t maximumWidth) {
    return {Coding::Wire::Compact, maximumWidth};
}

constexpr Coding objectIdentifier() {
    return {Coding::Wire::Oid};
}

/// IEEE 754, in four or eight bytes.
constexpr Coding floatingPoint(std::uint8_t width) {
    return {Coding::Wire::Float, width};
}

constexpr Coding eitherFloatingPoint(std::uint8_t writtenWidth) {
    return {Coding::Wire::AnyFloat, writtenWidth};
}

/// Code 0 is the minimum. The scales are given, not derived: their last digits show in the codes.
constexpr Coding unsignedLinear(std::uint8_t width, Range range, double toCode, double toValue) {
    return {Coding::Wire::Unsigned, width, range, Coding::Mapping::Rounded, toCode, toValue,
            range.minimum};
}

/// Code 0 is zero, and the most negative code means `reserved`.
constexpr Coding signedLinear(std::uint8_t width, double limit, double toCode, double toValue,
                              Reading reserved) {
    return {Coding::Wire::Signed,
            width,
            {-limit, limit},
            Coding::Mapping::Rounded,
            toCode,
            toValue,
            0,
            reserved};
}

/// MISB ST 1201 with a forward scale of 2 to the power `scaleExponent`, and no zero offset.
constexpr Coding imapb(std::uint8_t width, Range range, int scaleExponent) {
    const auto scale = static_cast<double>(std::uint64_t{1} << scaleExponent);
    return {Coding::Wire::Unsigned, width, range, Coding::Mapping::Imapb, scale, 1 / scale,
            range.minimum};
}

/// One byte in a local set, a text in a universal set. Only named values are received; of two names
/// for one value, the first is written.
constexpr Coding enumeration(std::span<const Name> names) {
    return {.wire = Coding::Wire::Unsigned, .width = 1, .names = names};
}

constexpr Coding opaque() {
    return {Coding::Wire::Bytes};
}

/// The value of another set or pack; an empty one is not received.
constexpr Coding nested() {
    return {.wire = Coding::Wire::Bytes, .skipsEmpty = true};
}

constexpr Coding text(double shortest = 0, double longest = kUnlimited) {
    return opaque().within(shortest, longest);
}

/// A text that a universal set carries only when it is below 256 bytes.
constexpr Coding shortText() {
    return {.wire = Coding::Wire::Bytes, .isShortInUniversalSet = true};
}

// The positions of MISB ST 0601, which other sets borrow.

constexpr Coding latitude(Reading reserved) {
    return signedLinear(4, 90, 23860929.41111111, 4.19095158772e-08, reserved);
}

constexpr Coding longitude(Reading reserved) {
    return signedLinear(4, 180, 11930464.705555556, 8.38190317544e-08, reserved);
}

constexpr Coding altitude() {
    return unsignedLinear(2, {-900, 19000}, 3.293216080402, 0.303654535744);
}

}  // namespace quarnel::misb::items
