/*
 * Computes three kinds of checksum and ties one of them to the end of a local set. `appendTo`
 * first adds the item filled with zeros, so that the packet's length is already final. It then has
 * `calculate` run over everything before those zeros, and puts the result in their place.
 */
#include "core/src/misb/items/Checksums.h"

#include "core/src/codecs/klv/Wire.h"
#include "quarnel/base/CRCGenerator.h"

namespace quarnel::misb {
namespace items {
namespace {

constexpr auto kCrc16Table = [] {
    std::array<std::uint16_t, 256> table{};
    for (unsigned int byte = 0; byte < table.size(); ++byte) {
        unsigned int crc = byte << 8;
        // Bits above the sixteenth pile up in `crc`, but only bit 15 is tested and the cast drops
        // the rest. Entry 1 becomes 0x1021.
        for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc & 0x8000 ? 0x1021 : 0);
        table[byte] = static_cast<std::uint16_t>(crc);
    }
    return table;
}();

}  // namespace

std::uint32_t runningSum(codecs::ByteSpan bytes) {
    std::uint32_t sum = 0;
    // Even positions count as high bytes: 12 34 56 gives 0x1200 + 0x34 + 0x5600 = 0x6834.
    for (std::size_t i = 0; i < bytes.size(); ++i) sum += i % 2 == 0 ? bytes[i] << 8 : bytes[i];
    return sum & 0xFFFF;
}

std::uint32_t crc16(codecs::ByteSpan bytes) {
    std::uint32_t crc = 0x1D0F;
    // The mask holds `crc` to 16 bits, which keeps the table index below 256.
    for (const std::uint8_t byte : bytes) crc = (crc << 8 ^ kCrc16Table[crc >> 8 ^ byte]) & 0xFFFF;
    return crc;
}

std::uint32_t crc32(codecs::ByteSpan bytes) {
    static const CRCGenerator generator = [] {
        CRCGenerator mpeg2;
        mpeg2.initialize(0x04C11DB7, false, false);
        return mpeg2;
    }();
    return generator.generate(bytes.data(), static_cast<unsigned int>(bytes.size()), 0xFFFFFFFF, 0);
}

std::optional<std::uint32_t> Checksum::calculate(const klv::LocalSet& set) const {
    constexpr std::size_t kTagAndLength = 2;
    if (set.getLength() < kTagAndLength + width) return std::nullopt;
    const codecs::Bytes packet = klv::makePacket(set.getKey(), set.getBytes());
    return function(codecs::ByteSpan(packet).first(packet.size() - width));
}

bool Checksum::appendTo(klv::LocalSet& set) const {
    if (set.add(tag, codecs::Bytes(width)) != klv::LocalSet::SUCCESS) return false;
    codecs::Bytes value = codecs::toBytes(set.getBytes().first(set.getLength() - width));
    bytes::ByteWriter(value).unsignedOf(width, *calculate(set));
    return set.set(set.getKey(), value);
}

}  // namespace items

}  // namespace quarnel::misb
