#pragma once

#include <compare>
#include <cstddef>
#include <iosfwd>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Serial.h"

namespace quarnel {

/// A 16-byte identifier in the layout of RFC 4122; nil at first.
class QUARNEL_API UUID : public Serial {
public:
    using iterator = std::vector<unsigned char>::iterator;
    using const_iterator = std::vector<unsigned char>::const_iterator;

    UUID() : _bytes(size()) {}
    // Declared so that there is no move, which would leave an identifier without its bytes.
    UUID(const UUID&) = default;
    UUID& operator=(const UUID&) = default;

    iterator begin() { return _bytes.begin(); }
    iterator end() { return _bytes.end(); }
    const_iterator begin() const { return _bytes.begin(); }
    const_iterator end() const { return _bytes.end(); }
    static constexpr std::size_t size() { return 16; }

    /// Takes 32 hexadecimal digits, with all four dashes or none, with braces or without, and
    /// ignores what follows. False, with nothing changed, otherwise.
    bool set(const std::string& text);
    /// False, with nothing changed, unless there are 16.
    bool set(const std::vector<unsigned char>& bytes);
    void setNil();
    bool isNil() const;
    /// Version 4, from the system's random source.
    void setRandom();
    /// Version 5: the same for the same namespace and name.
    void generate(const UUID& namespaceId, const std::string& name);

    /// 8-4-4-4-12 lower-case digits.
    std::string toString() const;
    const std::vector<unsigned char>& toVector() const { return _bytes; }

    bool operator==(const UUID& other) const { return _bytes == other._bytes; }
    std::strong_ordering operator<=>(const UUID& other) const { return _bytes <=> other._bytes; }

    bool serialize(Serializer& serializer) const override;
    bool deserialize(Deserializer& deserializer) override;

private:
    std::vector<unsigned char> _bytes;
};

QUARNEL_API std::ostream& operator<<(std::ostream& stream, const UUID& id);
/// Takes the forms of `UUID::set`; anything else fails the stream and leaves `id` as it was.
QUARNEL_API std::istream& operator>>(std::istream& stream, UUID& id);

}  // namespace quarnel
