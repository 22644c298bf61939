/*
 * Parses the header of a JPEG 2000 tile-part and works out where the tile, its components,
 * resolution levels and subbands lie. The reads that take a MainHeader go through readInheriting,
 * which starts from the parameters of a parent header, lets the segments in the buffer change them
 * and then derives the tile's area from its number. That area and the component separations are
 * the state behind the coordinate getters, which compute their corners anew on each call. A header
 * that fails at any stage is cleared as a whole, so no partly read values remain.
 */
#include "quarnel/codecs/jpeg2000/TilePartHeader.h"

#include <bitset>

#include "core/src/codecs/jpeg2000/Geometry.h"
#include "core/src/codecs/jpeg2000/headers/Markers.h"
#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::jpeg2000 {

namespace {

using Corner = Point<unsigned int>;

/// Whether the header goes on behind an SOD, as one does that was joined from several tile-parts.
bool headerContinues(const Buffer& buffer) {
    // The bytes are peeked, so packet data stays in place when the header ends here. SOP is left
    // out of the list because it opens a packet and thus marks the start of the data.
    unsigned char next[2];
    return buffer.peek(next, 2) == 2 && next[0] == kMarkerPrefix &&
           (next[1] == Header::SOD || next[1] == Header::PLT || next[1] == Header::PPT ||
            next[1] == Header::POC || next[1] == Header::COM);
}

// The highest resolution equals the number of levels and is the full component; with 5 levels,
// resolution 3 is reduced twice. The comparison also keeps the unsigned difference from wrapping,
// and a resolution beyond the levels gives an empty area.
Area resolutionArea(const TilePartHeader& tile, unsigned int component, unsigned int resolution) {
    const unsigned int levels = tile.getNumberOfDecompositionLevels(component);
    return resolution <= levels ? areaOf(tile, component).reduced(levels - resolution) : Area();
}

Area subbandArea(const TilePartHeader& tile, unsigned int component, unsigned int resolution,
                 TilePartHeader::SubBandEnum band) {
    // Resolution 0 consists of LL alone and the higher ones of the three other bands, so a pair
    // that does not match gets an empty area.
    if ((resolution == 0) != (band == TilePartHeader::LL)) return {};
    const Area area = resolutionArea(tile, component, resolution);
    return resolution == 0 ? area : area.subband(band);
}

}  // namespace

void TilePartHeader::clear() {
    *this = TilePartHeader();
}

bool TilePartHeader::read(Buffer& buffer, const MainHeader& main) {
    return readInheriting(buffer, main, main);
}

bool TilePartHeader::read(Buffer& buffer, const MainHeader& main, const TilePartHeader& earlier) {
    // The copy is needed because readInheriting clears this object before it takes over the
    // parent's values.
    return readInheriting(buffer, main, TilePartHeader(earlier));  // which may be this very object
}

bool TilePartHeader::readInheriting(Buffer& buffer, const MainHeader& main, const Header& parent) {
    clear();
    const unsigned int components = main.getNumberOfComponents();
    // The order matters: the parent's values must be in place before segments replace them, and
    // the tile number must be known to lie within the grid before setProperties turns it into a
    // position.
    if (!initialize(parent) || !read(buffer, components) || _part.tile >= main.getNumberOfTiles() ||
        !finalize(components, main.getReferenceGridSize(), main.getOriginOffset())) {
        clear();
        return false;
    }
    setProperties(main);
    setValid(true);
    return true;
}

// SOT has to come first because its tile-part index decides which later segments are accepted. The
// loop succeeds only at an SOD with no further header behind it; running out of markers before
// that is a failure.
bool TilePartHeader::read(Buffer& buffer, unsigned int components) {
    unsigned char code = 0;
    if (!getCode(code, buffer) || code != SOT || !readSOT(buffer)) return false;
    // A code is recorded after its segment has been handled, so the test for repetition sees
    // earlier segments and not the current one.
    for (std::bitset<256> seen; getCode(code, buffer); seen[code] = true) {
        if (code == SOD && !headerContinues(buffer)) return true;
        // These three may occur once in the whole joined header. Segments such as COC, PPT or COM
        // may come again.
        const bool repeated = seen[code] && (code == COD || code == QCD || code == POC);
        if (repeated || !readSegment(buffer, code, components)) return false;
    }
    return false;
}

bool TilePartHeader::readSegment(Buffer& buffer, unsigned char code, unsigned int components) {
    // Coding, quantization and region parameters hold for the whole tile, so they are accepted in
    // its first tile-part and make any later one fail.
    const bool first = _part.index == 0;
    switch (code) {
        case COD: return first && readCOD(buffer, components);
        case COC: return first && readCOC(buffer, components);
        case QCD: return first && readQCD(buffer, components);
        case QCC: return first && readQCC(buffer, components);
        case RGN: return first && readRGN(buffer, components);
        case POC: return readPOC(buffer, components);
        case COM: return readCOM(buffer);
        case PPT: return storeSegment(_ppt, buffer, 4);
        case PLT: return storeSegment(_plt, buffer, 4);
        // Known, and out of place.
        case SOC:
        case SIZ:
        case TLM:
        case PLM:
        case PPM:
        case CRG:
        case SOT:
        case SOP:
        case EPH:
        case EOC: return false;
        // An SOD in the middle of a joined header also ends up here.
        default: return skipSegment(buffer, code);
    }
}

bool TilePartHeader::readSOT(Buffer& buffer) {
    // The length field counts itself: 2 bytes, and 2 + 4 + 1 + 1 for the fields, make exactly 10.
    const auto segment = takeSegment(buffer, 10, 10);
    if (!segment) return false;
    bytes::ByteReader reader(*segment);
    // Braces evaluate their elements from left to right, which keeps the reads in the order of the
    // fields. Parentheses would not guarantee that.
    _part = {reader.u16(), reader.u32(), reader.u8(), reader.u8()};
    // A length of 0 means that the tile-part reaches to the end of the codestream. Any other
    // covers at least the 12 bytes of the SOT segment with its marker and the 2 of the SOD.
    return (_part.length == 0 || _part.length >= 14) && _part.index <= 254;
}

void TilePartHeader::setProperties(const MainHeader& main) {
    const Area image = imageArea(main);
    const std::int64_t across = tileCells(main, image).width();
    const std::int64_t width = main.getTileSize().getWidth(),
                       height = main.getTileSize().getHeight();
    // Tiles are numbered row by row: with 4 across, tile 6 is in column 2 of row 1. The 64-bit
    // operands keep the products from overflowing, and the intersection crops tiles that reach
    // over the image's edge.
    const Area tile = image & Area{0, 0, width, height}.moved(
                                  main.getTileOffset().getX() + _part.tile % across * width,
                                  main.getTileOffset().getY() + _part.tile / across * height);
    _upperLeft = tile.upperLeft();
    _lowerRight = tile.lowerRight();
    for (unsigned int component = 0; component < main.getNumberOfComponents(); ++component) {
        // This appends, so it relies on the list having been emptied by clear() at the start of
        // the read.
        _separations.push_back(main.getComponentSeparation(component));
    }
}

bool TilePartHeader::getPPT(Buffer& buffer) const {
    return appendBytes(buffer, _ppt);
}

bool TilePartHeader::getPLT(Buffer& buffer) const {
    return appendBytes(buffer, _plt);
}

Corner TilePartHeader::getUpperLeftCoordinate(unsigned int component) const {
    // The list is empty until a read has succeeded, so an unread header answers with the default
    // point for every component.
    if (component >= _separations.size()) return {};
    return areaOf(*this).subsampled(_separations[component]).upperLeft();
}

Corner TilePartHeader::getLowerRightCoordinate(unsigned int component) const {
    if (component >= _separations.size()) return {};
    return areaOf(*this).subsampled(_separations[component]).lowerRight();
}

Corner TilePartHeader::getUpperLeftCoordinate(unsigned int component,
                                              unsigned int resolution) const {
    return resolutionArea(*this, component, resolution).upperLeft();
}

Corner TilePartHeader::getLowerRightCoordinate(unsigned int component,
                                               unsigned int resolution) const {
    return resolutionArea(*this, component, resolution).lowerRight();
}

Corner TilePartHeader::getUpperLeftCoordinate(unsigned int component, unsigned int resolution,
                                              SubBandEnum band) const {
    return subbandArea(*this, component, resolution, band).upperLeft();
}

Corner TilePartHeader::getLowerRightCoordinate(unsigned int component, unsigned int resolution,
                                               SubBandEnum band) const {
    return subbandArea(*this, component, resolution, band).lowerRight();
}

Size TilePartHeader::getPrecinctsDimensions(unsigned int component, unsigned int resolution) const {
    // Each axis counts by itself, also where the other is empty.
    const Area area = resolutionArea(*this, component, resolution);
    const Corner exponents = getPrecinctExponents(component, resolution);
    return Size(Area{area.x0, 0, area.x1, 1}.cells(exponents).width(),
                Area{0, area.y0, 1, area.y1}.cells(exponents).height());
}

}  // namespace quarnel::codecs::jpeg2000
