/*
 * Hands out a cache's headers and precincts as bytes, and turns header bins back into what the
 * JPEG 2000 parsers read. A tile-header bin lacks the SOT and SOD around its segments, so
 * `readTileHeader` has `frameTileHeader` put them back before it parses.
 */
#include "core/src/protocols/jpip/imagery/CachedCodeStream.h"

#include "core/src/codecs/jpeg2000/headers/Markers.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::protocols::jpip {

using codecs::jpeg2000::kMarkerPrefix;

constexpr unsigned int kSOTLength = 10;

Bytes CachedCodeStream::mainHeader() const {
    Buffer bin;
    _cache.getMainHeaderDataBin(bin, _index);
    return codecs::takeUnreadBytes(bin);
}

Bytes CachedCodeStream::tileHeader(unsigned int tile) const {
    Buffer bin;
    _cache.getTileHeaderDataBin(bin, tile, _index);
    // Some servers leave out only the marker of SOT, and send its length and fields.
    unsigned char start[2];
    // The ten bytes are the length (2), tile number (2), part length (4), part number (1) and
    // number of parts (1). Marker segments start with FF, so a leading 0 cannot belong to one.
    if (bin.peek(start, 2) == 2 && start[0] == 0 && start[1] == kSOTLength) bin.seek(kSOTLength);
    return codecs::takeUnreadBytes(bin);
}

bool CachedCodeStream::precinct(Buffer& packets, std::uint64_t id) const {
    packets.clear();
    return _cache.getPrecinctDataBin(packets, id, _index);
}

bool readMainHeader(MainHeader& header, const Bytes& bin) {
    Buffer buffer;
    return codecs::appendBytes(buffer, bin) && header.read(buffer);
}

bool readTileHeader(TilePartHeader& header, const Bytes& bin, const MainHeader& main,
                    unsigned int tile) {
    Buffer buffer;
    return tile < main.getNumberOfTiles() &&
           codecs::appendBytes(buffer, frameTileHeader(bin, tile)) && header.read(buffer, main);
}

Bytes frameTileHeader(const Bytes& segments, unsigned int tile, std::uint32_t partLength) {
    Bytes header;
    bytes::ByteWriter writer(header);
    // A part length of 0 says that the part runs to the end of the codestream.
    writer.u8(kMarkerPrefix).u8(Header::SOT).u16(kSOTLength).u16(tile).u32(partLength).u8(0).u8(1);
    writer.bytes(segments).u8(kMarkerPrefix).u8(Header::SOD);
    return header;
}

PrecinctIDs::PrecinctIDs(const MainHeader& main, const TilePartHeader& tile, unsigned int component,
                         unsigned int resolution) {
    const std::uint64_t tiles = main.getNumberOfTiles();
    _step = main.getNumberOfComponents() * tiles;
    // With 4 tiles and 3 components the step is 12. Tile 2 of component 1 starts at 2 + 1 * 4 = 6,
    // and one precinct at resolution 0 moves the start of resolution 1 to 18.
    _first = tile.getTileNumber() + component * tiles;
    for (unsigned int lower = 0; lower < resolution; ++lower) {
        _first += precinctCells(tile, component, lower).count() * _step;
    }
}

}  // namespace quarnel::protocols::jpip
