/*
 * Extracts caption byte pairs from user data that arrives in pieces of any size up to a limit.
 * read() appends to `_input`, processBuffer() cuts out the complete blocks, and collect() sorts
 * their pairs by type into the enabled fields, where decode() fetches them. Each read of new bytes
 * discards the pairs of the one before, so decode() must be called for the wanted types after
 * every read().
 */
#include "quarnel/codecs/captions/EIA708Decoder.h"

#include <algorithm>

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs {
namespace {

// ATSC A/53 part 4: the user_data_identifier, and the user_data_type_code of cc_data().
constexpr std::uint8_t kAnnouncement[] = {'G', 'A', '9', '4', 0x03};
constexpr std::uint8_t kProcessDataFlag = 0x40;
// A flags byte of 0xD4 has the process flag set and a count of 20, hence 60 bytes of constructs.
constexpr std::uint8_t kCountMask = 0x1F;
constexpr std::uint8_t kValidFlag = 0x04;
constexpr std::uint8_t kTypeMask = 0x03;
constexpr std::size_t kConstructLength = 3;

}  // namespace

void EIA708Decoder::reset() {
    _input.clear();
    for (Field& field : _fields) field.pairs.clear();
}

// Enabling affects only blocks processed afterwards, because collect() drops the pairs of disabled
// types. An unknown type is ignored.
void EIA708Decoder::setEnabled(ClosedCaptionDataTypeEnum type, bool enabled) {
    const auto index = static_cast<std::size_t>(type);
    if (index >= _fields.size()) return;
    _fields[index].enabled = enabled;
    if (!enabled) _fields[index].pairs.clear();
}

bool EIA708Decoder::isEnabled(ClosedCaptionDataTypeEnum type) const {
    const auto index = static_cast<std::size_t>(type);
    return index < _fields.size() && _fields[index].enabled;
}

bool EIA708Decoder::read(const unsigned char* data, unsigned int length) {
    if (!data || length > MAX_READ_LENGTH) return false;
    if (length == 0) return true;
    _input.insert(_input.end(), data, data + length);
    for (Field& field : _fields) field.pairs.clear();
    processBuffer();
    return true;
}

bool EIA708Decoder::read(Buffer& data, unsigned int length) {
    if (length == 0) return true;
    length = std::min(length, data.getLength());
    // The length is checked before any bytes are taken. The temporary from takeBytes() lives until
    // the inner read() returns.
    return length > 0 && length <= MAX_READ_LENGTH && read(takeBytes(data, length)->data(), length);
}

bool EIA708Decoder::decode(ClosedCaptionDataTypeEnum type, Buffer& out) {
    if (!isEnabled(type)) return false;
    Bytes& pairs = _fields[static_cast<std::size_t>(type)].pairs;
    // If appending fails, the pairs stay for another attempt.
    if (pairs.empty() || !appendBytes(out, pairs)) return false;
    pairs.clear();
    return true;
}

void EIA708Decoder::processBuffer() {
    ByteSpan rest = _input;
    while (true) {
        bytes::ByteReader block(rest);
        const ByteSpan announcement = block.bytes(std::size(kAnnouncement));
        const std::uint8_t flags = block.u8();
        if (!block.ok()) break;
        if (!std::ranges::equal(announcement, kAnnouncement) || !(flags & kProcessDataFlag)) {
            // Advancing by a single byte finds an announcement at any offset.
            rest = rest.subspan(1);
            continue;
        }
        block.skip(1);  // em_data
        const ByteSpan constructs = block.bytes((flags & kCountMask) * kConstructLength);
        // An incomplete block stays in `_input` from its announcement on and is parsed again after
        // the next read.
        if (!block.skip(1)) break;  // marker_bits
        collect(constructs);
        rest = block.rest();
    }
    // `rest` views `_input`, so erasing has to wait until the loop is done.
    _input.erase(_input.begin(), _input.end() - std::ssize(rest));
}

void EIA708Decoder::collect(ByteSpan constructs) {
    for (bytes::ByteReader reader(constructs); !reader.atEnd();) {
        const std::uint8_t flags = reader.u8();
        const ByteSpan pair = reader.bytes(2);
        // For example, flags of 0xFD mean a valid pair of type 1.
        const std::size_t type = flags & kTypeMask;
        if ((flags & kValidFlag) && type < _fields.size() && _fields[type].enabled) {
            _fields[type].pairs.insert(_fields[type].pairs.end(), pair.begin(), pair.end());
        }
    }
}

}  // namespace quarnel::codecs
