#include "quarnel/base/UUID.h"

#include <boost/uuid/name_generator_sha1.hpp>
#include <boost/uuid/random_generator.hpp>

#include <algorithm>
#include <istream>
#include <ostream>

#include "core/src/base/text/Hex.h"
#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"

namespace quarnel {

namespace {

constexpr bool followsDash(std::size_t byte) {
    return byte == 4 || byte == 6 || byte == 8 || byte == 10;
}

/// Empty on failure. `next` yields one character after another, and 0 at the end.
template <class Source>
std::vector<unsigned char> parse(Source next) {
    std::vector<unsigned char> bytes(UUID::size());
    char character = next();
    const bool braced = character == '{';
    bool dashed = false;
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        if (i > 0 || braced) character = next();
        if (i == 4) dashed = character == '-';
        if (dashed && followsDash(i)) {
            if (character != '-') return {};
            character = next();
        }
        const int high = hex::valueOf(character);
        if (high < 0) return {};
        const int low = hex::valueOf(next());
        if (low < 0) return {};
        bytes[i] = static_cast<unsigned char>(high << 4 | low);
    }
    if (braced && next() != '}') return {};
    return bytes;
}

}  // namespace

bool UUID::set(const std::string& text) {
    return set(parse([cursor = text.c_str()]() mutable { return *cursor ? *cursor++ : '\0'; }));
}

bool UUID::set(const std::vector<unsigned char>& bytes) {
    if (bytes.size() != size()) return false;
    _bytes = bytes;
    return true;
}

void UUID::setNil() {
    std::ranges::fill(_bytes, 0);
}

bool UUID::isNil() const {
    return std::ranges::all_of(_bytes, [](unsigned char byte) { return byte == 0; });
}

void UUID::setRandom() try {
    std::ranges::copy(boost::uuids::random_generator()(), begin());
} catch (const boost::uuids::entropy_error&) {
    // Without a random source the identifier stays as it was.
}

void UUID::generate(const UUID& namespaceId, const std::string& name) {
    boost::uuids::uuid space{};
    std::ranges::copy(namespaceId, space.begin());
    std::ranges::copy(boost::uuids::name_generator_sha1(space)(name.data(), name.size()), begin());
}

std::string UUID::toString() const {
    std::string text = hex::encode(_bytes);
    for (std::size_t byte = size(); byte > 0; --byte) {
        if (followsDash(byte)) text.insert(2 * byte, 1, '-');
    }
    return text;
}

bool UUID::serialize(Serializer& serializer) const {
    return serializer.serialize(_bytes.data(), size());
}

bool UUID::deserialize(Deserializer& deserializer) {
    return deserializer.deserialize(_bytes.data(), size());
}

std::ostream& operator<<(std::ostream& stream, const UUID& id) {
    return stream << id.toString();
}

std::istream& operator>>(std::istream& stream, UUID& id) {
    const auto next = [&stream] {
        char character = 0;
        stream >> character;
        return character;
    };
    if (!id.set(parse(next))) stream.setstate(std::ios::failbit);
    return stream;
}

}  // namespace quarnel
