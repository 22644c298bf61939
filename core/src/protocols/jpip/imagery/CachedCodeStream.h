#pragma once

#include <cstdint>

#include "core/src/codecs/jpeg2000/Geometry.h"
#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/protocols/jpip/Cache.h"

namespace quarnel::protocols::jpip {

using codecs::Bytes;
using codecs::jpeg2000::Area;
using codecs::jpeg2000::Header;
using codecs::jpeg2000::MainHeader;
using codecs::jpeg2000::TilePartHeader;

/// One codestream of a borrowed cache. A bin that is not there gives no bytes.
class CachedCodeStream {
public:
    CachedCodeStream(const Cache& cache, unsigned int index) : _cache(cache), _index(index) {}

    Bytes mainHeader() const;
    /// The tile's marker segments, without SOT and SOD.
    Bytes tileHeader(unsigned int tile) const;
    /// Replaces what `packets` holds.
    bool precinct(Buffer& packets, std::uint64_t id) const;

private:
    const Cache& _cache;
    unsigned int _index;
};

bool readMainHeader(MainHeader& header, const Bytes& bin);
bool readTileHeader(TilePartHeader& header, const Bytes& bin, const MainHeader& main,
                    unsigned int tile);
/// The header of a tile's only part: SOT, `segments` and SOD.
Bytes frameTileHeader(const Bytes& segments, unsigned int tile, std::uint32_t partLength = 0);

/// Names the precinct data-bins of one resolution level (ISO/IEC 15444-9 A.3.2.1).
class PrecinctIDs {
public:
    PrecinctIDs(const MainHeader& main, const TilePartHeader& tile, unsigned int component,
                unsigned int resolution);

    std::uint64_t operator[](std::uint64_t number) const { return _first + number * _step; }

private:
    std::uint64_t _first, _step;
};

}  // namespace quarnel::protocols::jpip
