/*
 * Reads and writes three 24-bit fields that fill a fixed nine-byte body, the upper two bits of
 * each reserved and the other 22 its value. Getting masks the reserved bits off; setting rebuilds
 * the whole body around the changed field and installs it anew.
 */
#include "quarnel/codecs/mpeg2/systems/MetadataSTDDescriptor.h"

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kFieldLength = 3;
constexpr std::size_t kBodyLength = 3 * kFieldLength;
constexpr std::uint32_t kReservedBits = 0xC00000;

}  // namespace

MetadataSTDDescriptor::MetadataSTDDescriptor()
    : Descriptor(TAG, {0xC0, 0, 0, 0xC0, 0, 0, 0xC0, 0, 0}) {}

bool MetadataSTDDescriptor::getValue(Field field, std::uint32_t& value) const {
    if (getLength() < kBodyLength) return false;
    value = bytes::ByteReader(body().subspan(field * kFieldLength)).u24() & ~kReservedBits;
    return true;
}

bool MetadataSTDDescriptor::setValue(Field field, std::uint32_t value) {
    Bytes changed;
    bytes::ByteReader in(body());
    // Runs in the order of the body, which must agree with the enumerators' values, since
    // getValue() looks at `field * kFieldLength`. If the body is too short, `in.ok()` fails and
    // nothing is installed.
    for (const Field each : {INPUT_RATE, BUFFER_SIZE, OUTPUT_RATE}) {
        const std::uint32_t old = in.u24();
        bytes::ByteWriter(changed).u24(kReservedBits | (each == field ? value : old));
    }
    return in.ok() && install(TAG, std::move(changed));
}

bool MetadataSTDDescriptor::validate(unsigned char tag, const Buffer& data,
                                     unsigned char length) const {
    return tag == TAG && length == kBodyLength && data.getLength() >= kBodyLength;
}

}  // namespace quarnel::codecs::mpeg2
