/*
 * Parses the phld box, whose later fields are present or absent according to its flags, so these
 * are read first and the rest is taken in stream order.
 */
#include "quarnel/codecs/jpeg2000/PlaceholderBox.h"

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {
namespace {

using bytes::ByteReader;

Bytes readBoxHeader(ByteReader& reader) {
    // A length field of 1 means that a 64-bit length follows the type, so the header is 4 + 4 + 8
    // = 16 bytes. The peek leaves the field to be copied with the rest.
    const bool extended = reader.peek<std::uint32_t>() == 1;
    return toBytes(reader.bytes(extended ? 16 : 8));
}

}  // namespace

bool PlaceholderBox::update() {
    constexpr unsigned int kAnyButOriginal = 0x0E, kSeveralCodeStreams = 0x08;
    if (!beginUpdate("phld")) return false;
    ByteReader reader(contents());
    _fields.flags = reader.u32();
    _fields.originalID = reader.u64();
    _fields.originalHeader = readBoxHeader(reader);
    // Flags of 0x01 skip this pair; 0x02, 0x04 or 0x08 bring it in.
    if (_fields.flags & kAnyButOriginal) {
        _fields.equivalentID = reader.u64();
        _fields.equivalentHeader = readBoxHeader(reader);
    }
    if (hasCodeStream()) {
        _fields.codeStreamID = reader.u64();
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
