/*
 * Builds a file from what a cache holds: the metadata boxes, then the header of a codestream box,
 * then the codestream itself. Precinct bins keep the packets of all layers together, so
 * `modifyHeader` makes the headers declare an order in which the layer runs innermost. For each
 * tile, `CodeStreamBuilder` lists the precincts, sorts them into that order, collects their
 * packets in `_packets` and writes the tile as a single part. What the cache lacks is filled with
 * empty packets, so an incomplete cache still gives a complete sequence of packets.
 */
#include "core/src/protocols/jpip/imagery/FileBuilder.h"

#include <array>
#include <climits>
#include <new>
#include <optional>

#include "core/src/codecs/jpeg2000/headers/Markers.h"
#include "core/src/protocols/jpip/imagery/CachedCodeStream.h"
#include "core/src/protocols/jpip/imagery/Metadata.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"
#include "libs/checks/Guarded.h"
#include "quarnel/codecs/jpeg2000/Box.h"
#include "quarnel/codecs/jpeg2000/Precinct.h"

namespace quarnel::protocols::jpip {

namespace {

using namespace codecs::jpeg2000;
using bytes::ByteWriter;

/// A header of a few bytes can call for any number of empty packets.
constexpr std::uint64_t kMaximumPackets = 1 << 26, kMaximumPrecinctsInTile = 1 << 22;

/// Copies marker segments, declaring an order whose innermost loop is the layer, and leaving out
/// those that describe the old order.
std::optional<Bytes> modifyHeader(const Bytes& segments) {
    // Counted from after the length: the coding style is byte 0, and the progression order byte 1.
    constexpr std::size_t kOrderInCOD = 1;
    Bytes modified;
    bytes::ByteReader reader(segments);
    while (reader.remaining() >= 2) {
        if (reader.u8() != kMarkerPrefix) return std::nullopt;
        const unsigned char code = reader.u8();
        if (code == Header::SOT) {
            if (modified.empty()) return std::nullopt;  // It ends a header, and must not hide one.
            break;
        }
        if (!hasSegment(code)) {
            // Of the markers without a segment only SOC is kept. SOD is put back by
            // `frameTileHeader`.
            if (code == Header::SOC) ByteWriter(modified).u8(kMarkerPrefix).u8(code);
            continue;
        }
        const std::size_t length = reader.u16();
        Bytes fields = codecs::toBytes(reader.bytes(length - 2));
        // A COD segment has a length of 12 without precinct sizes, and of 45 with those of 33
        // resolutions. The check also ensures that the order byte exists before it is changed.
        if (!reader.ok() || (code == Header::COD && (length < 12 || length > 45))) {
            return std::nullopt;
        }
        // TLM, PLM and PLT list lengths of tile-parts or packets as they stood before, and POC
        // would override the order declared in COD.
        if (code == Header::TLM || code == Header::PLM || code == Header::PLT ||
            code == Header::POC) {
            continue;
        }
        // This changes LRCP and RLCP. The orders from RPCL on already have the layer innermost,
        // and stay.
        if (code == Header::COD && fields[kOrderInCOD] < Header::RPCL) {
            fields[kOrderInCOD] = Header::RPCL;
        }
        ByteWriter(modified).u8(kMarkerPrefix).u8(code).u16(length).bytes(fields);
    }
    return modified;
}

struct PrecinctPlace {
    std::uint32_t component, resolution, number;
    std::uint32_t x, y;  ///< Where the progression meets it on the reference grid.
    std::uint64_t id;

    /// ISO/IEC 15444-1 B.12.1.3 to B.12.1.5.
    std::array<std::uint32_t, 4> rank(Header::ProgressionOrderEnum order) const {
        if (order == Header::RPCL) return {resolution, y, x, component};
        if (order == Header::PCRL) return {y, x, component, resolution};
        return {component, y, x, resolution};
    }
};

class CodeStreamBuilder {
public:
    CodeStreamBuilder(Buffer& out, const CachedCodeStream& source) : _out(out), _source(source) {}

    bool write() {
        const auto header = modifyHeader(_source.mainHeader());
        // The modified header is the one that is parsed, so the order that `_main` and `_tile`
        // report is the one that gets written. From here on a failure can leave part of a
        // codestream in `_out`.
        if (!header || !readMainHeader(_main, *header) || _main.hasPPM() ||
            !codecs::appendBytes(_out, *header)) {
            return false;
        }
        for (unsigned int tile = 0; tile < _main.getNumberOfTiles(); ++tile) {
            if (!writeTile(tile)) return false;
        }
        return codecs::appendBytes(_out, Bytes{kMarkerPrefix, Header::EOC});
    }

private:
    bool writeTile(unsigned int index) {
        // A tile whose header is not in the cache gives empty segments, not a failure. It is then
        // read with the main header's settings.
        const auto segments = modifyHeader(_source.tileHeader(index));
        if (!segments || !readTileHeader(_tile, *segments, _main, index) || _tile.hasPPT() ||
            !writePrecinctBins()) {
            return false;
        }
        // The part length runs from the SOT marker to the last packet: 20 bytes of segments and
        // 300 of packets give 14 + 20 + 300 = 334. The frame's size does not depend on the length
        // in it, so a first frame can be measured. The last tile declares 0 instead, and runs up
        // to EOC.
        const std::size_t length = frameTileHeader(*segments, index).size() + _packets.size();
        const bool last = index + 1 == _main.getNumberOfTiles();
        return length <= INT_MAX &&
               codecs::appendBytes(_out, frameTileHeader(*segments, index, last ? 0 : length)) &&
               codecs::appendBytes(_out, _packets);
    }

    bool writePrecinctBins() {
        std::vector<PrecinctPlace> places;
        for (unsigned int component = 0; component < _main.getNumberOfComponents(); ++component) {
            for (unsigned int resolution = 0; resolution < _tile.getNumberOfResolutions(component);
                 ++resolution) {
                if (!listPrecincts(places, component, resolution)) return false;
            }
        }
        // The packets have to follow the order that the header declares, since a decoder tells
        // from their position alone which precinct they belong to.
        std::ranges::sort(places, {}, [order = _tile.getProgressionOrder()](const auto& place) {
            return place.rank(order);
        });
        _packets.clear();
        // SOP numbers restart with each tile, whereas `_packetCount` runs on over the whole
        // codestream.
        _packetNumber = 0;
        return std::ranges::all_of(places,
                                   [this](const auto& place) { return writePrecinct(place); });
    }

    bool listPrecincts(std::vector<PrecinctPlace>& places, unsigned int component,
                       unsigned int resolution) {
        const Area cells = precinctCells(_tile, component, resolution);
        // `places` never grows past the limit, so the subtraction cannot wrap. The check comes
        // before anything is allocated for these precincts.
        if (cells.count() > kMaximumPrecinctsInTile - places.size()) return false;
        _packetCount += cells.count() * _tile.getNumberOfLayers();
        if (_packetCount > kMaximumPackets) return false;

        const Area tile = areaOf(_tile);
        const PrecinctIDs ids(_main, _tile, component, resolution);
        const auto exponents = _tile.getPrecinctExponents(component, resolution);
        const auto separation = _main.getComponentSeparation(component);
        const unsigned int reduction = _tile.getNumberOfDecompositionLevels(component) - resolution;
        // Precincts are numbered row by row: in a grid 3 wide, number 5 is column 2 of row 1.
        for (std::uint32_t number = 0; number < cells.count(); ++number) {
            const Area cell = Area::cell(cells.x0 + number % cells.width(),
                                         cells.y0 + number / cells.width(), exponents);
            // Scales the corner up to the reference grid: 128 at a separation of 2 and a reduction
            // of 3 becomes 256 << 3 = 2048. The first precinct may begin before the tile, and then
            // counts from the tile's edge.
            const std::uint32_t x = std::max(tile.x0, cell.x0 * separation.getX() << reduction);
            const std::uint32_t y = std::max(tile.y0, cell.y0 * separation.getY() << reduction);
            places.push_back({component, resolution, number, x, y, ids[number]});
        }
        return true;
    }

    /// The bin's whole packets, and empty ones for the remaining layers.
    bool writePrecinct(const PrecinctPlace& place) {
        const unsigned char style = _tile.getCodingStyle(place.component);
        unsigned int layer = 0;
        if (_source.precinct(_bin, place.id)) {
            Precinct precinct(_main, _tile, place.component, place.resolution, place.number);
            if (!precinct.isValid()) return false;
            const Bytes bytes = codecs::storedBytes(_bin);
            // Each successful read moves the offset over one packet, and the bytes in between are
            // copied as they are. A packet that is cut off ends the loop, and its layer becomes an
            // empty one below.
            for (std::size_t start = 0; precinct.read(_bin);
                 start = _bin.getReadOffset(), ++layer) {
                writePacket(std::span(bytes).subspan(start, _bin.getReadOffset() - start), style);
            }
        }
        // A packet whose first bit is 0 is empty, so one zero byte is enough. EPH follows where
        // the coding style announces it.
        static constexpr std::uint8_t kEmpty[] = {0, kMarkerPrefix, Header::EPH};
        for (; layer < _tile.getNumberOfLayers(); ++layer) {
            writePacket(std::span(kEmpty).first(style & Header::STYLE_EPH ? 3 : 1), style);
        }
        return true;
    }

    /// An SOP marker counts the packets of the tile, so the new order needs new ones.
    void writePacket(codecs::ByteSpan packet, unsigned char style) {
        constexpr std::size_t kSOPLength = 6;
        ByteWriter writer(_packets);
        if (style & Header::STYLE_SOP) {
            writer.u8(kMarkerPrefix).u8(Header::SOP).u16(kSOPLength - 2).u16(_packetNumber++);
            // The old SOP is dropped in favour of the one just written. A packet header cannot be
            // mistaken for it, because a zero bit is stuffed after a byte of FF.
            if (packet.size() > kSOPLength && packet[0] == kMarkerPrefix &&
                packet[1] == Header::SOP) {
                packet = packet.subspan(kSOPLength);
            }
        }
        writer.bytes(packet);
    }

    Buffer& _out;
    const CachedCodeStream& _source;
    MainHeader _main;
    // Over all tiles, so that many small tiles cannot add up to more than the limit.
    std::uint64_t _packetCount = 0;
    TilePartHeader _tile;  ///< The one being written, with its packets.
    Bytes _packets;
    std::uint16_t _packetNumber = 0;
    Buffer _bin{16384};
};

}  // namespace

bool rebuildFile(Buffer& file, const Cache& cache, unsigned int codeStream) {
    return checks::guarded([&] {
        const unsigned int lengthBefore = file.getLength();
        // Without boxes before it the codestream stands bare, with no box header.
        if (rebuildMetadata(file, cache) && file.getLength() > lengthBefore) {
            Bytes header;  // of a box that runs to the end of the file
            // A length of 0 saves going back to fill it in, but requires the codestream to come
            // last.
            ByteWriter(header).u32(0).u32(Box::makeType("jp2c"));
            if (!codecs::appendBytes(file, header)) return false;
        }
        const CachedCodeStream source(cache, codeStream);
        return CodeStreamBuilder(file, source).write();
    });
}

}  // namespace quarnel::protocols::jpip
