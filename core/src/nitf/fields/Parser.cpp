// Moving fields to and from a byte area.

#include "quarnel/nitf/Parser.h"

#include <algorithm>

#include "core/src/nitf/fields/FieldStreams.h"
#include "core/src/nitf/fields/Patterns.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel::nitf {

using namespace patterns;

// The sign is set aside because the zeros to trim stand behind it.
std::string Parser::trimLeadingZerosSign(const std::string& text) {
    const std::size_t sign = signLength(text);
    return text.substr(0, sign) + StringUtilities::trimLeft(text.substr(sign), "0");
}

// Zeros go behind the sign: "-5" becomes "-005" in width 4. A text that is already too long stays
// as it is, so callers must compare its size with the width.
void Parser::prependZerosSign(std::string& text, unsigned int width) {
    if (text.size() < width) text.insert(signLength(text), width - text.size(), '0');
}

bool Parser::serialize(const std::string& text, unsigned char*& out, unsigned int width,
                       unsigned int& count) {
    // On failure neither `out` nor `count` moves. On success `out` must have room for `width`
    // bytes.
    if (!out || text.size() != width) return false;
    out = std::copy(text.begin(), text.end(), out);
    count += width;
    return true;
}

bool Parser::serialize(unsigned int value, unsigned int maximum, unsigned int width,
                       unsigned char*& out, unsigned int& count) {
    return value <= maximum && serialize(formatInteger(value, width), out, width, count);
}

bool Parser::deserialize(unsigned int& value, unsigned int maximum, unsigned int width,
                         unsigned char*& in, unsigned int& remaining) {
    value = 0;
    if (remaining < width) {
        // Too little input uses up the rest, so later fields of nonzero width fail too. An
        // unreadable number or one above `maximum` leaves `in` and `remaining` in place instead.
        remaining = 0;
        return false;
    }
    const std::optional<unsigned int> read = leadingUnsigned(view(in, width));
    value = read.value_or(0);
    if (!read || value > maximum) return false;
    in += width;
    remaining -= width;
    return true;
}

bool Parser::validateField(unsigned char*& in, unsigned int width, Validator validator,
                           unsigned int& remaining, std::string& out) {
    if (remaining < width) {
        remaining = 0;
        return false;
    }
    const bool verdict = validator(in, width);
    out = view(in, width);
    in += width;
    // Moves on whatever the verdict, so that the next field is read from its proper place.
    remaining -= width;
    return verdict;
}

}  // namespace quarnel::nitf
