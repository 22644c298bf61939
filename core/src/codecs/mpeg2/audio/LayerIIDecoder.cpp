/*
 * Decodes a layer II frame by requantising its samples and passing them to the synthesis filter.
 * Building a `FrameReader` reads the allocation, the scale factor selection and the scale factors,
 * in that order, since each part decides how many bits the next one has. After that `readGroup`
 * must be called once for each group, in ascending order, because the samples follow one another
 * in the same bit reader. Each call gives three time slots, which are synthesised before the next
 * group is read.
 */
#include "core/src/codecs/mpeg2/audio/LayerIIDecoder.h"

#include <bit>
#include <cmath>

#include "libs/bytes/BitReader.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr unsigned int kGroups = 12;  // of three time slots; four groups share a scale factor

/// The quantiser steps that each allocation value stands for; 0 is a silent subband.
using Steps = std::span<const std::uint16_t>;

constexpr std::uint16_t kFinest[] = {0,   3,    7,    15,   31,   63,    127,   255,
                                     511, 1023, 2047, 4095, 8191, 16383, 32767, 65535};
constexpr std::uint16_t kFine[] = {0,   3,   5,   7,    9,    15,   31,   63,
                                   127, 255, 511, 1023, 2047, 4095, 8191, 65535};
constexpr std::uint16_t kCoarse[] = {0, 3, 5, 7, 9, 15, 31, 65535};
constexpr std::uint16_t kCoarsest[] = {0, 3, 5, 65535};
constexpr std::uint16_t kLowRate[] = {0,   3,   5,    9,    15,   31,   63,    127,
                                      255, 511, 1023, 2047, 4095, 8191, 16383, 32767};
constexpr std::uint16_t kHalfRate[] = {0,   3,   5,   7,    9,    15,   31,   63,
                                       127, 255, 511, 1023, 2047, 4095, 8191, 16383};

struct Run {
    unsigned int end;  ///< Covers the subbands from the previous run's end to this one.
    Steps steps;
};
using AllocationTable = std::span<const Run>;

// ISO/IEC 11172-3 tables 3-B.2a to 3-B.2d, and ISO/IEC 13818-3 table B.1.
constexpr Run kTableA[] = {{3, kFinest}, {11, kFine}, {23, kCoarse}, {27, kCoarsest}};
constexpr Run kTableB[] = {{3, kFinest}, {11, kFine}, {23, kCoarse}, {30, kCoarsest}};
// A run may use just the front of a list. Its length must be a power of two, because the width of
// the allocation field is derived from it: 16 entries take 4 bits, 8 take 3 and 4 take 2.
constexpr Run kTableC[] = {{2, kLowRate}, {8, {kLowRate, 8}}};
constexpr Run kTableD[] = {{2, kLowRate}, {12, {kLowRate, 8}}};
constexpr Run kHalfRateTable[] = {{4, kHalfRate}, {11, {kLowRate, 8}}, {30, {kLowRate, 4}}};

AllocationTable chooseTable(const AudioFrameHeader& header) {
    if (header.isLowSamplingFrequency()) return kHalfRateTable;
    // The choice goes by the rate of one channel. A stereo header with a bit rate of 192 gives 96,
    // which at 44100 Hz selects `kTableB`; with 128 it gives 64 and selects `kTableA`.
    const unsigned int rate = header.getBitRate() / header.getChannels();
    const unsigned int hertz = header.getSampleRate();
    if (rate <= 48) return hertz == 32000 ? kTableD : kTableC;
    return rate <= 80 || hertz == 48000 ? kTableA : kTableB;
}

double scaleFactor(unsigned int index) {
    static const auto factors = [] {
        std::array<double, 64> table;
        // Three indices halve the factor: 0 gives 2, 3 gives 1 and 6 gives 0.5. The last index
        // gets a tiny value in place of the formula's.
        for (std::size_t i = 0; i < table.size(); ++i) table[i] = std::exp2(1 - i / 3.0);
        table.back() = 1e-20;
        return table;
    }();
    return factors[index];
}

/// How one subband of one channel is coded in a frame.
struct Band {
    unsigned int steps = 0;
    unsigned int scfsi = 0;
    double scale[3] = {};  ///< Half a quantiser step, for each third of the frame.
};

using Codes = std::array<unsigned int, 3>;

template <unsigned int kSteps>
Codes readGroupedCodes(bytes::BitReader& bits) {
    // Three samples share one code, written in base `kSteps` with the first sample as the lowest
    // digit. With 3 steps it takes bit_width(27) = 5 bits, and code 17 gives 2, 2 and 1. Codes
    // from 27 to 31 also fit in 5 bits; the last remainder keeps their digits in range.
    const unsigned int code = bits.read(std::bit_width(kSteps * kSteps * kSteps));
    return {code % kSteps, code / kSteps % kSteps, code / (kSteps * kSteps) % kSteps};
}

Codes readCodes(bytes::BitReader& bits, unsigned int steps) {
    if (steps == 3) return readGroupedCodes<3>(bits);
    if (steps == 5) return readGroupedCodes<5>(bits);
    if (steps == 9) return readGroupedCodes<9>(bits);
    // A silent subband has 0 steps and so a width of 0, which takes no bits.
    const unsigned int width = std::bit_width(steps);
    return {bits.read(width), bits.read(width), bits.read(width)};
}

/// Reads one frame, in the order of its parts.
class FrameReader {
public:
    FrameReader(const AudioFrameHeader& header, std::span<const std::uint8_t> frame)
        : _bits(frame), _channels(header.getChannels()) {
        const AllocationTable table = chooseTable(header);
        const bool isJoint = header.mode == AudioFrameHeader::kJointStereo;
        _sblimit = table.back().end;
        // Has to be set before the allocation is read, since `hasOwnSamples` depends on it.
        // Without joint stereo the bound is the limit itself, so no subband is shared.
        _jsbound = isJoint ? header.getJointStereoBound() : _sblimit;

        readAllocation(table);
        // The selection of every coded band comes before the first scale factor, hence two passes.
        forEachCodedBand([&](Band& band) { band.scfsi = _bits.read(2); });
        forEachCodedBand([&](Band& band) { readScaleFactors(band); });
    }

    /// Fills the subbands that carry data, by channel and time slot.
    void readGroup(unsigned int group, SubbandSamples (&samples)[2][3]) {
        for (unsigned int subband = 0; subband < _sblimit; ++subband) {
            // Lives outside the channel loop so that above the bound the second channel reuses the
            // codes of the first, though with its own scale.
            Codes codes;
            for (unsigned int channel = 0; channel < _channels; ++channel) {
                const Band& band = _bands[subband][channel];
                if (hasOwnSamples(subband, channel)) codes = readCodes(_bits, band.steps);
                // The levels lie evenly about zero, which is what table 3-B.4 comes to.
                for (unsigned int slot = 0; slot < codes.size(); ++slot) {
                    // With 3 steps the codes 0, 1 and 2 become -2, 0 and 2, and the scale, already
                    // divided by 3, makes them -2/3, 0 and 2/3 of the factor. The 2.0 keeps the
                    // sum in floating point, where it can go below zero. Silent subbands have a
                    // scale of 0 and come out as zero.
                    samples[channel][slot][subband] =
                        (2.0 * codes[slot] + 1 - band.steps) * band.scale[group / 4];
                }
            }
        }
    }

private:
    bool hasOwnSamples(unsigned int subband, unsigned int channel) const {
        return channel == 0 || subband < _jsbound;
    }

    void readAllocation(AllocationTable table) {
        unsigned int subband = 0;
        for (const auto& [end, steps] : table) {
            for (; subband < end; ++subband) {
                // Kept across the channels: above the bound only the first channel reads a value,
                // and the second takes it over.
                unsigned int value = 0;
                for (unsigned int channel = 0; channel < _channels; ++channel) {
                    if (hasOwnSamples(subband, channel)) {
                        value = _bits.read(std::countr_zero(steps.size()));
                    }
                    _bands[subband][channel].steps = steps[value];
                }
            }
        }
    }

    void readScaleFactors(Band& band) {
        // By selection information: whether each third has a factor of its own.
        constexpr bool kIsSent[4][3] = {{1, 1, 1}, {1, 0, 1}, {1, 0, 0}, {1, 1, 0}};
        // The first third always has a factor, so this zero is never stored. A third without one
        // repeats the previous: selection 3 reads two factors and uses the second for both later
        // thirds.
        double scale = 0;
        for (unsigned int third = 0; third < 3; ++third) {
            if (kIsSent[band.scfsi][third]) scale = scaleFactor(_bits.read(6)) / band.steps;
            band.scale[third] = scale;
        }
    }

    void forEachCodedBand(auto visit) {
        // Subband by subband and channel by channel within each, which is the order of the bit
        // stream. Bands beyond the limit or the channel count keep 0 steps and are passed over.
        for (auto& channels : _bands) {
            for (Band& band : channels) {
                if (band.steps != 0) visit(band);
            }
        }
    }

    bytes::BitReader _bits;
    unsigned int _channels;
    unsigned int _sblimit;  ///< The subbands that carry data.
    unsigned int _jsbound;  ///< The first whose samples the channels share.
    Band _bands[kSubbands][2];
};

}  // namespace

bool LayerIIDecoder::decodeSubbands(const AudioFrameHeader& header,
                                    std::span<const std::uint8_t> frame) {
    FrameReader reader(header, frame);
    // Cleared once for the whole frame, as `readGroup` never writes to the subbands from the limit
    // upwards and these must stay zero.
    SubbandSamples samples[kMaxChannels][3] = {};
    for (unsigned int group = 0; group < kGroups; ++group) {
        reader.readGroup(group, samples);
        for (unsigned int channel = 0; channel < header.getChannels(); ++channel) {
            for (unsigned int slot = 0; slot < 3; ++slot) {
                synthesize(channel, 3 * group + slot, samples[channel][slot]);
            }
        }
    }
    return true;
}

}  // namespace quarnel::codecs::mpeg2
