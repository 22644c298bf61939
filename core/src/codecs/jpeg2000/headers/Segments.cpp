/*
 * Decodes the marker segments that JPEG 2000 headers share and stores them in _coding, _changes
 * and the comment. A reader takes its segment whole through takeSegment(), then parses that copy
 * with a ByteReader. COD and QCD fill the entries of all components and COC and QCC overwrite one,
 * so the latter depend on the former having been read or copied in. Results are built in locals,
 * so a refused COD, COC, QCD or QCC leaves the stored parameters alone.
 */
#include "quarnel/codecs/jpeg2000/Header.h"

#include <algorithm>

#include "core/src/codecs/jpeg2000/headers/Markers.h"
#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"
#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"

namespace quarnel::codecs::jpeg2000 {

namespace {

using bytes::ByteReader;

constexpr unsigned int kMaximumLevels = 32;
constexpr unsigned int kMaximumEndComponent = 16384;

std::size_t componentFieldWidth(unsigned int components) {
    // Indices start at 0, so 256 components still fit one byte and 257 need two.
    return components > 256 ? 2 : 1;
}

/// Fails the reader for a component that does not exist.
unsigned int readComponent(ByteReader& reader, unsigned int components) {
    const unsigned int component = reader.unsignedOf(componentFieldWidth(components));
    if (component >= components) reader.fail();
    return component;
}

}  // namespace

bool Header::getCode(unsigned char& code, Buffer& buffer) {
    unsigned char marker[2];
    if (buffer.read(marker, 2) != 2 || marker[0] != kMarkerPrefix) return false;
    code = marker[1];
    return true;
}

bool Header::getUInt16(unsigned short& value, Buffer& buffer) {
    return buffer.getLength() >= sizeof value && BufferDeserializer(&buffer).deserialize(value);
}

bool Header::getUInt32(unsigned int& value, Buffer& buffer) {
    return buffer.getLength() >= sizeof value && BufferDeserializer(&buffer).deserialize(value);
}

bool Header::setUInt16(Buffer& buffer, unsigned short value) {
    return BufferSerializer(&buffer).serialize(value);
}

bool Header::getLength(unsigned short& length, Buffer& buffer, unsigned short minimum,
                       unsigned short maximum) {
    unsigned short field = 0;
    // The field counts its own two bytes, so 12 means a body of 10. Below 2 the subtraction would
    // wrap to a huge length.
    if (!getUInt16(field, buffer) || field < 2 || field < minimum || field > maximum) return false;
    length = field - 2;
    return buffer.getLength() >= length;
}

std::optional<Header::Segment> Header::takeSegment(Buffer& buffer, unsigned short minimum,
                                                   unsigned short maximum) {
    unsigned short length = 0;
    return getLength(length, buffer, minimum, maximum) ? takeBytes(buffer, length) : std::nullopt;
}

bool Header::storeSegment(Segment& stored, Buffer& buffer, unsigned short minimum) {
    const auto segment = takeSegment(buffer, minimum);
    // The length goes back in front of the body as it stood in the stream, its own two bytes
    // included.
    if (segment) bytes::ByteWriter(stored).u16(segment->size() + 2).bytes(*segment);
    return segment.has_value();
}

bool Header::skipSegment(Buffer& buffer, unsigned char code) {
    // A marker that stands alone has no length, and reading one would swallow the next marker.
    return !hasSegment(code) || takeSegment(buffer, 2);
}

bool Header::read(CodingStyleStruct& coding, ByteSpan fields, unsigned char style) {
    ByteReader reader(fields);
    const unsigned int levels = reader.u8(), width = reader.u8(), height = reader.u8();
    const unsigned char blockStyle = reader.u8(), transform = reader.u8();
    // Sizes are stored less 2: 4 and 4 mean exponents 6 and 6, a 64 by 64 block. The sum limit of
    // 8 thus keeps a block to 4096 samples.
    if (levels > kMaximumLevels || width + height > 8 || transform > REVERSIBLE_5_3) return false;
    coding = {
        style, levels, {width + 2, height + 2}, blockStyle, static_cast<TransformEnum>(transform)};
    for (unsigned int resolution = 0; resolution <= levels; ++resolution) {
        // Without the flag no bytes are stored, and 0xFF gives exponents of 15 both ways.
        const unsigned char exponents = style & STYLE_PRECINCTS ? reader.u8() : 0xFF;
        // Above resolution 0 a precinct is split over subbands of half its size, so an exponent of
        // 0 would leave nothing to halve.
        if (resolution > 0 && !(exponents & 0x0F && exponents & 0xF0)) return false;
        coding.precinctExponents.push_back(exponents);
    }
    return reader.ok();
}

bool Header::readCOD(Buffer& buffer, unsigned int components) {
    // The bounds are 12 bytes without precincts and 12 + 33 with them, one for each resolution of
    // 32 levels.
    const auto segment = components > 0 ? takeSegment(buffer, 12, 45) : std::nullopt;
    if (!segment) return false;
    ByteReader reader(*segment);
    const unsigned int style = reader.u8(), order = reader.u8(), layers = reader.u16();
    const unsigned char componentTransform = reader.u8();
    CodingStyleStruct coding;
    if (order > CPRL || layers == 0 || componentTransform > 1 ||
        !read(coding, reader.rest(), style)) {
        return false;
    }
    _coding.order = static_cast<ProgressionOrderEnum>(order);
    _coding.layers = layers;
    _coding.componentTransform = componentTransform;
    // Replaces the styles of every component, including those that initialize() copied from
    // another header.
    _coding.styles.assign(components, coding);
    return true;
}

bool Header::readCOC(Buffer& buffer, unsigned int components) {
    const auto segment = takeSegment(buffer, 9, 43);
    // Unless a COD or initialize() has supplied the styles, the sizes differ and the COC is
    // refused.
    if (!segment || components != _coding.styles.size()) return false;
    ByteReader reader(*segment);
    const unsigned int component = readComponent(reader, components), style = reader.u8();
    CodingStyleStruct coding;
    if (style > STYLE_PRECINCTS || !read(coding, reader.rest(), style)) return false;
    // A COC carries the precinct flag alone; the other style bits stay as the COD set them.
    coding.style |= _coding.styles[component].style & ~STYLE_PRECINCTS;
    _coding.styles[component] = coding;
    return true;
}

bool Header::read(QuantizationStruct& quantization, ByteSpan fields) {
    ByteReader reader(fields);
    const unsigned char first = reader.u8();
    quantization.style = first & 0x1F;
    quantization.guardBits = first >> 5;
    // Runs at least once, so finalize() can rely on a first step.
    do {
        const unsigned int step =
            quantization.style == 0 ? (reader.u8() & 0xF8) << 8 : reader.u16();
        quantization.exponents.push_back(step >> 11);
        quantization.mantissas.push_back(step & 0x7FF);
    } while (!reader.atEnd());
    return reader.ok() && quantization.style <= 2;
}

bool Header::readQCD(Buffer& buffer, unsigned int components) {
    // It may come before the COD, since only the SIZ has a fixed place (ISO/IEC 15444-1 A.3).
    const auto segment = components > 0 ? takeSegment(buffer, 4, 197) : std::nullopt;
    QuantizationStruct quantization;
    if (!segment || !read(quantization, *segment)) return false;
    _coding.quantizations.assign(components, quantization);
    return true;
}

bool Header::readQCC(Buffer& buffer, unsigned int components) {
    const auto segment = takeSegment(buffer, 5, 199);
    if (!segment || components != _coding.quantizations.size()) return false;
    ByteReader reader(*segment);
    const unsigned int component = readComponent(reader, components);
    QuantizationStruct quantization;
    if (!read(quantization, reader.rest())) return false;
    _coding.quantizations[component] = quantization;
    return true;
}

bool Header::readRGN(Buffer& buffer, unsigned int components) {
    const auto segment = takeSegment(buffer, 5, 6);
    if (!segment) return false;
    ByteReader reader(*segment);
    const unsigned int component = readComponent(reader, components);
    const unsigned char style = reader.u8(), shift = reader.u8();
    // Tested first, as a component out of range would otherwise add an entry.
    if (reader.ok()) _coding.regions[component] = {style, shift};
    return reader.ok();
}

bool Header::readPOC(Buffer& buffer, unsigned int components) {
    // Cleared first, so a refused POC leaves no changes behind.
    _changes.clear();
    const auto segment = takeSegment(buffer, 9);
    if (!segment) return false;
    const std::size_t width = componentFieldWidth(components);
    // A change is 7 bytes, or 9 with two-byte component fields.
    std::vector<Change> changes(segment->size() / (5 + 2 * width));
    ByteReader reader(*segment);
    for (Change& change : changes) {
        change = {reader.u8(),
                  readComponent(reader, components),
                  reader.u16(),
                  reader.u8(),
                  static_cast<unsigned int>(reader.unsignedOf(width)),
                  reader.u8()};
        // One byte cannot hold 256, so 0 stands for it; with 3 components the clamp below makes it
        // 3.
        if (change.endComponent == 0) change.endComponent = 256;
        // Decided before the clamp, which would turn 20000 into a valid end.
        const bool isReserved = change.endComponent > kMaximumEndComponent;
        // Encoders write the largest value for "all".
        change.endComponent = std::min(change.endComponent, components);
        // The end is exclusive, and 32 levels have 33 resolutions.
        const bool resolutions = change.firstResolution < change.endResolution &&
                                 change.endResolution <= kMaximumLevels + 1;
        if (!reader.ok() || !resolutions || isReserved ||
            change.firstComponent >= change.endComponent || change.order > CPRL) {
            return false;
        }
    }
    _changes = std::move(changes);
    return true;
}

bool Header::readCOM(Buffer& buffer) {
    // A later comment replaces an earlier one, and a refused segment leaves it empty.
    _comment.clear();
    const auto segment = takeSegment(buffer, 5);
    if (!segment) return false;
    ByteReader reader(*segment);
    _commentRegistration = reader.u16();
    _comment = toBytes(reader.rest());
    return true;
}

}  // namespace quarnel::codecs::jpeg2000
