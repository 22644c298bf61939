/*
 * Holds a box as its type, header bytes and data bytes, and reads, builds, copies and writes it.
 * Both read from a buffer and set fill these three and end in validate, which has update parse the
 * data and resets the box if that fails. An update calls beginUpdate first, to check the type and
 * clear the fields of an earlier parse.
 */
#include "quarnel/codecs/jpeg2000/Box.h"

#include <algorithm>
#include <climits>

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::codecs::jpeg2000 {

namespace {

constexpr unsigned int kHeaderLength = 8, kExtendedHeaderLength = 16;
/// The values of LBox that are no length.
constexpr unsigned int kToTheEnd = 0, kExtended = 1;

}  // namespace

// Only peeks, so the same box can still be read whole once its type has shown which object should
// take it.
bool Box::getType(unsigned int& type, Buffer& source) {
    unsigned char header[kHeaderLength];
    if (source.peek(header, kHeaderLength) != kHeaderLength) return false;
    type = bytes::ByteReader(header + 4, 4).u32();
    return true;
}

bool Box::readHeader(Buffer& header, unsigned int& type, unsigned long long& dataLength,
                     Buffer& source, unsigned int maximumLength) {
    // The result is dereferenced unchecked, so the window must be known to hold eight more bytes
    // before each call.
    const auto takeEightBytes = [&] {
        const Bytes field = *takeBytes(source, 8);
        appendBytes(header, field);
        return bytes::ByteReader(field).u64();
    };
    const unsigned int window = std::min(maximumLength, source.getLength());
    if (window < kHeaderLength) return false;
    const std::uint64_t lengthAndType = takeEightBytes();
    type = static_cast<unsigned int>(lengthAndType);

    std::uint64_t length = lengthAndType >> 32;
    const unsigned int headerLength = length == kExtended ? kExtendedHeaderLength : kHeaderLength;
    if (window < headerLength) return false;
    if (length == kExtended) {
        length = takeEightBytes();
    } else if (length == kToTheEnd) {
        // The window was measured before the header was taken, so this length includes the header,
        // as the other forms do.
        length = window;
    }
    // Keeps the subtraction from wrapping: a length of 5 cannot even cover its own 8 header bytes.
    if (length < headerLength) return false;
    dataLength = length - headerLength;
    return true;
}

Box::~Box() = default;

Box& Box::operator=(const Box& other) {
    _type = other._type;
    _header = other._header;
    _data = other._data;
    // The parsed fields are not copied but rebuilt from the copied data.
    _valid = other._valid && update();
    return *this;
}

void Box::reset() {
    _valid = false;
    _type = 0;
    _header.clear();
    _data.clear();
}

bool Box::read(Buffer& source, unsigned int maximumLength) {
    const unsigned int window = std::min(maximumLength, source.getLength());
    Buffer header(kExtendedHeaderLength);
    unsigned long long length = 0;
    if (!readHeader(header, _type, length, source, window) ||
        length > window - header.getLength()) {
        reset();
        return false;
    }
    _header = takeUnreadBytes(header);
    _data = *takeBytes(source, length);
    return validate();
}

// Tells whether the validity carried over: copying an invalid box returns true as well, and leaves
// this one reset.
bool Box::read(const Box& other) {
    const bool wasValid = other._valid;
    *this = other;
    if (!_valid) reset();
    return _valid == wasValid;
}

bool Box::set(unsigned int type, Buffer& data) {
    reset();
    _type = type;
    _data = takeUnreadBytes(data);
    bytes::ByteWriter header(_header);
    // The length counts the header too, so the short form ends at UINT_MAX - 8 bytes of data.
    if (_data.size() + kHeaderLength <= UINT_MAX) {
        header.u32(_data.size() + kHeaderLength).u32(type);
    } else {
        header.u32(kExtended).u32(type).u64(_data.size() + kExtendedHeaderLength);
    }
    return validate();
}

bool Box::validate() {
    _valid = update();
    if (!_valid) reset();
    return _valid;
}

bool Box::beginUpdate(const char (&type)[5]) {
    if (_type != makeType(type)) return false;
    clear();
    return true;
}

// The header goes out as it was stored, so a box read with length 0 is written with length 0
// again.
bool Box::write(Buffer& destination) const {
    return _valid && getHeader(destination) && getData(destination);
}

bool Box::getHeader(Buffer& header) const {
    return appendBytes(header, _header);
}

bool Box::getData(Buffer& data) const {
    return appendBytes(data, _data);
}

}  // namespace quarnel::codecs::jpeg2000
