#pragma once

#include <vector>

#include "quarnel/codecs/jpeg2000/Header.h"

namespace quarnel::codecs::jpeg2000 {

/// The main header of a codestream, from SOC to the first tile-part.
class QUARNEL_API MainHeader : public Header {
public:
    void clear() override;
    /// Reads until the bytes end or are no marker, or four bytes into the first tile-part. COD must
    /// come before COC, and QCD before QCC. Unknown segments are skipped.
    bool read(Buffer& buffer);

    unsigned short getCapabilities() const { return _image.capabilities; }
    Size getReferenceGridSize() const { return _image.grid; }
    /// Where the image starts on the reference grid.
    Point<unsigned int> getOriginOffset() const { return _image.offset; }
    Size getTileSize() const { return _image.tileSize; }
    Point<unsigned int> getTileOffset() const { return _image.tileOffset; }
    unsigned int getNumberOfTiles() const { return _image.tiles; }
    unsigned int getNumberOfComponents() const { return _image.components.size(); }
    /// Ssiz: bit 7 for signed samples, and below it the depth minus 1.
    unsigned char getComponentPrecision(unsigned int component) const;
    Point<unsigned int> getComponentSeparation(unsigned int component) const;

    /// Each getter appends all segments of its kind, with their length fields but no markers.
    bool hasPPM() const { return !_ppm.empty(); }
    bool getPPM(Buffer& buffer) const;
    bool hasTLM() const { return !_tlm.empty(); }
    bool getTLM(Buffer& buffer) const;
    bool hasPLM() const { return !_plm.empty(); }
    bool getPLM(Buffer& buffer) const;

    bool hasCRG() const { return !_componentOffsets.empty(); }
    /// In 1/65536 of the component's separation.
    Point<unsigned int> getComponentOffset(unsigned int component) const;

private:
    struct Component {
        unsigned char precision, separationX, separationY;
    };

    struct ImageAndTiles {
        unsigned short capabilities = 0;
        Size grid;
        Point<unsigned int> offset;
        Size tileSize;
        Point<unsigned int> tileOffset;
        unsigned int tiles = 0;
        std::vector<Component> components;
    };

    bool readSegment(Buffer& buffer, unsigned char code);
    bool readSIZ(Buffer& buffer);
    bool readCRG(Buffer& buffer);

    ImageAndTiles _image;
    Segment _ppm, _tlm, _plm;
    std::vector<Point<unsigned int>> _componentOffsets;
};

}  // namespace quarnel::codecs::jpeg2000
