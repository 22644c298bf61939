/*
 * Builds the scale factor bands for each sampling frequency and block kind from tables of band
 * edges. All layouts are made together on the first call and kept for the life of the program, so
 * the spans handed out stay valid. Short bands are laid out as they lie in the bit stream, with
 * the three windows of a band one after the other.
 */
#include "core/src/codecs/mpeg2/audio/ScaleFactorBands.h"

#include <algorithm>
#include <array>
#include <vector>

namespace quarnel::codecs::mpeg2 {
namespace {

// Edges, one more than there are bands: 22 long and 13 short. Short edges count the lines of a
// single window and so end at 192, a third of 576.
struct Boundaries {
    unsigned int ofLong[23];
    unsigned int ofShort[14];
};

// ISO/IEC 13818-3 table B.2 and ISO/IEC 11172-3 table 3-B.8.
// clang-format off
constexpr Boundaries kBoundaries[] = {
    // 22.05 kHz
    {{0, 6, 12, 18, 24, 30, 36, 44, 54, 66, 80, 96, 116, 140, 168, 200, 238, 284, 336, 396, 464,
      522, 576}, {0, 4, 8, 12, 18, 24, 32, 42, 56, 74, 100, 132, 174, 192}},
    // 24 kHz. Some decoders have 330 for 332, but encoders write by 332.
    {{0, 6, 12, 18, 24, 30, 36, 44, 54, 66, 80, 96, 114, 136, 162, 194, 232, 278, 332, 394, 464,
      540, 576}, {0, 4, 8, 12, 18, 26, 36, 48, 62, 80, 104, 136, 180, 192}},
    // 16 kHz
    {{0, 6, 12, 18, 24, 30, 36, 44, 54, 66, 80, 96, 116, 140, 168, 200, 238, 284, 336, 396, 464,
      522, 576}, {0, 4, 8, 12, 18, 26, 36, 48, 62, 80, 104, 134, 174, 192}},
    // 44.1 kHz
    {{0, 4, 8, 12, 16, 20, 24, 30, 36, 44, 52, 62, 74, 90, 110, 134, 162, 196, 238, 288, 342,
      418, 576}, {0, 4, 8, 12, 16, 22, 30, 40, 52, 66, 84, 106, 136, 192}},
    // 48 kHz
    {{0, 4, 8, 12, 16, 20, 24, 30, 36, 42, 50, 60, 72, 88, 106, 128, 156, 190, 230, 276, 330,
      384, 576}, {0, 4, 8, 12, 16, 22, 28, 38, 50, 64, 80, 100, 126, 192}},
    // 32 kHz
    {{0, 4, 8, 12, 16, 20, 24, 30, 36, 44, 54, 66, 82, 102, 126, 156, 194, 240, 296, 364, 448,
      550, 576}, {0, 4, 8, 12, 16, 22, 30, 42, 58, 78, 104, 138, 180, 192}},
};
// clang-format on

using Bands = std::vector<ScaleFactorBand>;

/// Long bands below the line `firstShortLine`, short ones from there on.
Bands layOut(const Boundaries& boundaries, unsigned int firstShortLine) {
    Bands bands;
    // Also stops at the final edge, 576, when the whole granule is long.
    for (const unsigned int* edge = boundaries.ofLong; *edge < firstShortLine; ++edge) {
        bands.push_back({edge[0], edge[1] - edge[0], ScaleFactorBand::kLong});
    }
    // `firstShortLine` must be a long edge and a third of it a short edge. This holds for 0, for
    // 576 and for 36, as every row has 36 and 12.
    const unsigned int* edge =
        std::ranges::find(boundaries.ofShort, firstShortLine / kShortWindows);
    for (unsigned int line = firstShortLine; line < kLines; ++edge) {
        for (int window = 0; window < int{kShortWindows}; ++window) {
            line = bands.emplace_back(line, edge[1] - edge[0], window).end();
        }
    }
    return bands;
}

}  // namespace

std::span<const ScaleFactorBand> getScaleFactorBands(const AudioFrameHeader& header,
                                                     BlockKind kind) {
    static const auto layouts = [] {
        std::vector<std::array<Bands, 3>> byRate;
        for (const Boundaries& rate : kBoundaries) {
            // In the order of `BlockKind`, whose value is the index below.
            byRate.push_back(
                {layOut(rate, kLines), layOut(rate, 0), layOut(rate, kMixedLongLines)});
        }
        return byRate;
    }();
    // The three half-rate rows come first in `kBoundaries`, so the other frequencies start at
    // index 3.
    const unsigned int rate = header.samplingFrequency + (header.isLowSamplingFrequency() ? 0 : 3);
    return layouts[rate][static_cast<int>(kind)];
}

}  // namespace quarnel::codecs::mpeg2
