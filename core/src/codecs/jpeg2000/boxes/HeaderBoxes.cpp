/*
 * Parses the JPEG 2000 jp2h superbox and the boxes inside it. JP2HeaderBox::update hands its
 * contents to readMembers, which asks memberFor where a box type belongs and lets that member read
 * itself from a shared buffer. The update methods check the type through beginUpdate, then take
 * fields from contents() in stream order; where data may run short, reader.ok() tells at the end.
 * ResolutionBox is a second superbox and nests the same way.
 */
#include "quarnel/codecs/jpeg2000/JP2HeaderBox.h"

#include <cmath>

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

namespace {

using bytes::ByteReader;

constexpr unsigned int kMaximumComponents = 16384;

/// Reads each box of a superbox into the member that `memberFor(type)` names, which must be one.
template <class MemberFor>
bool readMembers(ByteSpan contents, MemberFor memberFor) {
    // Box::read works on a Buffer, so the span is copied and the members take their boxes from the
    // copy in turn.
    Buffer boxes;
    if (!appendBytes(boxes, contents)) return false;
    for (unsigned int type = 0; Box::getType(type, boxes);) {
        Box* member = memberFor(type);
        // One unknown or unreadable box fails the whole superbox.
        if (!member || !member->read(boxes, boxes.getLength())) return false;
    }
    return true;
}

}  // namespace

bool ImageHeaderBox::update() {
    if (!beginUpdate("ihdr") || contents().size() != 14) return false;
    ByteReader reader(contents());
    _fields = {reader.u32(), reader.u32(), reader.u16(), reader.u8(),
               reader.u8(),  reader.u8(),  reader.u8()};
    return _fields.height > 0 && _fields.width > 0 && _fields.components > 0 &&
           _fields.components <= kMaximumComponents;
}

bool BitsPerComponentBox::update() {
    // One byte stands for one component, so the component limit is also the size limit.
    if (!beginUpdate("bpcc") || contents().empty() || contents().size() > kMaximumComponents)
        return false;
    _fields.bits = toBytes(contents());
    return true;
}

bool ColorSpecificationBox::update() {
    if (!beginUpdate("colr")) return false;
    ByteReader reader(contents());
    _fields = {reader.u8(), reader.u8(), reader.u8(), toBytes(reader.rest())};
    return reader.ok();
}

bool ColorSpecificationBox::getMethodData(Buffer& data) const {
    return appendBytes(data, _fields.methodData);
}

bool PaletteBox::update() {
    if (!beginUpdate("pclr")) return false;
    ByteReader reader(contents());
    _fields = {reader.u16(), toBytes(reader.bytes(reader.u8()))};
    std::size_t entryLength = 0;
    // The low seven bits hold the depth minus one: 7 gives 1 byte and 8 gives 2. Three columns of
    // 7 make an entry 3 bytes, so 256 entries take 768.
    for (const unsigned char bits : _fields.bits) entryLength += (bits & 0x7F) / 8 + 1;
    _fields.palette = toBytes(reader.bytes(_fields.entries * entryLength));
    return reader.ok();
}

bool PaletteBox::getPalette(Buffer& palette) const {
    return appendBytes(palette, _fields.palette);
}

bool ComponentMappingBox::update() {
    if (!beginUpdate("cmap")) return false;
    // No count is stored: four-byte entries run to the end, so 12 bytes give three channels.
    ByteReader reader(contents());
    while (!reader.atEnd()) _fields.channels.push_back({reader.u16(), reader.u8(), reader.u8()});
    return reader.ok();
}

bool ChannelDefinitionBox::update() {
    if (!beginUpdate("cdef")) return false;
    ByteReader reader(contents());
    // The ok() test ends the loop early when a large count meets a short body.
    for (int left = reader.u16(); left > 0 && reader.ok(); --left) {
        _fields.channels.push_back({reader.u16(), reader.u16(), reader.u16()});
    }
    return reader.ok();
}

bool GridResolutionBox::readResolutions() {
    if (contents().size() != 10) return false;
    ByteReader reader(contents());
    auto& [vertical, horizontal] = _fields;
    vertical = {reader.u16(), reader.u16()};
    horizontal = {reader.u16(), reader.u16()};
    vertical.exponent = reader.i8();
    horizontal.exponent = reader.i8();
    return vertical.value() > 0 && horizontal.value() > 0;
}

double GridResolutionBox::Axis::value() const {
    // A zero denominator counts as 0, which readResolutions then refuses.
    return denominator == 0
               ? 0
               : static_cast<double>(numerator) / denominator * std::pow(10.0, exponent);
}

bool ResolutionBox::update() {
    return beginUpdate("res ") && readMembers(contents(), [this](unsigned int type) -> Box* {
               if (type == makeType("resc")) return &_fields.capture;
               return type == makeType("resd") ? &_fields.display : nullptr;
           });
}

// A header without a valid ihdr or without a colr is refused, which can be judged once the members
// are read.
bool JP2HeaderBox::update() {
    return beginUpdate("jp2h") &&
           readMembers(contents(), [this](unsigned int type) { return memberFor(type); }) &&
           _fields.image.isValid() && !_fields.colors.empty();
}

Box* JP2HeaderBox::memberFor(unsigned int type) {
    switch (type) {
        case makeType("ihdr"): return &_fields.image;
        case makeType("bpcc"): return &_fields.bits;
        case makeType("pclr"): return &_fields.palette;
        case makeType("cmap"): return &_fields.mapping;
        case makeType("cdef"): return &_fields.channels;
        case makeType("res "): return &_fields.resolution;
        // Several colr boxes may occur, so each gets a new element; readMembers is done with the
        // pointer before another is added.
        case makeType("colr"): return &_fields.colors.emplace_back();
        default: return nullptr;
    }
}

}  // namespace quarnel::codecs::jpeg2000
