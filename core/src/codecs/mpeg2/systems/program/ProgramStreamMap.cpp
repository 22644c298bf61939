/*
 * Converts a program stream map between its bytes and its fields. `read` parses into a separate
 * map and replaces this one, and moves the input on, only after every check has passed; on any
 * other result both stay as they were. `write` builds the same layout and refuses a map over the
 * length limit that `read` applies too.
 */
#include "quarnel/codecs/mpeg2/systems/ProgramStreamMap.h"

#include <algorithm>

#include "core/src/codecs/mpeg2/systems/Checksum.h"
#include "core/src/codecs/mpeg2/systems/StreamIDs.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::codecs::mpeg2 {
namespace {

/// What program_stream_map_length counts besides the two loops.
constexpr std::size_t kFrameLength = 6 + kChecksumLength;
constexpr std::size_t kMaxMapLength = 1018;
constexpr std::uint8_t kCurrentFlag = 0x80;

}  // namespace

void ProgramStreamMap::getProgramStreamInformation(Buffer& out) const {
    appendBytes(out, _information);
}

void ProgramStreamMap::setProgramStreamInformation(Buffer& source, unsigned int count) {
    // The count is cut to what `source` holds, because the result is dereferenced without a test.
    _information = *takeBytes(source, std::min(count, source.getLength()));
}

bool ProgramStreamMap::getElementaryStream(unsigned char& streamType, unsigned char& streamID,
                                           Buffer& descriptors, unsigned int index) const {
    if (index >= _streams.size()) return false;
    streamType = _streams[index].type;
    streamID = _streams[index].id;
    return appendBytes(descriptors, _streams[index].descriptors);
}

bool ProgramStreamMap::addElementaryStream(unsigned char streamType, unsigned char streamID,
                                           Buffer& descriptors) {
    // The size is not checked here; `write` refuses the map if it has become too long.
    _streams.push_back({streamType, streamID, takeUnreadBytes(descriptors)});
    return true;
}

bool ProgramStreamMap::copy(ProgramStreamMap& target) const {
    target = *this;
    return true;
}

ReadStatusEnum ProgramStreamMap::read(ByteSpan& input) {
    if (input.size() < kUnitPrefixLength) return ReadStatusEnum::NEED_MORE_DATA;
    bytes::ByteReader unit(input);
    if (unit.u24() != kStartCodePrefix || unit.u8() != kProgramStreamMap) {
        return ReadStatusEnum::MALFORMED;
    }
    const std::size_t length = unit.u16();
    if (length < kFrameLength || length > kMaxMapLength) return ReadStatusEnum::MALFORMED;
    if (length > unit.remaining()) return ReadStatusEnum::NEED_MORE_DATA;

    ProgramStreamMap map;
    bytes::ByteReader in = unit.sub(length - kChecksumLength);
    // The flag and the version share a byte, so it is peeked at here and consumed by the next
    // line.
    map._current = in.peek() & kCurrentFlag;
    map.setVersionNumber(in.u8());
    const bool hasMarker = in.u8() & 1;
    map._information = toBytes(in.bytes(in.u16()));
    bytes::ByteReader entries = in.sub(in.u16());
    while (!entries.atEnd()) {
        // Braces fix the evaluation order from left to right, so type, id and length are read as
        // they lie in the stream. Plain call arguments would not guarantee that.
        map._streams.push_back({entries.u8(), entries.u8(), toBytes(entries.bytes(entries.u16()))});
    }
    const ByteSpan whole = input.first(kUnitPrefixLength + length);
    if (!hasMarker || !entries.ok() || !in.atEnd() || !endsInItsChecksum(whole)) {
        return ReadStatusEnum::MALFORMED;
    }

    *this = std::move(map);
    input = input.subspan(whole.size());
    return ReadStatusEnum::COMPLETE;
}

bool ProgramStreamMap::write(Bytes& out) const {
    Bytes entries;
    for (const auto& [type, id, descriptors] : _streams) {
        bytes::ByteWriter(entries).u8(type).u8(id).u16(descriptors.size()).bytes(descriptors);
    }
    const std::size_t length = kFrameLength + _information.size() + entries.size();
    // Also refuses descriptors too long for the 16-bit length written above, since the sum counts
    // their true size.
    if (length > kMaxMapLength) return false;

    Bytes map;
    bytes::ByteWriter writer(map);
    writer.u24(kStartCodePrefix).u8(kProgramStreamMap).u16(length);
    // Version 3 of a current map gives 0x80 | 0x60 | 3 = 0xE3. The lowest bit of 0xFF is the
    // marker that `read` demands.
    writer.u8((_current ? kCurrentFlag : 0) | 0x60 | _version).u8(0xFF);
    writer.u16(_information.size()).bytes(_information);
    writer.u16(entries.size()).bytes(entries);
    // Must come last, and in a buffer that holds just the map, since the checksum covers
    // everything from the start code on.
    appendChecksum(map);
    bytes::ByteWriter(out).bytes(map);
    return true;
}

}  // namespace quarnel::codecs::mpeg2
