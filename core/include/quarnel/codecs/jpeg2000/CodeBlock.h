#pragma once

#include <vector>

#include "quarnel/codecs/jpeg2000/TagTree.h"
#include "quarnel/codecs/jpeg2000/TilePartHeader.h"

namespace quarnel::codecs::jpeg2000 {

class BlockDecoder;

/// One code-block: gathers its coding passes packet by packet (ISO/IEC 15444-1 B.10), and then
/// holds their coefficients. Only its `Precinct` drives it.
class QUARNEL_API CodeBlock {
public:
    /// In subband coordinates; the lower right is exclusive.
    CodeBlock(const Point<unsigned int>& upperLeft, const Point<unsigned int>& lowerRight)
        : _upperLeft(upperLeft), _lowerRight(lowerRight) {}

private:
    friend class Precinct;

    /// A run of passes that was coded as one terminated piece.
    struct Segment {
        unsigned int maximumPasses;
        unsigned int passes = 0, length = 0;
        /// What a packet's header has announced, and its body not yet brought.
        unsigned int newPasses = 0, newLength = 0;
    };

    bool readHeader(BitBuffer& bits, unsigned char style, unsigned int layer, unsigned int index,
                    int subbandPlanes, TagTree& inclusion, TagTree& zeroPlanes);
    bool readSegmentLengths(BitBuffer& bits, unsigned char style, unsigned int passes);
    bool readData(Buffer& body);
    bool decode(BlockDecoder& decoder, unsigned char style, unsigned char roiShift,
                TilePartHeader::SubBandEnum orientation);
    /// The region is in subband coordinates, and `samples` is where its first coefficient goes.
    void write(int* samples, unsigned int stride, const Point<unsigned int>& upperLeft,
               const Point<unsigned int>& lowerRight, Header::TransformEnum transform,
               float stepSize) const;

    void newSegment(unsigned char style);
    static bool getCodingPasses(unsigned int& passes, BitBuffer& bits);
    bool getSegmentLength(Segment& segment, BitBuffer& bits) const;

    Point<unsigned int> _upperLeft, _lowerRight;
    std::vector<Segment> _segments;
    std::vector<unsigned char> _data;
    std::vector<int> _coefficients;  ///< Doubled, so that they can lie in the middle of a step.
    int _bitPlanes = 0;              ///< Without a region of interest's shift, so maybe negative.
    unsigned int _lengthBits = 3;
};

}  // namespace quarnel::codecs::jpeg2000
