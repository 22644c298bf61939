/*
 * Parses the file type, reader requirements, region, URL, UUID and placeholder boxes into their
 * _fields. An update first has beginUpdate check the type and clear old fields, then takes the
 * values in file order from a ByteReader, whose ok is mostly asked once at the end. Loops over a
 * stored count ask it in each round too, so that a large count over short data stops early. Reads
 * inside braces run from left to right, so the order of the fields matters.
 */
#include <algorithm>
#include <bit>

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"
#include "quarnel/codecs/jpeg2000/FileTypeBox.h"
#include "quarnel/codecs/jpeg2000/PlaceholderBox.h"
#include "quarnel/codecs/jpeg2000/ROIDescriptionBox.h"
#include "quarnel/codecs/jpeg2000/ReaderRequirementsBox.h"
#include "quarnel/codecs/jpeg2000/UUIDBox.h"
#include "quarnel/codecs/jpeg2000/UUIDInfoBox.h"

namespace quarnel::codecs::jpeg2000 {

namespace {

using bytes::ByteReader;

std::array<unsigned char, 16> readUUID(ByteReader& reader) {
    std::array<unsigned char, 16> uuid{};
    std::ranges::copy(reader.bytes(uuid.size()), uuid.begin());
    return uuid;
}

// A length field of 1 announces a 64-bit length after the type, which makes the header 16 bytes
// instead of 8. The peek leaves that field to be copied with the rest.
Bytes readBoxHeader(ByteReader& reader) {
    const bool extended = reader.peek<std::uint32_t>() == 1;
    return toBytes(reader.bytes(extended ? 16 : 8));
}

}  // namespace

bool FileTypeBox::update() {
    if (!beginUpdate("ftyp")) return false;
    ByteReader reader(contents());
    _fields = {reader.u32(), reader.u32()};
    while (reader.remaining() >= 4) _fields.compatible.push_back(reader.u32());
    // Short contents need no check of their own, as they yield no entry to match. One to three
    // bytes left over at the end are ignored.
    return std::ranges::count(_fields.compatible, makeType("jp2 ")) > 0;
}

bool ReaderRequirementsBox::update() {
    if (!beginUpdate("rreq")) return false;
    ByteReader reader(contents());
    const unsigned char width = reader.u8();
    // Leaves 1, 2, 4 and 8: zero has no single bit, and 16 has one but is too wide. This width
    // then sizes the masks below.
    if (!std::has_single_bit(width) || width > 8) return false;
    _fields = {width, reader.unsignedOf(width), reader.unsignedOf(width)};
    for (int left = reader.u16(); left > 0 && reader.ok(); --left)
        _fields.standard.push_back({reader.u16(), reader.unsignedOf(width)});
    for (int left = reader.u16(); left > 0 && reader.ok(); --left)
        _fields.vendor.push_back({readUUID(reader), reader.unsignedOf(width)});
    return reader.ok();
}

// Writes 16 bytes to uuid, or leaves it untouched when the index is past the end.
bool ReaderRequirementsBox::getVendorFeature(unsigned char uuid[16], unsigned short index) const {
    if (index >= _fields.vendor.size()) return false;
    std::ranges::copy(_fields.vendor[index].name, uuid);
    return true;
}

bool ROIDescriptionBox::update() {
    if (!beginUpdate("roid")) return false;
    ByteReader reader(contents());
    // Each region takes 3 + 4 * 4 = 19 bytes.
    for (int left = reader.u8(); left > 0 && reader.ok(); --left) {
        _fields.regions.push_back({reader.u8(),
                                   reader.u8(),
                                   reader.u8(),
                                   {reader.u32(), reader.u32()},
                                   {reader.u32(), reader.u32()}});
    }
    return reader.ok();
}

bool URLBox::update() {
    if (!beginUpdate("url ")) return false;
    ByteReader reader(contents());
    _fields = {reader.u8(), reader.u24(), std::string(reader.text(reader.remaining()))};
    return reader.ok();
}

bool UUIDBox::update() {
    if (!beginUpdate("uuid")) return false;
    ByteReader reader(contents());
    _fields = {readUUID(reader), toBytes(reader.rest())};
    return reader.ok();
}

void UUIDBox::getUUID(unsigned char uuid[16]) const {
    std::ranges::copy(_fields.uuid, uuid);
}

bool UUIDBox::getUUIDData(Buffer& data) const {
    return appendBytes(data, _fields.data);
}

bool UUIDListBox::update() {
    if (!beginUpdate("ulst")) return false;
    ByteReader reader(contents());
    const std::size_t count = reader.u16();
    // Demands the exact size, such as 32 bytes for a count of 2, so the loop below reads whole
    // UUIDs and ends with the contents.
    if (!reader.ok() || reader.remaining() != 16 * count) return false;
    while (!reader.atEnd()) _fields.uuids.push_back(readUUID(reader));
    return true;
}

bool UUIDListBox::getUUID(unsigned char uuid[16], unsigned int index) const {
    if (!isValid() || index >= _fields.uuids.size()) return false;
    std::ranges::copy(_fields.uuids[index], uuid);
    return true;
}

// The two reads share one buffer, each taking its box off the front, so the list must come before
// the URL.
bool UUIDInfoBox::update() {
    Buffer boxes;
    return beginUpdate("uinf") && appendBytes(boxes, contents()) &&
           _fields.list.read(boxes, boxes.getLength()) &&
           _fields.url.read(boxes, boxes.getLength());
}

bool PlaceholderBox::update() {
    constexpr unsigned int kAnyButOriginal = 0x0E, kSeveralCodeStreams = 0x08;
    if (!beginUpdate("phld")) return false;
    ByteReader reader(contents());
    _fields.flags = reader.u32();
    _fields.originalID = reader.u64();
    _fields.originalHeader = readBoxHeader(reader);
    // The second ID and header are present only if one of the bits 1 to 3 is set: flags of 0x01
    // skip them, 0x04 reads them.
    if (_fields.flags & kAnyButOriginal) {
        _fields.equivalentID = reader.u64();
        _fields.equivalentHeader = readBoxHeader(reader);
    }
    if (hasCodeStream()) {
        _fields.codeStreamID = reader.u64();
        // The number is stored only under its flag; otherwise no bytes are read and it counts as
        // one.
        _fields.codeStreams = _fields.flags & kSeveralCodeStreams ? reader.u32() : 1;
    }
    return reader.ok();
}

bool PlaceholderBox::getOriginalBoxHeader(Buffer& header) const {
    return appendBytes(header, _fields.originalHeader);
}

bool PlaceholderBox::getEquivilantBoxHeader(Buffer& header) const {
    return appendBytes(header, _fields.equivalentHeader);
}

}  // namespace quarnel::codecs::jpeg2000
