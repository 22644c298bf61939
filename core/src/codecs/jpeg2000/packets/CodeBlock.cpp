/*
 * Collects the compressed data of one code-block over the layers and turns it into coefficients.
 * For each packet readHeader takes the number of new passes and their byte lengths from the packet
 * header, and readData then appends those bytes from the packet body. The list of segments links
 * the two: a segment with new passes is one whose bytes are still to come. After the last packet
 * decode replaces data and segments by coefficients, which write can copy into sample planes any
 * number of times.
 */
#include "quarnel/codecs/jpeg2000/CodeBlock.h"

#include <bit>
#include <cstdlib>

#include "core/src/codecs/jpeg2000/Geometry.h"
#include "core/src/codecs/jpeg2000/blocks/BlockDecoder.h"
#include "core/src/codecs/jpeg2000/transforms/Transforms.h"

namespace quarnel::codecs::jpeg2000 {

namespace {

/// Seven guard bits, an exponent of 31 and the largest shift of a region of interest.
constexpr unsigned int kMaximumZeroPlanes = 37 + 255;
// No length field can be wider, as BitBuffer::read refuses more than 32 bits.
constexpr unsigned int kMaximumLengthBits = 32;

/// The Maxshift method, H.1.
void undoRegionShift(std::vector<int>& coefficients, unsigned int shift) {
    // A magnitude in an int has at most 31 bits, so larger shifts would leave nothing above them,
    // and from 32 on the shift itself would be undefined.
    if (shift == 0 || shift > 30) return;
    for (int& value : coefficients) {
        const int magnitude = std::abs(value) >> shift;
        // What survives the shift belongs to the region of interest: with a shift of 8, -1280
        // becomes -5. A background value such as 200 shifts to 0 and is kept as it is.
        if (magnitude != 0) value = value < 0 ? -magnitude : magnitude;
    }
}

}  // namespace

// Returns false for broken input only. A block that this layer leaves out yields true and gets no
// new passes.
bool CodeBlock::readHeader(BitBuffer& bits, unsigned char style, unsigned int layer,
                           unsigned int index, int subbandPlanes, TagTree& inclusion,
                           TagTree& zeroPlanes) {
    if (_segments.empty()) {
        unsigned int firstLayer = 0, missing = 0;
        // The tree holds the layer in which a block first appears. The threshold layer + 1 reads
        // just enough bits to tell whether that has happened by now; afterwards a single bit per
        // layer does.
        if (!inclusion.getValue(firstLayer, index, layer + 1, bits)) return false;
        if (firstLayer > layer) return true;
        // This threshold lets the tree settle the value at once, and bounds the run of bits that
        // broken input can make it read.
        if (!zeroPlanes.getValue(missing, index, kMaximumZeroPlanes + 1, bits) ||
            missing > kMaximumZeroPlanes) {
            return false;
        }
        // The subtraction is signed, so more missing planes than the subband has give a negative
        // number and no wrapped one.
        _bitPlanes = subbandPlanes - static_cast<int>(missing);
    } else {
        unsigned char included = 0;
        if (!bits.read(included)) return false;
        if (!included) return true;
    }

    unsigned int passes = 0;
    if (!getCodingPasses(passes, bits)) return false;
    // Each 1 bit widens the length fields by one and a 0 ends the run, so 1 1 0 adds two. The
    // width carries over to later layers.
    for (unsigned char longer = 1; longer; _lengthBits += longer) {
        if (_lengthBits > kMaximumLengthBits || !bits.read(longer)) return false;
    }
    return readSegmentLengths(bits, style, passes);
}

/// Table B.4: a field of all ones leads on to the next.
bool CodeBlock::getCodingPasses(unsigned int& passes, BitBuffer& bits) {
    // The fields add up: bits 1, 1, 01 give 1 + 1 + 1 + 1 = 4 passes. The most is 1 + 1 + 1 + 3 +
    // 31 + 127 = 164.
    passes = 1;
    for (const unsigned int width : {1, 1, 2, 5, 7}) {
        unsigned int field = 0;
        if (!bits.read(field, width)) return false;
        passes += field;
        if (field != (1u << width) - 1) break;
    }
    return true;
}

bool CodeBlock::readSegmentLengths(BitBuffer& bits, unsigned char style, unsigned int passes) {
    if (_segments.empty() || _segments.back().passes == _segments.back().maximumPasses) {
        newSegment(style);
    }
    for (;; newSegment(style)) {
        // Taken afresh in each round, since newSegment may move the elements. Each segment reached
        // here has room, so it gets at least one pass, which getSegmentLength needs for its
        // logarithm.
        Segment& segment = _segments.back();
        segment.newPasses = std::min(segment.maximumPasses - segment.passes, passes);
        if (!getSegmentLength(segment, bits)) return false;
        passes -= segment.newPasses;
        if (passes == 0) return true;
    }
}

bool CodeBlock::getSegmentLength(Segment& segment, BitBuffer& bits) const {
    // The width grows by the rounded-down logarithm of the passes: with 3 length bits, 5 new
    // passes take 3 + 2 = 5 bits.
    return bits.read(segment.newLength, _lengthBits + std::bit_width(segment.newPasses) - 1);
}

/// Tables D.8 and D.9.
void CodeBlock::newSegment(unsigned char style) {
    unsigned int maximum = 109;
    if (style & Header::BLOCK_TERMINATE) {
        maximum = 1;
    } else if (style & Header::BLOCK_BYPASS) {
        // After the first segment, two raw passes alternate with one arithmetic-coded pass, so the
        // maximum of the last segment tells which comes next. Termination of every pass takes
        // precedence over this.
        maximum = _segments.empty()                     ? kPassesBeforeBypass
                  : _segments.back().maximumPasses == 2 ? 1
                                                        : 2;
    }
    _segments.push_back({maximum});
}

bool CodeBlock::readData(Buffer& body) {
    auto segment = _segments.end();
    while (segment != _segments.begin() && segment[-1].newPasses > 0) --segment;
    // Only the last segment can grow in a later layer, so appending keeps the bytes of each
    // segment together and in order. Storing the sums also clears the new passes and marks the
    // segment as delivered.
    for (; segment != _segments.end(); ++segment) {
        const unsigned int length = segment->newLength;
        // Checked before the resize, so a false length cannot cause a large allocation.
        if (body.getLength() < length) return false;
        _data.resize(_data.size() + length);
        if (length > 0) body.read(&_data[_data.size() - length], length);
        *segment = {segment->maximumPasses, segment->passes + segment->newPasses,
                    segment->length + length};
    }
    return true;
}

bool CodeBlock::decode(BlockDecoder& decoder, unsigned char style, unsigned char roiShift,
                       TilePartHeader::SubBandEnum orientation) {
    // A block without data succeeds without coefficients, by which Precinct::decode recognises and
    // removes it.
    if (_data.empty()) return true;
    const Size size = Area::between(_upperLeft, _lowerRight).size();
    // The region shift moved coefficients up by that many planes, so they have to be decoded as
    // well.
    if (!decoder.begin(_coefficients, size, _bitPlanes + roiShift, orientation, style)) {
        return false;
    }
    std::span<const unsigned char> data = _data;
    for (const Segment& segment : _segments) {
        decoder.decodeSegment(data.first(segment.length), segment.passes);
        data = data.subspan(segment.length);
    }
    undoRegionShift(_coefficients, roiShift);
    // Assigning new vectors gives the memory back, which clear() would keep.
    _data = std::vector<unsigned char>();
    _segments = std::vector<Segment>();
    return true;
}

void CodeBlock::write(int* samples, unsigned int stride, const Point<unsigned int>& upperLeft,
                      const Point<unsigned int>& lowerRight, Header::TransformEnum transform,
                      float stepSize) const {
    const Area block = Area::between(_upperLeft, _lowerRight);
    const Area region = Area::between(upperLeft, lowerRight);
    // `samples` stands for the region's upper left corner. For a block from x = 64 and a region
    // from x = 100, copying starts at column 36 of the block and column 0 of the samples.
    const Area shared = block & region;
    if (_coefficients.empty() || shared.empty()) return;
    for (std::int64_t y = shared.y0; y < shared.y1; ++y) {
        dequantize(samples + (y - region.y0) * stride + (shared.x0 - region.x0),
                   &_coefficients[(y - block.y0) * block.width() + (shared.x0 - block.x0)],
                   shared.width(), transform, stepSize);
    }
}

}  // namespace quarnel::codecs::jpeg2000
