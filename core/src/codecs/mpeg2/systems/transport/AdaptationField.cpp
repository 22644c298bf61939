/*
 * Converts the adaptation field of a transport packet between its bytes and its items. `_flags`
 * tells which items are present, and `_length` counts all that follows the length byte: flags,
 * items and stuffing. The setters reserve room through `grow` before they store anything, so a
 * refused item changes nothing. `read` replaces the field only when the whole of it has been
 * parsed, and `write` puts the items out in the same order and pads them to `_length`.
 */
#include "quarnel/codecs/mpeg2/systems/AdaptationField.h"

#include <algorithm>

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::codecs::mpeg2 {
namespace {

// A clock reference is 33 bits of base, 6 reserved bits and 9 bits of extension.
constexpr unsigned int kClockLength = 6;
constexpr unsigned int kClockBaseShift = 15;
constexpr std::uint64_t kClockReservedBits = 0x7E00;
constexpr std::uint64_t kClockExtensionMask = 0x1FF;

}  // namespace

bool AdaptationField::getProgramClockReference(std::uint64_t& base,
                                               unsigned short& extension) const {
    // Without the item, the outputs keep what the caller had in them.
    if (!(_flags & PCR)) return false;
    base = _clock.base;
    extension = _clock.extension;
    return true;
}

bool AdaptationField::getOriginalProgramClockReference(std::uint64_t& base,
                                                       unsigned short& extension) const {
    if (!(_flags & ORIGINAL_PCR)) return false;
    base = _originalClock.base;
    extension = _originalClock.extension;
    return true;
}

bool AdaptationField::getSpliceCountdown(unsigned char& countdown) const {
    if (!(_flags & SPLICING_POINT)) return false;
    countdown = _spliceCountdown;
    return true;
}

bool AdaptationField::getTransportPrivateData(Buffer& out) const {
    return (_flags & PRIVATE_DATA) && appendBytes(out, _privateData);
}

bool AdaptationField::getAdaptationFieldExtension(Buffer& out) const {
    return (_flags & EXTENSION) && appendBytes(out, _extension);
}

bool AdaptationField::setProgramClockReference(std::uint64_t base, unsigned short extension) {
    if (!addItem(PCR, kClockLength)) return false;
    _clock = {base, extension};
    return true;
}

bool AdaptationField::setOriginalProgramClockReference(std::uint64_t base,
                                                       unsigned short extension) {
    if (!addItem(ORIGINAL_PCR, kClockLength)) return false;
    _originalClock = {base, extension};
    return true;
}

bool AdaptationField::setSpliceCountdown(unsigned char countdown) {
    if (!addItem(SPLICING_POINT, 1)) return false;
    _spliceCountdown = countdown;
    return true;
}

bool AdaptationField::setTransportPrivateData(Buffer& data, unsigned int count) {
    return setBytes(PRIVATE_DATA, _privateData, data, count);
}

bool AdaptationField::setAdaptationFieldExtension(Buffer& data, unsigned int count) {
    return setBytes(EXTENSION, _extension, data, count);
}

bool AdaptationField::copy(AdaptationField& target) const {
    target = *this;
    return true;
}

bool AdaptationField::grow(std::int64_t count) {
    // Any item needs the flags byte, which a field of length 0 lacks, so a first clock gives
    // max(0, 1) + 6 = 7. A negative count shrinks the field.
    const std::int64_t length = std::max<int>(_length, 1) + count;
    if (length > MAX_LENGTH) return false;
    _length = static_cast<std::uint8_t>(length);
    return true;
}

bool AdaptationField::addItem(Flag flag, unsigned int size) {
    // An item that is present already has its room, so setting it again leaves the length alone.
    if (!(_flags & flag) && !grow(size)) return false;
    _flags |= flag;
    return true;
}

void AdaptationField::setIndicator(Flag flag, bool value) {
    // Makes sure that there is a flags byte. No room is made for an item's bytes, so this suits
    // only flags that bring no data.
    grow(0);
    _flags = value ? _flags | flag : _flags & ~flag;
}

bool AdaptationField::setBytes(Flag flag, Bytes& item, Buffer& data, unsigned int count) {
    // Private data of 4 bytes occupies 5 with its length byte; putting 10 bytes in its place grows
    // the field by 11 - 5 = 6.
    const std::int64_t oldSize = (_flags & flag) ? 1 + std::ssize(item) : 0;
    // `grow` changes the length, so it is called only once the data is known to suffice. The sum
    // is made in 64 bits, as a large count could wrap in 32.
    if (data.getLength() < count || !grow(1 + std::int64_t{count} - oldSize)) return false;
    _flags |= flag;
    item = *takeBytes(data, count);
    return true;
}

ReadStatusEnum AdaptationField::read(ByteSpan input) {
    if (input.empty()) return ReadStatusEnum::NEED_MORE_DATA;
    AdaptationField field;
    field._length = input[0];
    if (field._length > MAX_LENGTH) return ReadStatusEnum::MALFORMED;
    // The length byte does not count itself: a field of length 7 needs 8 bytes.
    if (field._length >= input.size()) return ReadStatusEnum::NEED_MORE_DATA;

    bytes::ByteReader in(input.subspan(1, field._length));
    const auto readClock = [&] {
        const std::uint64_t stored = in.unsignedOf(kClockLength);
        return Clock{stored >> kClockBaseShift,
                     static_cast<unsigned short>(stored & kClockExtensionMask)};
    };
    if (field._length > 0) field._flags = in.u8();
    if (field._flags & PCR) field._clock = readClock();
    if (field._flags & ORIGINAL_PCR) field._originalClock = readClock();
    if (field._flags & SPLICING_POINT) field._spliceCountdown = in.u8();
    if (field._flags & PRIVATE_DATA) field._privateData = toBytes(in.bytes(in.u8()));
    if (field._flags & EXTENSION) field._extension = toBytes(in.bytes(in.u8()));
    // Catches items that run past the field's length. Bytes left over are stuffing, whose values
    // are not kept but which `_length` still counts.
    if (!in.ok()) return ReadStatusEnum::MALFORMED;
    *this = std::move(field);
    return ReadStatusEnum::COMPLETE;
}

void AdaptationField::write(Bytes& out) const {
    // Computed before anything is appended, since `out` may already hold other bytes and grows
    // below.
    const std::size_t end = out.size() + 1 + _length;
    bytes::ByteWriter writer(out);
    const auto writeClock = [&](Clock clock) {
        // Base 1 and extension 2 give 0x8000 | 0x7E00 | 2 = 0xFE02, from which `read` gets 1 and 2
        // again.
        writer.unsignedOf(kClockLength, clock.base << kClockBaseShift | kClockReservedBits |
                                            (clock.extension & kClockExtensionMask));
    };
    writer.u8(_length);
    if (_length > 0) writer.u8(_flags);
    if (_flags & PCR) writeClock(_clock);
    if (_flags & ORIGINAL_PCR) writeClock(_originalClock);
    if (_flags & SPLICING_POINT) writer.u8(_spliceCountdown);
    if (_flags & PRIVATE_DATA) writer.u8(_privateData.size()).bytes(_privateData);
    if (_flags & EXTENSION) writer.u8(_extension.size()).bytes(_extension);
    // With length 10 and only a clock, 8 bytes have been written and `end` is 11, so 3 bytes of
    // stuffing follow.
    out.resize(end, 0xFF);
}

}  // namespace quarnel::codecs::mpeg2
