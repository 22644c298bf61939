/*
 * Tells the kinds of keys apart and writes BER lengths, object identifiers and whole packets.
 */
#include "core/src/codecs/klv/Wire.h"

namespace quarnel::codecs::klv {
namespace {

Kind classifyGroup(std::uint8_t registry) {
    constexpr std::uint8_t kLengthCodingBits = 0x60;
    if (registry == 0x01) return Kind::UniversalSet;
    if (registry == 0x05) return Kind::FixedLengthPack;
    // Ignores bits 3 to 6, which carry the tag and length coding, so 0x53 is a local set: 0x53 &
    // 0x87 is 0x03.
    if ((registry & 0x87) == 0x03) return Kind::LocalSet;
    if ((registry & ~kLengthCodingBits) == 0x02) return Kind::GlobalSet;
    if ((registry & ~kLengthCodingBits) == 0x04) return Kind::VariableLengthPack;
    return Kind::Invalid;
}

}  // namespace

Kind classify(const unsigned char* key) {
    if (!hasKeyPrefix(key)) return Kind::Invalid;
    switch (key[4]) {
        case 0x01: return Kind::DataItem;
        case 0x02: return classifyGroup(key[5]);
        case 0x04: return Kind::Label;
        case 0x03:
        case 0x05: return Kind::Other;
        default: return Kind::Invalid;
    }
}

void appendBerLength(Bytes& out, std::uint32_t length) {
    const std::size_t width = byteWidth(length);
    // A length below 0x80 is its own single byte; from there on a count byte goes first, so 300
    // becomes 82 01 2C.
    if (length >= 0x80) out.push_back(static_cast<std::uint8_t>(0x80 | width));
    bytes::ByteWriter(out).unsignedOf(width, length);
}

void appendOid(Bytes& out, std::uint32_t value) {
    for (int shift = 28; shift > 0; shift -= 7) {
        // Tests all the bits from here up, not just the group, so that a zero group in the middle
        // is kept: 16384 becomes 81 80 00.
        if (value >> shift) out.push_back(static_cast<std::uint8_t>(0x80 | value >> shift));
    }
    out.push_back(value & 0x7F);
}

Bytes makePacket(const Key& key, ByteSpan value) {
    Bytes packet = toBytes(key);
    // The value has to be shorter than 2^32 bytes, as its length is cut to 32 bits.
    appendBerLength(packet, static_cast<std::uint32_t>(value.size()));
    bytes::ByteWriter(packet).bytes(value);
    return packet;
}

}  // namespace quarnel::codecs::klv
