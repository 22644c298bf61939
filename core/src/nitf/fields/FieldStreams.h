#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "libs/bytes/ByteReader.h"
#include "quarnel/nitf/Parser.h"

namespace quarnel::nitf {

/// Takes fields from a record. As with any `ByteReader`, the first failure is final.
class FieldReader : public bytes::ByteReader {
public:
    explicit FieldReader(std::span<const std::uint8_t> record) : bytes::ByteReader(record) {}
    explicit FieldReader(std::string_view record)
        : bytes::ByteReader(reinterpret_cast<const std::uint8_t*>(record.data()), record.size()) {}

    /// False also after a failure.
    bool hasOnlyBlanks() const {
        return ok() && std::ranges::count(rest(), ' ') == std::ssize(rest());
    }

    /// A count or a length. Anything but digits fails the reader, and gives 0.
    std::uint64_t count(unsigned int width);
    /// A length, then that many bytes.
    std::string_view counted(unsigned int lengthWidth) { return text(count(lengthWidth)); }
    /// As `Parser::deserialize`: a field that is no number up to `maximum` stays unread.
    std::optional<unsigned int> number(unsigned int width, unsigned int maximum);
    /// As `Parser::validateField`: `out` takes a complete field whatever the verdict.
    bool field(std::string& out, unsigned int width, Parser::Validator validator);
};

/// Puts a record together. A value that does not fit its field fails the writer for good.
class FieldWriter {
public:
    bool ok() const { return _ok; }
    const std::string& record() const { return _record; }

    void require(bool condition) { _ok = _ok && condition; }
    void bytes(std::string_view bytes) { _record += bytes; }
    void text(std::string_view text, std::size_t width);
    void count(std::uint64_t value, unsigned int width);
    /// A length, then the bytes.
    void counted(std::string_view bytes, unsigned int lengthWidth);

private:
    std::string _record;
    bool _ok = true;
};

bool validate(std::string text, Parser::Validator validator);

/// These are filled with zeros after their sign, and come out wider than `width` when they do not
/// fit. A number that is not finite gives an empty text.
std::string formatInteger(long long value, unsigned int width);
std::string formatFixed(double value, unsigned int width, int decimals, bool alwaysSigned = false);

/// The whole of `text` must be an optional sign, then digits with at most one period.
std::optional<double> parseDecimal(std::string_view text);

/// CCYYMMDDhhmmss, in UTC.
std::string currentDateAndTime();

}  // namespace quarnel::nitf
