#pragma once

#include <vector>

#include "quarnel/codecs/jpeg2000/MainHeader.h"

namespace quarnel::codecs::jpeg2000 {

/// A tile-part header, from SOT to SOD, and the geometry of its tile (ISO/IEC 15444-1 Annex B).
class QUARNEL_API TilePartHeader : public Header {
public:
    enum SubBandEnum { LL = 0, HL = 1, LH = 2, HH = 3 };

    void clear() override;
    /// Inherits from `main`, which is not kept. A failure clears this header.
    bool read(Buffer& buffer, const MainHeader& main);
    /// Inherits from an earlier part of the same tile.
    bool read(Buffer& buffer, const MainHeader& main, const TilePartHeader& earlier);

    unsigned int getTileNumber() const { return _part.tile; }
    /// 0 for a part that runs to the end of the codestream.
    unsigned int getTilePartLength() const { return _part.length; }
    unsigned int getTilePartIndex() const { return _part.index; }
    unsigned int getNumberOfTileParts() const { return _part.count; }

    /// Each getter appends all segments of its kind, with their length fields but no markers.
    bool hasPPT() const { return !_ppt.empty(); }
    bool getPPT(Buffer& buffer) const;
    bool hasPLT() const { return !_plt.empty(); }
    bool getPLT(Buffer& buffer) const;

    /// The corners of the tile, a tile-component, a resolution level and a subband, each on its own
    /// grid. The lower right is exclusive. Level 0 has only LL, and no other level has it.
    Point<unsigned int> getUpperLeftCoordinate() const { return _upperLeft; }
    Point<unsigned int> getLowerRightCoordinate() const { return _lowerRight; }
    Point<unsigned int> getUpperLeftCoordinate(unsigned int component) const;
    Point<unsigned int> getLowerRightCoordinate(unsigned int component) const;
    Point<unsigned int> getUpperLeftCoordinate(unsigned int component,
                                               unsigned int resolution) const;
    Point<unsigned int> getLowerRightCoordinate(unsigned int component,
                                                unsigned int resolution) const;
    Point<unsigned int> getUpperLeftCoordinate(unsigned int component, unsigned int resolution,
                                               SubBandEnum band) const;
    Point<unsigned int> getLowerRightCoordinate(unsigned int component, unsigned int resolution,
                                                SubBandEnum band) const;
    /// The number of precincts across and down.
    Size getPrecinctsDimensions(unsigned int component, unsigned int resolution) const;

private:
    struct Part {
        unsigned int tile = 0, length = 0, index = 0, count = 0;
    };

    bool readInheriting(Buffer& buffer, const MainHeader& main, const Header& parent);
    bool read(Buffer& buffer, unsigned int components);
    bool readSegment(Buffer& buffer, unsigned char code, unsigned int components);
    bool readSOT(Buffer& buffer);
    void setProperties(const MainHeader& main);

    Part _part;
    Point<unsigned int> _upperLeft, _lowerRight;
    std::vector<Point<unsigned int>> _separations;
    Segment _ppt, _plt;
};

}  // namespace quarnel::codecs::jpeg2000
