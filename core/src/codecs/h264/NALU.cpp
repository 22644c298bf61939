/*
 * Keeps a copy of one unit's bytes, header included, in the form in which they came, with or
 * without emulation prevention. get() converts them only when the other form is asked for.
 */
#include "quarnel/codecs/h264/NALU.h"

#include "core/src/codecs/stream/StartCodes.h"

namespace quarnel::codecs::h264 {
namespace {

constexpr std::uint8_t kForbiddenBit = 0x80;
constexpr std::uint8_t kEscape[] = {0x03};  // emulation_prevention_three_byte

// 00 00 01 becomes 00 00 03 01. The search resumes after the inserted byte, so 00 00 00 00 becomes
// 00 00 03 00 00 03. `rbsp` must not be empty.
void appendEscaped(Buffer& out, ByteSpan rbsp) {
    const bool endsInZero = rbsp.back() == 0;
    while (const auto pair = findZeroPair(rbsp, 0, 0x00, 0x03)) {
        appendBytes(out, rbsp.first(*pair + 2));
        appendBytes(out, kEscape);
        rbsp = rbsp.subspan(*pair + 2);
    }
    appendBytes(out, rbsp);
    if (endsInZero) appendBytes(out, kEscape);  // H.264 clause 7.4.1, after a cabac_zero_word
}

void appendUnescaped(Buffer& out, ByteSpan escaped) {
    while (const auto pair = findZeroPair(escaped, 0, 0x03, 0x03)) {
        appendBytes(out, escaped.first(*pair + 2));
        // Skips the two zeros, already written, and the 03 after them.
        escaped = escaped.subspan(*pair + 3);
    }
    appendBytes(out, escaped);
}

}  // namespace

bool NALU::get(Buffer& out, bool withEmulationPrevention) const {
    if (!isValid()) return false;
    // An escape follows two zeros, so shorter units are the same in both forms.
    if (_bytes.size() <= 2 || withEmulationPrevention != _isRBSP) {
        appendBytes(out, _bytes);
    } else if (withEmulationPrevention) {
        appendEscaped(out, _bytes);
    } else {
        appendUnescaped(out, _bytes);
    }
    return true;
}

bool NALU::set(Buffer& source, unsigned int length, bool isRBSP) {
    reset();
    unsigned char header = 0;
    // Only peeks at the header, so that a refused unit stays in the source.
    if (length == 0 || source.getLength() < length || source.peek(&header, 1) != 1) return false;
    if (header & kForbiddenBit) return false;
    _bytes.resize(length);
    source.read(_bytes.data(), length);
    _isRBSP = isRBSP;
    return true;
}

bool NALU::set(const unsigned char* data, unsigned int length, bool isRBSP) {
    reset();
    if (!data || length == 0 || (data[0] & kForbiddenBit)) return false;
    _bytes.assign(data, data + length);
    _isRBSP = isRBSP;
    return true;
}

}  // namespace quarnel::codecs::h264
