/*
 * Reads, decodes and writes out one precinct of a resolution level. The constructor fixes each
 * subband's share, block size and step size, and leaves no subbands if any of this fails. Each
 * read then takes one packet, that is one layer, and the layers must arrive in order because
 * blocks and tag trees carry state from one to the next. Decoding may start after any number of
 * layers and ends reading until reset. Writing places the coefficients in the quadrant layout that
 * the inverse wavelet transform takes as input.
 */
#include "quarnel/codecs/jpeg2000/Precinct.h"

#include <bit>
#include <cmath>
#include <new>

#include "core/src/codecs/jpeg2000/Geometry.h"
#include "core/src/codecs/jpeg2000/blocks/BlockDecoder.h"
#include "core/src/codecs/jpeg2000/headers/Markers.h"
#include "libs/checks/Guarded.h"

namespace quarnel::codecs::jpeg2000 {

using SubBandEnum = TilePartHeader::SubBandEnum;

Precinct::Precinct(const MainHeader& main, const TilePartHeader& tile, unsigned int component,
                   unsigned int resolution, unsigned int number)
    : _tile(tile.getTileNumber()),
      _component(component),
      _resolution(resolution),
      _number(number),
      _layers(tile.getNumberOfLayers()),
      _levels(tile.getNumberOfDecompositionLevels(component)),
      _codingStyle(tile.getCodingStyle(component)),
      _blockStyle(tile.getCodeBlockStyle(component)),
      _roiShift(tile.getRegionOfInterestParameter(component)),
      _transform(tile.getTransform(component)) {
    if (number >= precinctCells(tile, component, resolution).count()) return;
    const auto add = [&](SubBandEnum type) { return addSubband(main, tile, type); };
    using enum TilePartHeader::SubBandEnum;
    // The order of the bands is that of the blocks in a packet, which the reading loops follow.
    // One refused band discards the others too.
    if (!(resolution == 0 ? add(LL) : add(HL) && add(LH) && add(HH))) _subbands.clear();
}

bool Precinct::addSubband(const MainHeader& main, const TilePartHeader& tile, SubBandEnum type) {
    // B.6 and B.7: above level 0 a precinct is half as large in each subband.
    Point<unsigned int> exponents = tile.getPrecinctExponents(_component, _resolution);
    if (_resolution > 0) exponents = exponents - Point<unsigned int>(1, 1);
    const Area cells = precinctCells(tile, _component, _resolution);
    // Precinct size and coordinates both halve from level to subband, so the precinct's cell has
    // the same column and row in either grid. Precincts at the border are cropped to the band.
    const Area share = areaOf(tile, _component, _resolution, type) &
                       Area::cell(cells.x0 + _number % cells.width(),
                                  cells.y0 + _number / cells.width(), exponents);
    const Point<unsigned int> nominal = tile.getCodeBlockExponents(_component);
    // A code-block cannot reach beyond its precinct: a nominal exponent of 6 in a share with
    // exponent 5 gives blocks of 32.
    const Point blockExponents(std::min(nominal.getX(), exponents.getX()),
                               std::min(nominal.getY(), exponents.getY()));
    if (share.cells(blockExponents).count() > MAXIMUM_CODE_BLOCKS) return false;

    // E.1, halved for the doubled coefficients. The 9-7 filter itself makes up for its gains.
    const auto stepExponents = tile.getQuantizationExponents(_component);
    // LL has the first entry and each higher level three more, so the bands of resolution 3 lie 6
    // entries behind those of resolution 1.
    const unsigned int index = _resolution == 0 ? 0 : 3 * (_resolution - 1) + type;
    if (index >= stepExponents.size()) return false;
    const int exponent = stepExponents[index];
    // The 5-3 filter's gain is one bit for each direction with a high pass, so HH has two.
    const int gain =
        _transform == Header::REVERSIBLE_5_3 ? isHighPassInX(type) + isHighPassInY(type) : 0;
    // The low seven bits hold the depth less one; the top bit tells whether samples are signed.
    const int depth = (main.getComponentPrecision(_component) & 0x7F) + 1;
    // The mantissa is an 11-bit fraction, so 1024 stands for 1.5. With depth and exponent both 8
    // and no gain, the step becomes 1.5 / 2 = 0.75.
    const double mantissa = 1 + tile.getQuantizationMantissas(_component)[index] / 2048.0;

    _subbands.push_back({type, share.upperLeft(), share.lowerRight(), blockExponents,
                         tile.getQuantizationGuardBits(_component) + exponent - 1,
                         static_cast<float>(std::ldexp(mantissa, gain + depth - exponent - 1))});
    return true;
}

// Blocks are laid out row by row, so that a block's index is also its leaf in both tag trees.
void Precinct::createBlocks(Subband& subband) {
    const Area share = Area::between(subband.upperLeft, subband.lowerRight);
    const Area grid = share.cells(subband.blockExponents);
    subband.blocks.reserve(grid.count());
    for (std::int64_t row = grid.y0; row < grid.y1; ++row) {
        for (std::int64_t column = grid.x0; column < grid.x1; ++column) {
            const Area block = share & Area::cell(column, row, subband.blockExponents);
            subband.blocks.emplace_back(block.upperLeft(), block.lowerRight());
        }
    }
    subband.inclusion.initialize(grid.size());
    subband.zeroPlanes.initialize(grid.size());
}

// Computed from the share and not from the blocks, which are missing before the first packet with
// data and thinned out after decoding.
Size Precinct::getCodeBlocksDimensions(SubBandEnum band) const {
    const auto found = std::ranges::find(_subbands, band, &Subband::type);
    if (found == _subbands.end()) return {};
    return Area::between(found->upperLeft, found->lowerRight).cells(found->blockExponents).size();
}

// Clearing the blocks is enough to renew the tag trees too, as the next packet with data creates
// both together.
void Precinct::reset() {
    _layersRead = 0;
    _decoded = _interrupted = false;
    for (Subband& subband : _subbands) subband.blocks.clear();
}

bool Precinct::read(Buffer& packets) {
    return checks::guarded([&] {
        if (!isValid() || _decoded || _interrupted || _layersRead == _layers) return false;
        // Set in advance and taken back after a complete packet, so that any failure on the way
        // bars further reads. What was read before can still be decoded.
        _interrupted = true;
        if (!readPacket(packets)) return false;
        _interrupted = false;
        ++_layersRead;
        return true;
    });
}

bool Precinct::readPacket(Buffer& packets) {
    bool empty = true;
    if (_codingStyle & Header::STYLE_SOP && !readMarker(packets, Header::SOP)) return false;
    if (!readPacketHeader(packets, empty)) return false;
    if (_codingStyle & Header::STYLE_EPH && !readMarker(packets, Header::EPH)) return false;
    // An empty packet has no body, though the markers around its header are looked for all the
    // same.
    if (empty) return true;
    for (Subband& subband : _subbands) {
        for (CodeBlock& block : subband.blocks) {
            if (!block.readData(packets)) return false;
        }
    }
    return true;
}

bool Precinct::readPacketHeader(Buffer& packets, bool& empty) {
    BitBuffer bits;
    unsigned char present = 0;
    if (!bits.open(&packets) || !bits.read(present)) return false;
    empty = !present;
    // Closing can be skipped: the one byte read starts with a 0 bit, so it is not 0xFF and has no
    // stuffed byte after it.
    if (empty) return true;
    for (Subband& subband : _subbands) {
        // Creation waits for the first packet with data, so precincts whose packets are all empty
        // cost no block memory.
        if (subband.blocks.empty()) createBlocks(subband);
        for (unsigned int index = 0; index < subband.blocks.size(); ++index) {
            if (!subband.blocks[index].readHeader(bits, _blockStyle, _layersRead, index,
                                                  subband.bitPlanes, subband.inclusion,
                                                  subband.zeroPlanes)) {
                return false;
            }
        }
    }
    return bits.close();
}

/// Passes over the marker if it is there.
bool Precinct::readMarker(Buffer& packets, unsigned char code) {
    unsigned char marker[2];
    if (packets.peek(marker, 2) != 2) return false;
    if (marker[0] != kMarkerPrefix || marker[1] != code) return true;
    // An SOP segment has 2 bytes each for marker, length and packet number, while EPH is a bare
    // marker. The packet number is passed over unchecked.
    return packets.seek(code == Header::SOP ? 6 : 2, true);
}

bool Precinct::decode() {
    return checks::guarded([&] {
        if (_decoded || !isValid()) return _decoded;
        // Decoded blocks have given up their compressed data, so no packet may be added from here
        // on, even if a later block fails.
        _interrupted = true;
        BlockDecoder decoder;
        for (Subband& subband : _subbands) {
            for (CodeBlock& block : subband.blocks) {
                if (!block.decode(decoder, _blockStyle, _roiShift, subband.type)) return false;
            }
            // Blocks no longer sit at their grid index after this. Writing is not affected because
            // each block knows its own corners.
            std::erase_if(subband.blocks,
                          [](const CodeBlock& block) { return block._coefficients.empty(); });
            subband.blocks.shrink_to_fit();
            subband.inclusion.reset();
            subband.zeroPlanes.reset();
        }
        return _decoded = true;
    });
}

bool Precinct::write(int* samples, unsigned int stride, const Point<int>& upperLeft,
                     const Point<int>& lowerRight, const Size& lowerSize,
                     const TilePartHeader& tile) const {
    if (!_decoded || !samples || upperLeft.getX() < 0 || upperLeft.getY() < 0 ||
        tile.getTileNumber() != _tile) {
        return false;
    }
    // The window comes in full-size coordinates of the component and is brought down to this
    // precinct's level.
    const Area level = Area::between(upperLeft, lowerRight).reduced(_levels - _resolution);
    for (const Subband& subband : _subbands) {
        const Area region = _resolution == 0 ? level : level.subband(subband.type);
        if (region.empty()) continue;
        // High-pass bands start behind the low-pass ones: with a lower level of 50 by 40 and a
        // stride of 100, HL starts at offset 50, LH at 4000 and HH at 4050.
        const std::size_t column = isHighPassInX(subband.type) ? lowerSize.getWidth() : 0;
        const std::size_t row = isHighPassInY(subband.type) ? lowerSize.getHeight() : 0;
        for (const CodeBlock& block : subband.blocks) {
            block.write(samples + row * stride + column, stride, region.upperLeft(),
                        region.lowerRight(), _transform, subband.stepSize);
        }
    }
    return true;
}

}  // namespace quarnel::codecs::jpeg2000
