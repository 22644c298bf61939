/*
 * Reads the Huffman coded lines of a granule, scales them to real values and turns joint stereo
 * back into left and right. `readSpectrum` is called for each channel once its scale factors are
 * known, since the step of each band depends on them. `separateChannels` then needs both finished
 * spectra: where the right one is silent at the top, its scale factors serve as intensity
 * positions for the left one's sound.
 */
#include "core/src/codecs/mpeg2/audio/Spectrum.h"

#include <bitset>
#include <cmath>
#include <numbers>
#include <optional>

#include "core/src/codecs/mpeg2/audio/HuffmanTable.h"

namespace quarnel::codecs::mpeg2 {
namespace {

// ISO/IEC 11172-3 table 3-B.6: what `preflag` adds to the scale factor of each long band.
constexpr int kPretab[22] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 3, 3, 3, 2, 0};

/// The last quadruple may reach two lines past the end.
using Quantised = std::array<int, kLines + 2>;

/// Returns how many lines are coded; those above are zero.
unsigned int readQuantised(bytes::BitReader bits, std::size_t end, const Granule& granule,
                           Quantised& values) {
    unsigned int line = 0;
    for (std::size_t region = 0; region < granule.regionEnd.size(); ++region) {
        const HuffmanTable& table = HuffmanTable::get(granule.tableSelect[region]);
        // `bigValues` counts pairs, so it is doubled to lines. Regions beyond that limit decode
        // nothing.
        const unsigned int limit = std::min(granule.regionEnd[region], 2 * granule.bigValues);
        for (; line < limit; line += 2) table.decodePair(bits, &values[line]);
    }

    const HuffmanTable& table =
        HuffmanTable::get(HuffmanTable::kFirstQuadrupleTable + granule.count1TableSelect);
    // The number of quadruples is not sent; they go on until the granule's bits or lines run out.
    for (; line < kLines && bits.position() < end; line += 4) {
        table.decodeQuadruple(bits, &values[line]);
        // Leaves `line` as it was, so the four values just written do not count as coded.
        if (bits.position() > end) break;  // it was made of stuffing bits
    }
    return std::min(line, kLines);
}

/// The power 4/3 with the sign kept, to be indexed by any quantised value.
const double* signedPowers() {
    constexpr int kLargest = HuffmanTable::kLargestValue;
    static const std::vector<double> powers = [] {
        std::vector<double> table;
        for (int value = -kLargest; value <= kLargest; ++value) {
            // The cube root of the magnitude times the value itself keeps the sign: 8 gives 16 and
            // -8 gives -16.
            table.push_back(value * std::cbrt(std::abs(value)));
        }
        return table;
    }();
    // Points at the entry for 0 in the middle, so that negative indices down to `-kLargest` are
    // valid.
    return &powers[kLargest];
}

double stepSize(const Granule& granule, std::size_t index) {
    const ScaleFactorBand& band = granule.bands[index];
    int scaleFactor = granule.scaleFactors[index];
    // The exponent is kept in quarters of a power of two. A gain of 210 with scale factor 3 and
    // the finer scale gives -6, a step of 2^-1.5 or about 0.354. One unit of `subblockGain` takes
    // off 8, which divides the step by 4.
    int quarterOctaves = granule.globalGain - 210;
    if (!band.isLong()) {
        quarterOctaves -= 8 * granule.subblockGain[band.window];
    } else if (granule.preflag) {
        scaleFactor += kPretab[index];
    }
    quarterOctaves -= scaleFactor * (granule.scalefacScale ? 4 : 2);
    return std::exp2(quarterOctaves / 4.0);
}

using BandSet = std::bitset<ScaleFactorBand::kMaxCount>;

/// The bands above the last line that sounds in their window.
BandSet findSilentTop(const Granule& granule, const Spectrum& lines) {
    BandSet silent;
    std::bitset<kShortWindows> sounding;
    for (std::size_t index = granule.bands.size(); index-- > 0;) {
        const ScaleFactorBand& band = granule.bands[index];
        // A long band counts for all three windows, so in a mixed block sound in any short window
        // above keeps it from being silent.
        const std::bitset<kShortWindows> windows = band.isLong() ? 0b111 : 1 << band.window;
        const auto values = std::span(lines).subspan(band.start, band.width);
        if (std::ranges::any_of(values, [](double value) { return value != 0; })) {
            // Marked before the test below, so a band with sound of its own is not silent.
            sounding |= windows;
        }
        silent[index] = (sounding & windows).none();
    }
    return silent;
}

struct Panning {
    double left;
    double right;
};

/// Where a band's intensity position puts the sound; nothing for the value that means none.
std::optional<Panning> pan(const AudioFrameHeader& header, const Granule& granule,
                           std::size_t band) {
    const int position = granule.scaleFactors[band];
    if (!header.isLowSamplingFrequency()) {
        // Scale factors can be longer than three bits, so larger values count as none too.
        if (position >= 7) return std::nullopt;
        // Position 0 is fully right, 3 gives 0.5 on both sides and 6 almost fully left. The
        // tangent at 6 is huge but finite, since pi is rounded.
        const double ratio = std::tan(position * std::numbers::pi / 12);
        return Panning{ratio / (1 + ratio), 1 / (1 + ratio)};
    }
    // The largest value that fits the length means none. With a length of 0 that would be 0
    // itself, which is excluded here and stands for the centre.
    if (position != 0 && position + 1 == 1 << granule.scaleFactorLengths[band]) return std::nullopt;
    const double octaves = granule.scalefacCompress % 2 ? 0.5 : 0.25;
    // Odd positions weaken the left channel and even ones the right, in equal steps: 1 and 2 by
    // one step, 3 and 4 by two. With quarter octaves position 4 gives the right channel 2^-0.5,
    // about 0.707.
    const double quieter = std::exp2(-octaves * ((position + 1) / 2));
    return position % 2 ? Panning{quieter, 1} : Panning{1, quieter};
}

/// The top band has no position of its own. It follows the band below it where that has one, and
/// is otherwise heard alike in both channels.
std::optional<Panning> panTop(const AudioFrameHeader& header, const Granule& granule,
                              std::size_t below, const BandSet& shared) {
    if (shared[below]) return pan(header, granule, below);
    return header.isLowSamplingFrequency() ? Panning{1, 1} : Panning{0.5, 0.5};
}

bool usesMidSideStereo(const AudioFrameHeader& header) {
    return header.mode == AudioFrameHeader::kJointStereo && header.modeExtension & 0b10;
}

}  // namespace

bool usesIntensityStereo(const AudioFrameHeader& header) {
    return header.mode == AudioFrameHeader::kJointStereo && header.modeExtension & 0b01;
}

void readSpectrum(bytes::BitReader bits, std::size_t end, const Granule& granule, Spectrum& lines) {
    Quantised values;
    const unsigned int coded = readQuantised(bits, end, granule, values);
    const double* powers = signedPowers();
    for (unsigned int band = 0, line = 0; line < coded; ++band) {
        const double step = stepSize(granule, band);
        // The coded lines may end inside a band. Values from `coded` on are unset or stuffing and
        // must not be used.
        const unsigned int limit = std::min(granule.bands[band].end(), coded);
        for (; line < limit; ++line) lines[line] = step * powers[values[line]];
    }
    std::fill(lines.begin() + coded, lines.end(), 0.0);
}

void separateChannels(const AudioFrameHeader& header, const Granule& rightGranule, Spectrum& left,
                      Spectrum& right) {
    const auto bands = rightGranule.bands;
    const BandSet shared =
        usesIntensityStereo(header) ? findSilentTop(rightGranule, right) : BandSet();
    // With short windows the top band is three entries, and the band below in the same window lies
    // three entries back.
    const std::size_t windows = bands.back().isLong() ? 1 : kShortWindows;

    for (std::size_t index = 0; index < bands.size(); ++index) {
        std::optional<Panning> panning;
        if (shared[index]) {
            const bool isTop = index + windows >= bands.size();
            panning = isTop ? panTop(header, rightGranule, index - windows, shared)
                            : pan(header, rightGranule, index);
        }
        const unsigned int end = bands[index].end();
        // A shared band whose position means none has no panning and is treated like the bands
        // that are not shared.
        if (panning) {
            for (std::size_t line = bands[index].start; line < end; ++line) {
                // The right channel goes first, as it needs the left line before that is scaled.
                right[line] = left[line] * panning->right;
                left[line] *= panning->left;
            }
        } else if (usesMidSideStereo(header)) {
            for (std::size_t line = bands[index].start; line < end; ++line) {
                const double mid = left[line] * (1 / std::numbers::sqrt2);
                const double side = right[line] * (1 / std::numbers::sqrt2);
                left[line] = mid + side;
                right[line] = mid - side;
            }
        }
    }
}

}  // namespace quarnel::codecs::mpeg2
