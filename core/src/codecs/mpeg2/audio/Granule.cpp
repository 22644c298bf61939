/*
 * Parses the side information and the scale factors of one granule of one channel. The side
 * information has to be read first, since it settles the block kind, the bands and
 * `scalefacCompress`, from which the scale factor readers work out how many bits each factor
 * takes. Both readers reduce their coding to four band counts and four lengths and pass these to
 * one shared loop, which also records the length for each band, as intensity stereo needs it
 * later.
 */
#include "core/src/codecs/mpeg2/audio/Granule.h"

namespace quarnel::codecs::mpeg2 {
namespace {

/// Scale factors come in four partitions, each with a number of bands and a length in bits.
using Partitions = std::array<unsigned int, 4>;

// By scalefac_compress.
constexpr unsigned int kSlen1[] = {0, 0, 0, 0, 3, 1, 1, 1, 2, 2, 2, 3, 3, 3, 4, 4};
constexpr unsigned int kSlen2[] = {0, 1, 2, 3, 0, 1, 2, 3, 1, 2, 3, 1, 2, 3, 2, 3};

// Bands in each partition of long, short and mixed blocks.
constexpr Partitions kCounts[3] = {{6, 5, 5, 5}, {9, 9, 9, 9}, {8, 9, 9, 9}};
// Each row adds up to 21 long, 36 short or 33 mixed bands, which leaves the top band, or the top
// band's three windows, without a factor.
constexpr Partitions kHalfRateCounts[6][3] = {
    {{6, 5, 5, 5}, {9, 9, 9, 9}, {6, 9, 9, 9}},
    {{6, 5, 7, 3}, {9, 9, 12, 6}, {6, 9, 12, 6}},
    {{11, 10, 0, 0}, {18, 18, 0, 0}, {15, 18, 0, 0}},
    {{7, 7, 7, 0}, {12, 12, 12, 0}, {6, 15, 12, 0}},
    {{6, 6, 6, 3}, {12, 9, 9, 6}, {6, 12, 9, 6}},
    {{8, 8, 5, 0}, {15, 12, 9, 0}, {6, 18, 9, 0}},
};

struct HalfRateCoding {
    unsigned int row;  ///< Of `kHalfRateCounts`.
    Partitions lengths;
    bool preflag = false;
};

// One number packs the lengths in mixed radix, and its range picks the row. For 250 they are 250 /
// 80 = 3, 15 % 5 = 0, 62 % 4 = 2 and 250 % 4 = 2. The range from 500 up also sets the preflag,
// which has no bit of its own in these frames.
HalfRateCoding codingOfScaleFactors(unsigned int c) {
    if (c < 400) return {0, {c / 80, c / 16 % 5, c / 4 % 4, c % 4}};
    if (c -= 400; c < 100) return {1, {c / 20, c / 4 % 5, c % 4, 0}};
    c -= 100;
    return {2, {c / 3, c % 3, 0, 0}, true};
}

HalfRateCoding codingOfIntensityPositions(unsigned int c) {
    if (c < 180) return {3, {c / 36, c / 6 % 6, c % 6, 0}};
    if (c -= 180; c < 64) return {4, {c / 16, c / 4 % 4, c % 4, 0}};
    c -= 64;
    return {5, {c / 3, c % 3, 0, 0}};
}

void readPartitions(bytes::BitReader& bits, Granule& granule, const Partitions& counts,
                    const Partitions& lengths, unsigned int scfsi = 0) {
    unsigned int band = 0;
    for (unsigned int partition = 0; partition < counts.size(); ++partition) {
        // The highest of the four bits stands for the first partition. A kept partition takes no
        // bits, but `band` still has to move past it.
        const bool isKept = scfsi & (0b1000 >> partition);
        for (const unsigned int end = band + counts[partition]; band < end; ++band) {
            if (!isKept) granule.scaleFactors[band] = bits.read(lengths[partition]);
            granule.scaleFactorLengths[band] = lengths[partition];
        }
    }
    std::fill(granule.scaleFactors.begin() + band, granule.scaleFactors.end(), 0);
}

}  // namespace

bool Granule::readSideInformation(bytes::BitReader& bits, const AudioFrameHeader& header) {
    const auto longBands = getScaleFactorBands(header, BlockKind::Long);
    const auto endOfLongBand = [&](std::size_t band) {
        return band < longBands.size() ? longBands[band].end() : kLines;
    };

    part23Length = bits.read(12);
    bigValues = bits.read(9);
    globalGain = bits.read(8);
    scalefacCompress = bits.read(header.isLowSamplingFrequency() ? 9 : 4);
    windowSwitching = bits.flag();
    if (windowSwitching) {
        blockType = static_cast<BlockType>(bits.read(2));
        mixedBlock = bits.flag();
        // The items of a braced list are evaluated from left to right, so these reads follow the
        // bit stream. The third region is empty here, hence table 0.
        tableSelect = {bits.read(5), bits.read(5), 0};
        for (int& gain : subblockGain) gain = bits.read(3);
        regionEnd = {blockType == BlockType::Short ? 36 : endOfLongBand(7), kLines, kLines};
    } else {
        tableSelect = {bits.read(5), bits.read(5), bits.read(5)};
        const unsigned int region0Count = bits.read(4);
        const unsigned int region1Count = bits.read(3);
        regionEnd = {endOfLongBand(region0Count), endOfLongBand(region0Count + region1Count + 1),
                     kLines};
    }
    preflag = !header.isLowSamplingFrequency() && bits.flag();
    scalefacScale = bits.flag();
    count1TableSelect = bits.read(1);
    // Depends on `blockType` and `mixedBlock`, so it must follow them.
    bands = getScaleFactorBands(header, getBlockKind());
    return !windowSwitching || blockType != BlockType::Normal;
}

void Granule::readScaleFactors(bytes::BitReader& bits, unsigned int scfsi, const Granule& first) {
    const unsigned int slen1 = kSlen1[scalefacCompress];
    const unsigned int slen2 = kSlen2[scalefacCompress];
    const BlockKind kind = getBlockKind();
    // Kept partitions retain these values and the others are overwritten. For the first granule
    // `first` is this object itself.
    scaleFactors = first.scaleFactors;
    readPartitions(bits, *this, kCounts[static_cast<int>(kind)], {slen1, slen1, slen2, slen2},
                   kind == BlockKind::Long ? scfsi : 0);
}

void Granule::readHalfRateScaleFactors(bytes::BitReader& bits, bool areIntensityPositions) {
    // The lowest bit is not part of the lengths of intensity positions; it selects the step
    // between positions when they are applied.
    const HalfRateCoding coding = areIntensityPositions
                                      ? codingOfIntensityPositions(scalefacCompress / 2)
                                      : codingOfScaleFactors(scalefacCompress);
    preflag = coding.preflag;
    readPartitions(bits, *this, kHalfRateCounts[coding.row][static_cast<int>(getBlockKind())],
                   coding.lengths);
}

}  // namespace quarnel::codecs::mpeg2
