#pragma once

#include <algorithm>
#include <optional>
#include <string_view>

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"
#include "quarnel/codecs/klv/Item.h"

// The keys, BER lengths and object identifiers of SMPTE ST 336.
namespace quarnel::codecs::klv {

constexpr std::size_t kKeyLength = 16;
constexpr std::array<std::uint8_t, 4> kKeyPrefix{0x06, 0x0E, 0x2B, 0x34};

/// The key written as "06 0E 2B 34 ...". A slip in the text fails the build.
consteval Key makeKey(std::string_view text) {
    if (text.size() != 3 * kKeyLength - 1) throw "a key has 16 bytes";
    const auto digit = [](char c) { return c <= '9' ? c - '0' : c - 'A' + 10; };
    Key key{};
    for (std::size_t i = 0; i < kKeyLength; ++i) {
        key[i] = static_cast<std::uint8_t>(digit(text[3 * i]) << 4 | digit(text[3 * i + 1]));
    }
    return key;
}

inline Key toKey(const unsigned char* bytes) {
    Key key;
    std::copy_n(bytes, kKeyLength, key.begin());
    return key;
}

inline bool hasKeyPrefix(const unsigned char* bytes) {
    return std::equal(kKeyPrefix.begin(), kKeyPrefix.end(), bytes);
}

/// Looks at the first six bytes.
Kind classify(const unsigned char* key);

/// Fails the reader for more than four length bytes.
inline std::uint32_t readBerLength(bytes::ByteReader& reader) {
    const std::uint8_t first = reader.u8();
    if (first < 0x80) return first;
    if (first > 0x84) reader.fail();
    return static_cast<std::uint32_t>(reader.unsignedOf(first & 0x7F));
}

/// Seven bits a byte, the top bit set on all but the last. Fails the reader beyond 32 bits.
inline std::uint32_t readOid(bytes::ByteReader& reader) {
    std::uint32_t value = 0;
    for (;;) {
        const std::uint8_t byte = reader.u8();
        value = value << 7 | (byte & 0x7F);
        if (byte < 0x80) return value;
        if (value >> 25) reader.fail();
    }
}

/// Both append the shortest form.
void appendBerLength(Bytes& out, std::uint32_t length);
void appendOid(Bytes& out, std::uint32_t value);

/// The fewest bytes, at least one, that hold `value`.
constexpr std::size_t byteWidth(std::uint64_t value) {
    return (std::bit_width(value | 1) + 7) / 8;
}

/// The key, the shortest BER length and the value.
Bytes makePacket(const Key& key, ByteSpan value);

}  // namespace quarnel::codecs::klv
