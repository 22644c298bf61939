/*
 * Writes the units of a program stream, each appended to the caller's buffer. System headers and
 * follow-on packets start with a length of zero, which is patched once their size is known.
 * Packets that state no length are split into ones that do, while the others are copied as they
 * are.
 */
#include "quarnel/codecs/mpeg2/systems/ProgramStreamEncoder.h"

#include <algorithm>

#include "core/src/codecs/mpeg2/systems/StreamIDs.h"
#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::uint32_t kRateMask = 0x3FFFFF;
constexpr std::size_t kLengthIndex = 4;

Bytes startCode(std::uint8_t streamID) {
    return {0, 0, 1, streamID};
}

/// Gives an unbounded packet its length; what does not fit follows in packets without times.
bool writeBounded(Buffer& out, const PESPacket& packet, ByteSpan payload) {
    Bytes header = toBytes(packet.getHeaderBytes());
    // The test comes last, so that an empty payload still yields one packet.
    do {
        const std::size_t counted = header.size() - kUnitPrefixLength;
        // The length field also counts the header bytes after it, which take room from the
        // payload. A follow-on header has 9 bytes, of which 3 count.
        const std::size_t count = std::min(payload.size(), kMaxUnitLength - counted);
        bytes::ByteWriter(header).patch<std::uint16_t>(kLengthIndex, counted + count);
        if (!appendBytes(out, header) || !appendBytes(out, payload.first(count))) return false;
        payload = payload.subspan(count);

        header = startCode(packet.getStreamID());
        bytes::ByteWriter(header).u16(0).u8(0x80 | packet.getPESScramblingControl() << 4).u16(0);
    } while (!payload.empty());
    return true;
}

}  // namespace

ProgramStreamEncoder::~ProgramStreamEncoder() = default;

bool ProgramStreamEncoder::encodePackHeader(Buffer& out, std::uint64_t systemClockReference,
                                            unsigned int programMuxRate,
                                            unsigned char stuffingLength) {
    // After the bits 01 come 3, 15 and 15 bits of base and 9 of extension, each with a marker bit.
    constexpr std::uint64_t kClockMarkers = 0x4400'0400'0401;
    const std::uint64_t base = systemClockReference >> 9;
    // A base of 1 with extension 0 comes in as 0x200 and gives 0x800 here, which the markers turn
    // into 0x440004000C01.
    const std::uint64_t clock = (base >> 30 & 7) << 43 | (base >> 15 & 0x7FFF) << 27 |
                                (base & 0x7FFF) << 11 | (systemClockReference & 0x1FF) << 1;
    // The standard forbids a rate of 0, so one whose low 22 bits are zero, such as 0x400000,
    // becomes 1.
    const std::uint32_t rate = std::max(programMuxRate & kRateMask, 1u);
    // Only three bits count, so 9 gives one byte of stuffing.
    const std::uint8_t stuffing = stuffingLength & 7;

    Bytes header = startCode(kPackHeader);
    bytes::ByteWriter writer(header);
    writer.unsignedOf(6, clock | kClockMarkers)
        .u24(rate << 2 | 3)
        .u8(stuffing)
        .fill(stuffing, 0xFF);
    return appendBytes(out, header);
}

bool ProgramStreamEncoder::encodeSystemHeader(Buffer& out,
                                              const std::list<SystemHeaderStreamStruct>& streams,
                                              unsigned int rateBound, unsigned char audioBound,
                                              bool fixedFlag, bool cspsFlag,
                                              bool systemAudioLockFlag, bool systemVideoLockFlag,
                                              unsigned char videoBound) {
    Bytes header = startCode(kSystemHeader);
    bytes::ByteWriter writer(header);
    writer.u16(0).u24(0x800001 | (rateBound & kRateMask) << 1);
    writer.u8(std::min<int>(audioBound, 32) << 2 | fixedFlag << 1 | cspsFlag);
    writer.u8(systemAudioLockFlag << 7 | systemVideoLockFlag << 6 | 0x20 |
              std::min<int>(videoBound, 16));
    writer.u8(0);
    for (const auto& [streamID, scale, size] : streams) {
        // An entry is known by the top bit of its id, so a stream without that bit is left out.
        // Scale 1 and size 5 give 0xC000 | 0x2000 | 5 = 0xE005.
        if (streamID & 0x80) writer.u8(streamID).u16(0xC000 | scale << 13 | (size & 0x1FFF));
    }
    // Counts what follows the length field: 6 fixed bytes and 3 for each stream written, so 9 for
    // one stream.
    const std::size_t length = header.size() - kUnitPrefixLength;
    return length <= kMaxUnitLength && writer.patch<std::uint16_t>(kLengthIndex, length) &&
           appendBytes(out, header);
}

bool ProgramStreamEncoder::encode(PESPacket& packet, Buffer& out) {
    Buffer* payload = packet.getPayload();
    if (!packet.isValid() || !payload) return false;
    payload->reset();
    if (packet.isUnbounded()) return writeBounded(out, packet, storedBytes(*payload));
    return packet.getHeader(out) && payload->copy(out);
}

bool ProgramStreamEncoder::encode(std::list<PESPacket>& packets, Buffer& out) {
    // Stops at the first packet that fails; those before it are already in `out`.
    return std::ranges::all_of(packets, [&](PESPacket& packet) { return encode(packet, out); });
}

bool ProgramStreamEncoder::encode(const ProgramStreamMap& map, Buffer& out) {
    // Written apart, so that a map that is too long leaves `out` untouched.
    Bytes written;
    return _initialized && map.write(written) && appendBytes(out, written);
}

bool ProgramStreamEncoder::endStream(Buffer& out) {
    return appendBytes(out, startCode(kProgramEnd));
}

}  // namespace quarnel::codecs::mpeg2
