/*
 * Reads and writes the frame around a program-specific table, from the table ID to the checksum.
 * Reading checks length and checksum before it fills the fields, and moves the input on only when
 * the whole section is accepted.
 */
#include "core/src/codecs/mpeg2/systems/transport/TableSection.h"

#include "core/src/codecs/mpeg2/systems/Checksum.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kPrefixLength = 3;                   // Up to and with section_length.
constexpr std::size_t kFrameLength = 5 + kChecksumLength;  // What it counts besides the body.
// With the standard's four-byte CRC the frame counts 9, so at least 4 bytes of body remain and the
// subtraction in read() cannot wrap.
constexpr std::size_t kMinSectionLength = 13;
constexpr std::size_t kMaxSectionLength = 0x3FF;

}  // namespace

ReadStatusEnum TableSection::read(ByteSpan& input) {
    if (input.size() < kPrefixLength) return ReadStatusEnum::NEED_MORE_DATA;
    bytes::ByteReader in(input);
    if (in.u8() != tableID || in.peek() >> 6 != 0b10) return ReadStatusEnum::MALFORMED;
    const std::size_t length = in.u16() & kMaxSectionLength;
    if (length < kMinSectionLength) return ReadStatusEnum::MALFORMED;
    if (length > in.remaining()) return ReadStatusEnum::NEED_MORE_DATA;
    if (!endsInItsChecksum(input.first(kPrefixLength + length))) return ReadStatusEnum::MALFORMED;

    owner = in.u16();
    version = in.peek() >> 1 & 0x1F;
    current = in.u8() & 1;
    number = in.u8();
    lastNumber = in.u8();
    // A view, so the bytes behind the input must outlive its use.
    body = in.bytes(length - kFrameLength);
    if (number > lastNumber) return ReadStatusEnum::MALFORMED;
    input = input.subspan(kPrefixLength + length);
    return ReadStatusEnum::COMPLETE;
}

bool TableSection::write(Bytes& out) const {
    const std::size_t length = kFrameLength + body.size();
    if (length > kMaxSectionLength) return false;
    // Built apart, so that the checksum does not cover what `out` already holds.
    Bytes section;
    bytes::ByteWriter writer(section);
    // A body of 4 bytes gives 0xB00D here; version 3, being current, gives 0xC7. The version must
    // fit in five bits.
    writer.u8(tableID).u16(0xB000 | length).u16(owner).u8(0xC0 | version << 1 | current);
    writer.u8(number).u8(lastNumber).bytes(body);
    appendChecksum(section);
    bytes::ByteWriter(out).bytes(section);
    return true;
}

}  // namespace quarnel::codecs::mpeg2
