#pragma once

#include <algorithm>

#include "core/src/codecs/stream/BufferBytes.h"

namespace quarnel::codecs::mpeg2 {

constexpr std::uint16_t kAssociationPID = 0;
constexpr std::uint16_t kConditionalAccessPID = 1;
constexpr std::uint16_t kNullPID = 0x1FFF;
constexpr std::uint16_t kPIDMask = 0x1FFF;
constexpr std::size_t kPIDCount = kPIDMask + 1;
/// The reserved bits before a PID in a table.
constexpr std::uint16_t kPIDReservedBits = 0xE000;

/// Whether no elementary stream or table of ours can travel on `pid`.
constexpr bool isReservedPID(std::uint16_t pid) {
    return (pid > kConditionalAccessPID && pid < 16) || pid == kNullPID;
}

/// A view of one transport packet (ISO/IEC 13818-1 clause 2.4.3.2).
class TransportPacket {
public:
    static constexpr std::size_t kSize = 188;
    static constexpr std::size_t kHeaderLength = 4;
    static constexpr std::size_t kCapacity = kSize - kHeaderLength;
    static constexpr std::uint8_t kSyncByte = 0x47;
    static constexpr std::uint8_t kErrorFlag = 0x80;
    static constexpr std::uint8_t kUnitStartFlag = 0x40;
    static constexpr std::uint8_t kAdaptationFlag = 0x20;
    static constexpr std::uint8_t kPayloadFlag = 0x10;

    explicit TransportPacket(std::span<const std::uint8_t, kSize> bytes) : _bytes(bytes) {}

    bool hasSyncByte() const { return _bytes[0] == kSyncByte; }
    std::uint16_t pid() const { return (_bytes[1] << 8 | _bytes[2]) & kPIDMask; }
    bool hasErrors() const { return _bytes[1] & kErrorFlag; }
    bool startsUnit() const { return _bytes[1] & kUnitStartFlag; }
    bool hasAdaptationField() const { return _bytes[3] & kAdaptationFlag; }
    bool hasPayload() const { return _bytes[3] & kPayloadFlag; }
    std::uint8_t counter() const { return _bytes[3] & 0x0F; }

    ByteSpan bytes() const { return _bytes; }
    ByteSpan afterHeader() const { return _bytes.subspan(kHeaderLength); }

    /// Empty also when the adaptation field claims more than the packet.
    ByteSpan payload() const {
        if (!hasPayload()) return {};
        const std::size_t skipped = hasAdaptationField() ? 1 + _bytes[kHeaderLength] : 0;
        return afterHeader().subspan(std::min(skipped, kCapacity));
    }

    /// The payload; where a unit starts, from the section to which the pointer field points.
    ByteSpan sectionBytes() const {
        const ByteSpan bytes = payload();
        if (!startsUnit() || bytes.empty()) return bytes;
        return bytes.subspan(std::min<std::size_t>(1 + bytes[0], bytes.size()));
    }

    /// Where a unit starts, the end of the section before it.
    ByteSpan endOfLastSection() const {
        const ByteSpan bytes = payload();
        if (!startsUnit() || bytes.empty()) return {};
        return bytes.subspan(1, std::min<std::size_t>(bytes[0], bytes.size() - 1));
    }

private:
    std::span<const std::uint8_t, kSize> _bytes;
};

/// Whether `count` packets follow each other from `at` on, as far as the bytes reach. Some files
/// have a wider `spacing`.
inline bool arePackets(ByteSpan bytes, std::size_t at, std::size_t count,
                       std::size_t spacing = TransportPacket::kSize) {
    const std::size_t end = std::min(at + count * spacing, bytes.size());
    while (at < end && bytes[at] == TransportPacket::kSyncByte) at += spacing;
    return at >= end;
}

/// The first such place; the end of the bytes, if there is none before.
inline std::size_t findPackets(ByteSpan bytes, std::size_t from = 0, std::size_t count = 2,
                               std::size_t spacing = TransportPacket::kSize) {
    while (!arePackets(bytes, from, count, spacing)) ++from;
    return from;
}

}  // namespace quarnel::codecs::mpeg2
