#pragma once

#include <map>
#include <vector>

#include "core/src/protocols/jpip/imagery/WindowGeometry.h"
#include "quarnel/codecs/jpeg2000/Precinct.h"
#include "quarnel/protocols/jpip/ComponentConverter.h"

namespace quarnel::protocols::jpip {

/// Decodes view windows from whatever a cache holds, with zeros for what it lacks. It keeps the
/// parsed main header and every decoded precinct for as long as their bins stay the same.
class WindowDecoder {
public:
    /// In all components of a window together.
    static constexpr std::uint64_t kMaximumSamples = 1 << 28;

    explicit WindowDecoder(const CachedCodeStream& source) : _source(source) {}

    /// Null while the cache has none that reads.
    const MainHeader* mainHeader();
    bool decode(Image& image, unsigned int layers, const Size& fullSize, const ViewWindow& window,
                ComponentConverter& converter);

private:
    using Plane = std::vector<int>;

    struct KeptPrecinct {
        codecs::jpeg2000::Precinct precinct;
        /// What it was decoded from.
        unsigned int layers = 0, binLength = 0;
    };

    struct KeptTile {
        Bytes headerBin;
        std::map<std::uint64_t, KeptPrecinct> precincts;
    };

    /// One tile's part in one call.
    struct TileJob {
        TilePartHeader header;
        KeptTile& kept;
        unsigned int layers;
        unsigned int reduction;
        Area window;  ///< At that resolution.
        Area share;   ///< With the filters' reach, at full resolution.
    };

    bool decodeTile(std::vector<Plane>& planes, unsigned int tile, unsigned int layers,
                    const WindowGeometry& window);
    bool decodeComponent(Plane& samples, Plane& scratch, const TileJob& job,
                         unsigned int component);
    /// Null when the cache has nothing of it. One that is not decoded cannot be.
    const codecs::jpeg2000::Precinct* getPrecinct(const TileJob& job, unsigned int component,
                                                  unsigned int resolution, unsigned int number,
                                                  std::uint64_t id);
    void finishDecode(std::vector<Plane>& planes, std::vector<Plane>& samples, const TileJob& job,
                      const Area& window) const;
    bool writeImage(Image& image, std::vector<Plane>& planes, const Area& window,
                    ComponentConverter& converter) const;

    CachedCodeStream _source;
    Bytes _mainHeaderBin;
    MainHeader _main;
    std::map<unsigned int, KeptTile> _tiles;
    Buffer _packets{16384};
};

}  // namespace quarnel::protocols::jpip
