/*
 * Converts between numbers and the 64-bit codes in which items are stored, and offers the IMAPB
 * mapping on raw bytes as well. `Coding::encode` checks the range, scales, rounds if asked and
 * truncates; `Coding::decode` goes back, testing for codes that are not numbers before it applies
 * the scale. Negative codes are held in two's complement across all 64 bits, so both directions
 * and `reservedCode` agree on them whatever the item's width. Both IMAPB paths share `unmap`.
 */
#include "core/src/misb/items/Coding.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "libs/bytes/ByteReader.h"
#include "quarnel/misb/Utilities.h"

namespace quarnel::misb {
namespace {

constexpr std::uint8_t kFirstSpecialByte = 0xC0;

/// By bits 5 to 3 of the first byte (MISB ST 1201).
constexpr std::uint64_t kSpecialValues[] = {
    0, 0x7FF0000000000000, 0x7FF8000000000000, 0x7FF0000000000001,  // +infinity, quiet, signalling
    0, 0xFFF0000000000000, 0xFFF8000000000000, 0xFFF0000000000001,  // and their negatives
};

std::uint8_t specialByte(double value) {
    // Bit 51 is the top bit of the fraction, which marks a quiet NaN.
    const bool isQuiet = std::bit_cast<std::uint64_t>(value) >> 51 & 1;
    const std::uint8_t positive = std::isinf(value) ? 0xC8 : isQuiet ? 0xD0 : 0xD8;
    return std::signbit(value) ? positive | 0x20 : positive;
}

/// Negative numbers give their two's complement.
std::uint64_t truncate(double number) {
    // Written as a negated test so that NaN fails it too. Converting such a number to an integer
    // would be undefined, as would converting a negative one straight to unsigned, hence the
    // detour through `int64_t` below.
    if (!(number >= -0x1p63 && number < 0x1p64)) return std::uint64_t{1} << 63;
    if (number < 0) return static_cast<std::uint64_t>(static_cast<std::int64_t>(number));
    return static_cast<std::uint64_t>(number);
}

/// A code by which the sender says that a number lies beyond the range, or one without a meaning.
bool hasNoNumber(std::uint8_t firstByte) {
    return firstByte >= kFirstSpecialByte && kSpecialValues[firstByte >> 3 & 7] == 0;
}

double unmap(std::uint8_t firstByte, std::uint64_t code, double scale, double minimum,
             double offset) {
    if (firstByte >= kFirstSpecialByte) {
        return std::bit_cast<double>(kSpecialValues[firstByte >> 3 & 7]);
    }
    return (static_cast<double>(code) - offset) * scale + minimum;
}

}  // namespace

bool Utilities::imapbFwd(unsigned char* bytes, unsigned int length, double value,
                         double forwardScale, double minimum, double offset) {
    if (!bytes || length == 0) return false;
    if (!std::isfinite(value)) {
        // Only the first byte tells the kind of special value; the others stay zero.
        std::fill_n(bytes, length, 0);
        bytes[0] = specialByte(value);
        return true;
    }
    std::uint64_t code = truncate((value - minimum) * forwardScale + offset);
    for (unsigned int i = length; i-- > 0; code >>= 8) bytes[i] = static_cast<unsigned char>(code);
    return true;
}

bool Utilities::imapbRev(double& value, const unsigned char* bytes, unsigned int length,
                         double reverseScale, double minimum, double offset) {
    if (!bytes || length == 0) return false;
    // A code has at most 64 bits, so only the last eight bytes of a longer field count, while the
    // special marker is still read from the very first byte.
    const unsigned int width = std::min(length, 8u);
    const auto code = bytes::ByteReader(bytes + length - width, width).unsignedOf(width);
    value = unmap(bytes[0], code, reverseScale, minimum, offset);
    return true;
}

namespace items {

std::optional<std::uint64_t> Coding::encode(double value) const {
    const bool hasReservedCode = reserved != Reading::Valid;
    // With a reserved code, a value out of range is encoded rather than refused: latitude 91
    // becomes 0xFFFFFFFF80000000, whose low four bytes are written.
    if (!range.admits(value)) return hasReservedCode ? std::optional(reservedCode()) : std::nullopt;
    if (wire == Wire::Float && width == 4) {
        return std::bit_cast<std::uint32_t>(static_cast<float>(value));
    }
    if (wire == Wire::Float || wire == Wire::AnyFloat) return std::bit_cast<std::uint64_t>(value);

    double code = (value - origin) * toCode;
    // `truncate` cuts towards zero, so the half is added away from zero. Altitude 19000 scales to
    // just under 65535 and would otherwise end up as 65534.
    if (mapping == Mapping::Rounded) code += code < 0 ? -0.5 : 0.5;
    if (hasReservedCode) {
        // A scale that is a hair too large must not carry the limit onto the reserved code.
        const auto largest = static_cast<double>(~reservedCode());
        code = std::clamp(code, -largest, largest);
    }
    return truncate(code);
}

Reading Coding::decode(std::uint64_t code, double& value) const {
    if (reserved != Reading::Valid && code == reservedCode()) return reserved;
    if (wire == Wire::Float && width == 4) {
        value = std::bit_cast<float>(static_cast<std::uint32_t>(code));
    } else if (wire == Wire::Float || wire == Wire::AnyFloat) {
        value = std::bit_cast<double>(code);
    } else if (mapping == Mapping::Imapb) {
        const auto firstByte = static_cast<std::uint8_t>(code >> 8 * (width - 1));
        // Must come before `unmap`, which would turn these codes into a plain 0.
        if (hasNoNumber(firstByte)) return Reading::OutOfRange;
        value = unmap(firstByte, code, toValue, origin, 0);
    } else if (wire == Wire::Signed) {
        value = static_cast<double>(static_cast<std::int64_t>(code)) * toValue + origin;
    } else {
        value = static_cast<double>(code) * toValue + origin;
    }
    return Reading::Valid;
}

}  // namespace items
}  // namespace quarnel::misb
