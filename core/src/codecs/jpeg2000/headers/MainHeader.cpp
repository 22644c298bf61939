/*
 * Reads the main header of a JPEG 2000 codestream, from SOC up to the first SOT. read() insists on
 * SOC and SIZ first, because the SIZ supplies the component count that later segment readers are
 * given. It then sends markers through readSegment() and lets finalize() settle the result. The
 * SIZ, CRG, PPM, TLM and PLM data are kept here, while coding parameters go to the Header base.
 */
#include "quarnel/codecs/jpeg2000/MainHeader.h"

#include <bitset>

#include "core/src/codecs/jpeg2000/Geometry.h"
#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

namespace {

constexpr unsigned int kMaximumComponents = 16384;
constexpr unsigned int kMaximumTiles = 65535;  // Isot can name no more.

/// Along one axis: the image is not empty, and starts inside the first tile.
bool isSoundAxis(std::int64_t end, std::int64_t start, std::int64_t tileSize,
                 std::int64_t tileStart) {
    // The 64-bit sum cannot overflow with 32-bit fields. A tile size of 0 fails too, since start
    // would have to be both at and before tileStart. End 100, start 10 and a tile of 64 at 0 pass.
    return start < end && tileStart <= start && start < tileStart + tileSize;
}

}  // namespace

// Assigning a new object also resets the Header part, so no list of members has to be kept up to
// date.
void MainHeader::clear() {
    *this = MainHeader();
}

bool MainHeader::read(Buffer& buffer) {
    clear();
    unsigned char code = 0;
    if (!getCode(code, buffer) || code != SOC || !getCode(code, buffer) || code != SIZ ||
        !readSIZ(buffer)) {
        return false;
    }

    std::bitset<256> seen;
    // Ends as well when no marker can be read; the segments seen by then decide validity.
    while (getCode(code, buffer)) {
        if (code == SOT) {
            // Steps back over the two marker bytes so that the SOT is there for the next reader.
            buffer.seek(2, true);
            break;
        }
        // These four may occur once, while COC, QCC, RGN, COM and others may repeat.
        const bool repeated =
            seen[code] && (code == COD || code == QCD || code == POC || code == CRG);
        if (repeated || !readSegment(buffer, code)) return false;
        seen[code] = true;
    }
    setValid(seen[COD] && seen[QCD] &&
             finalize(getNumberOfComponents(), _image.grid, _image.offset));
    return isValid();
}

bool MainHeader::readSegment(Buffer& buffer, unsigned char code) {
    const unsigned int components = getNumberOfComponents();
    switch (code) {
        case COD: return readCOD(buffer, components);
        case COC: return readCOC(buffer, components);
        case QCD: return readQCD(buffer, components);
        case QCC: return readQCC(buffer, components);
        case RGN: return readRGN(buffer, components);
        case POC: return readPOC(buffer, components);
        case COM: return readCOM(buffer);
        case CRG: return readCRG(buffer);
        case PPM: return storeSegment(_ppm, buffer, 7);
        case TLM: return storeSegment(_tlm, buffer, 6);
        case PLM: return storeSegment(_plm, buffer, 4);
        default: return skipSegment(buffer, code);
    }
}

bool MainHeader::readSIZ(Buffer& buffer) {
    // The length is 38 plus 3 per component, so 41 means one component and a count of 0 cannot
    // match below.
    const auto segment = takeSegment(buffer, 41, 38 + 3 * kMaximumComponents);
    if (!segment) return false;
    bytes::ByteReader reader(*segment);
    ImageAndTiles image{reader.u16(),
                        {reader.u32(), reader.u32()},
                        {reader.u32(), reader.u32()},
                        {reader.u32(), reader.u32()},
                        {reader.u32(), reader.u32()}};
    if (!isSoundAxis(image.grid.getWidth(), image.offset.getX(), image.tileSize.getWidth(),
                     image.tileOffset.getX()) ||
        !isSoundAxis(image.grid.getHeight(), image.offset.getY(), image.tileSize.getHeight(),
                     image.tileOffset.getY())) {
        return false;
    }

    const unsigned int components = reader.u16();
    if (reader.remaining() != 3 * components) return false;
    while (!reader.atEnd()) {
        const Component component{reader.u8(), reader.u8(), reader.u8()};
        if (component.separationX == 0 || component.separationY == 0) return false;
        image.components.push_back(component);
    }

    // tileCells() and imageArea() take *this, so the image must be in place before the tiles are
    // counted. With too many tiles, such as 256 by 256, it is emptied again.
    _image = std::move(image);
    const std::uint64_t tiles = tileCells(*this, imageArea(*this)).count();
    if (tiles > kMaximumTiles) {
        _image = {};
        return false;
    }
    _image.tiles = tiles;
    return true;
}

bool MainHeader::readCRG(Buffer& buffer) {
    const auto segment = takeSegment(buffer, 6, 65534);
    // Four bytes per component are needed; longer segments are accepted.
    if (!segment || segment->size() < 4 * getNumberOfComponents()) return false;
    bytes::ByteReader reader(*segment);
    _componentOffsets.resize(getNumberOfComponents());
    for (auto& offset : _componentOffsets) offset = {reader.u16(), reader.u16()};
    return true;
}

unsigned char MainHeader::getComponentPrecision(unsigned int component) const {
    return component < getNumberOfComponents() ? _image.components[component].precision : 0;
}

Point<unsigned int> MainHeader::getComponentSeparation(unsigned int component) const {
    if (component >= getNumberOfComponents()) return {};
    return {_image.components[component].separationX, _image.components[component].separationY};
}

// Without a CRG the list is empty and the default point comes back.
Point<unsigned int> MainHeader::getComponentOffset(unsigned int component) const {
    return component < _componentOffsets.size() ? _componentOffsets[component]
                                                : Point<unsigned int>();
}

bool MainHeader::getPPM(Buffer& buffer) const {
    return appendBytes(buffer, _ppm);
}

bool MainHeader::getTLM(Buffer& buffer) const {
    return appendBytes(buffer, _tlm);
}

bool MainHeader::getPLM(Buffer& buffer) const {
    return appendBytes(buffer, _plm);
}

}  // namespace quarnel::codecs::jpeg2000
