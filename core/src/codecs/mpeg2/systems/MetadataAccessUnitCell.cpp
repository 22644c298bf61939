/*
 * Reads and writes a metadata cell: service ID, sequence number, flags and a 16-bit data length,
 * then the data itself. Reading from a buffer first gathers the whole cell and then parses it
 * through the overload for plain memory.
 */
#include "quarnel/codecs/mpeg2/systems/MetadataAccessUnitCell.h"

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::codecs::mpeg2 {

bool MetadataAccessUnitCell::read(Buffer& source) {
    reset();
    auto cell = takeBytes(source, HEADER_LENGTH);
    if (!cell) return false;
    // The header's last two bytes are the data length, which has to be known before the rest can
    // be taken.
    const auto data = takeBytes(source, bytes::ByteReader(ByteSpan(*cell).last(2)).u16());
    if (!data) return false;
    bytes::ByteWriter(*cell).bytes(*data);
    return read(cell->data(), static_cast<unsigned int>(cell->size()));
}

bool MetadataAccessUnitCell::read(const unsigned char* data, unsigned int length) {
    // A null pointer counts as no bytes, so the read fails instead of touching memory.
    bytes::ByteReader in(data, data ? length : 0);
    _serviceID = in.u8();
    _sequenceNumber = in.u8();
    _flags = in.u8();
    _data = toBytes(in.bytes(in.u16()));
    // The fields are filled before the check, so a truncated cell must be emptied again.
    if (!in.ok()) reset();
    return in.ok();
}

bool MetadataAccessUnitCell::write(Buffer& destination) const {
    Bytes header;
    bytes::ByteWriter(header).u8(_serviceID).u8(_sequenceNumber).u8(_flags).u16(getDataLength());
    return appendBytes(destination, header) && getData(destination);
}

bool MetadataAccessUnitCell::copy(MetadataAccessUnitCell& destination) const {
    destination = *this;
    return true;
}

bool MetadataAccessUnitCell::getData(Buffer& destination) const {
    return appendBytes(destination, _data);
}

bool MetadataAccessUnitCell::setData(Buffer& source, std::uint16_t length) {
    auto data = takeBytes(source, length);
    // When the source cannot supply the length, the old data stays.
    if (data) _data = std::move(*data);
    return data.has_value();
}

bool MetadataAccessUnitCell::setData(const unsigned char* data, std::uint16_t length) {
    if (!data && length > 0) return false;
    _data.assign(data, data + length);
    return true;
}

}  // namespace quarnel::codecs::mpeg2
