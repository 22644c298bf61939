/*
 * Takes fixed-width fields from a record and puts them together again, with the number formatting
 * that both need. The reader's methods differ in what a bad field does: `count` fails the reader,
 * `number` leaves the field unread, and `field` hands the text over with a false verdict. The
 * writer goes on appending after a failure, so its record counts only while `ok()` holds.
 */
#include "core/src/nitf/fields/FieldStreams.h"

#include <charconv>
#include <cmath>
#include <ctime>

#include "libs/text/Number.h"

namespace quarnel::nitf {

std::uint64_t FieldReader::count(unsigned int width) {
    const std::string_view digits = text(width);
    std::uint64_t value = 0;
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), value);
    // The whole field must be digits: "012" gives 12, but in "12 " parsing stops at the blank and
    // the reader fails. An empty field or a number too large for 64 bits fails as well.
    if (error == std::errc() && end == digits.end()) return value;
    fail();
    return 0;
}

std::optional<unsigned int> FieldReader::number(unsigned int width, unsigned int maximum) {
    if (remaining() < width) fail();
    // Reads through a copy of the reader, so that this one moves only at the `skip` below, once
    // the number is accepted.
    std::string field(FieldReader(*this).text(width));
    auto* next = reinterpret_cast<unsigned char*>(field.data());
    auto length = static_cast<unsigned int>(field.size());
    unsigned int value = 0;
    if (!Parser::deserialize(value, maximum, width, next, length)) return std::nullopt;
    skip(width);
    return value;
}

bool FieldReader::field(std::string& out, unsigned int width, Parser::Validator validator) {
    const std::string_view taken = text(width);
    if (!ok()) return false;
    // Assigned before the check, so the caller has the text even when it is refused. Only a failed
    // reader leaves `out` alone.
    out = taken;
    return validate(out, validator);
}

void FieldWriter::text(std::string_view text, std::size_t width) {
    require(text.size() == width);
    bytes(text);
}

void FieldWriter::count(std::uint64_t value, unsigned int width) {
    // A number that is too long is not cut: 1000 in width 3 stays "1000", and `text` fails the
    // writer for its length.
    text(formatInteger(static_cast<long long>(value), width), width);
}

void FieldWriter::counted(std::string_view bytes, unsigned int lengthWidth) {
    count(bytes.size(), lengthWidth);
    _record += bytes;
}

// Takes a copy because the validator wants a pointer to mutable bytes.
bool validate(std::string text, Parser::Validator validator) {
    return validator(reinterpret_cast<unsigned char*>(text.data()),
                     static_cast<unsigned int>(text.size()));
}

std::string formatInteger(long long value, unsigned int width) {
    std::string text = std::to_string(value);
    Parser::prependZerosSign(text, width);
    return text;
}

std::string formatFixed(double value, unsigned int width, int decimals, bool alwaysSigned) {
    char digits[64];
    const auto [end, error] =
        std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, decimals);
    // An infinity or NaN converts without an error, hence the second test. A number too long for
    // the buffer also gives an empty text.
    if (error != std::errc() || !std::isfinite(value)) return {};
    std::string_view number(digits, end);
    // A hair below zero must not become "-0.000", which readers refuse.
    if (number.starts_with('-') && number.find_first_of("123456789") == number.npos) {
        number.remove_prefix(1);
    }
    // The sign goes on before the zeros, which are inserted behind it: -0.0004 with 3 decimals,
    // width 8 and `alwaysSigned` becomes "0.000", "+0.000" and then "+000.000".
    std::string text = alwaysSigned && !number.starts_with('-') ? "+" : "";
    text += number;
    Parser::prependZerosSign(text, width);
    return text;
}

std::optional<double> parseDecimal(std::string_view text) {
    // Checks the whole text first, because the parser below looks only at the number at its
    // beginning.
    if (!validate(std::string(text), Parser::isBCS_N_POS_INT_OrPeriodSign)) return std::nullopt;
    return parseLeadingNumber<double>(text);
}

std::string currentDateAndTime() {
    const std::time_t now = std::time(nullptr);
    std::tm utc{};
    ::gmtime_r(&now, &utc);
    char text[32];
    return {text, std::strftime(text, sizeof text, "%Y%m%d%H%M%S", &utc)};
}

}  // namespace quarnel::nitf
