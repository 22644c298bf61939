#pragma once

#include <vector>

#include "quarnel/codecs/jpeg2000/CodeBlock.h"

namespace quarnel::codecs::jpeg2000 {

/// One precinct of one resolution level of a tile-component. `read` its packets layer by layer,
/// `decode` them, then `write` any number of regions. After a failed `read` it can still be decoded
/// with what arrived whole, but reads no more until it is `reset`.
class QUARNEL_API Precinct {
public:
    static constexpr unsigned int MAXIMUM_CODE_BLOCKS = 1 << 18;  ///< In one subband.

    /// `number` counts the level's precincts in raster order. The headers are not kept.
    Precinct(const MainHeader& main, const TilePartHeader& tile, unsigned int component,
             unsigned int resolution, unsigned int number);

    /// False for a precinct that the tile does not have, whose subbands have no step sizes, or that
    /// has too many code-blocks. It neither reads nor decodes.
    bool isValid() const { return !_subbands.empty(); }
    void reset();
    /// Reads the next layer's packet, with its header in line.
    bool read(Buffer& packets);
    bool decode();
    /// Writes the dequantized coefficients of a region of the tile-component, as the bits of floats
    /// for the 9-7 filter. `samples` holds the region's subbands side by side, the high-pass ones
    /// behind `lowerSize`, the size of the region at the next lower level.
    bool write(int* samples, unsigned int stride, const Point<int>& upperLeft,
               const Point<int>& lowerRight, const Size& lowerSize,
               const TilePartHeader& tile) const;

    unsigned int getTile() const { return _tile; }
    unsigned int getComponent() const { return _component; }
    unsigned int getResolution() const { return _resolution; }
    unsigned int getNumber() const { return _number; }
    unsigned int getLayersRead() const { return _layersRead; }
    bool isDecoded() const { return _decoded; }
    /// The number of code-blocks across and down.
    Size getCodeBlocksDimensions(TilePartHeader::SubBandEnum band) const;

private:
    struct Subband {
        TilePartHeader::SubBandEnum type;
        Point<unsigned int> upperLeft, lowerRight;  ///< Of the precinct's share.
        Point<unsigned int> blockExponents;
        int bitPlanes;
        float stepSize;
        /// These are made when a packet needs them; decoding keeps only blocks with coefficients.
        std::vector<CodeBlock> blocks;
        TagTree inclusion, zeroPlanes;
    };

    bool addSubband(const MainHeader& main, const TilePartHeader& tile,
                    TilePartHeader::SubBandEnum type);
    static void createBlocks(Subband& subband);
    bool readPacket(Buffer& packets);
    bool readPacketHeader(Buffer& packets, bool& empty);
    static bool readMarker(Buffer& packets, unsigned char code);

    unsigned int _tile, _component, _resolution, _number;
    unsigned int _layers, _levels;
    unsigned char _codingStyle, _blockStyle, _roiShift;
    Header::TransformEnum _transform;
    std::vector<Subband> _subbands;
    unsigned int _layersRead = 0;
    bool _interrupted = false;
    bool _decoded = false;
};

}  // namespace quarnel::codecs::jpeg2000
