/*
 * Turns the 576 lines of a granule into 18 time slots of 32 subband samples. Short blocks are
 * first reordered, then aliasing between long subbands is reduced, and each subband goes through a
 * windowed inverse MDCT that yields 36 slots. The first 18 are added to what the previous granule
 * left in `_overlap`, and the last 18 replace it. A filter therefore belongs to one channel and
 * has to see that channel's granules in order.
 */
#include "core/src/codecs/mpeg2/audio/HybridFilter.h"

#include <cmath>
#include <numbers>

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kSlots = HybridFilter::kSlots;

/// The inverse MDCT of a subband spans two granules.
constexpr std::size_t kSpan = 2 * kSlots;

/// What each of a subband's lines adds to each slot of the span, with the window applied.
using Transform = std::array<double, kSpan * kSlots>;

double sineWindow(std::size_t i, std::size_t length) {
    return std::sin(std::numbers::pi * (i + 0.5) / length);
}

double longWindow(BlockType type, std::size_t i) {
    // A stop window is the start window reversed in time.
    if (type == BlockType::Stop) return longWindow(BlockType::Start, kSpan - 1 - i);
    if (type == BlockType::Normal || i < 18) return sineWindow(i, kSpan);
    // After its long rise the start window stays at 1 for six slots, falls with the second half of
    // a short window and ends in six zeros, to fit the short block that follows.
    return i < 24 ? 1 : i < 30 ? sineWindow(i - 18, 12) : 0;
}

double inverseMDCT(std::size_t output, std::size_t input, std::size_t length) {
    return std::cos(std::numbers::pi / (2 * length) * (2 * output + 1 + length / 2) *
                    (2 * input + 1));
}

double weightOf(BlockType type, std::size_t slot, std::size_t line) {
    if (type != BlockType::Short) return longWindow(type, slot) * inverseMDCT(slot, line, kSpan);
    const std::size_t start = 6 * (line % kShortWindows + 1);
    if (slot < start || slot >= start + 12) return 0;
    return sineWindow(slot - start, 12) * inverseMDCT(slot - start, line / kShortWindows, 12);
}

const Transform& transformOf(BlockType type) {
    // Computed once on first use. The order of the array has to match the values of `BlockType`.
    static const auto transforms = [] {
        std::array<Transform, 4> byType;
        for (std::size_t index = 0; index < byType.size(); ++index) {
            for (std::size_t i = 0; i < kSpan * kSlots; ++i) {
                byType[index][i] = weightOf(static_cast<BlockType>(index), i / kSlots, i % kSlots);
            }
        }
        return byType;
    }();
    return transforms[static_cast<int>(type)];
}

/// Puts the three windows' values of each frequency side by side.
void interleaveShortBands(const Granule& granule, Spectrum& lines) {
    const Spectrum coded = lines;
    for (const ScaleFactorBand& band : granule.bands) {
        if (band.isLong()) continue;
        const std::size_t first = band.start - band.window * band.width + band.window;
        for (std::size_t i = 0; i < band.width; ++i) {
            lines[first + kShortWindows * i] = coded[band.start + i];
        }
    }
}

/// Undoes the aliasing between each two neighbours among the lowest `subbands`.
void reduceAliasing(Spectrum& lines, std::size_t subbands) {
    struct Butterfly {
        Butterfly(double c) : cs(1 / std::hypot(1, c)), ca(c * cs) {}
        // `ca` is computed from `cs`, so `cs` must stay declared first.
        double cs;
        double ca;
    };
    // ISO/IEC 11172-3 table 3-B.9.
    static const Butterfly butterflies[] = {-0.6,   -0.535, -0.33,   -0.185,
                                            -0.095, -0.041, -0.0142, -0.0037};

    // Eight lines on either side of an edge are changed, and edges lie 18 apart, so no line is
    // touched twice.
    for (std::size_t edge = kSlots; edge < subbands * kSlots; edge += kSlots) {
        for (std::size_t i = 0; i < std::size(butterflies); ++i) {
            const auto [cs, ca] = butterflies[i];
            const double below = lines[edge - 1 - i];
            const double above = lines[edge + i];
            lines[edge - 1 - i] = below * cs - above * ca;
            lines[edge + i] = above * cs + below * ca;
        }
    }
}

}  // namespace

void HybridFilter::transform(const Granule& granule, Spectrum& lines, Slots& slots) {
    const std::size_t mixedSubbands = granule.mixedBlock ? kMixedLongLines / kSlots : 0;
    const bool isShort = granule.blockType == BlockType::Short;
    if (isShort) interleaveShortBands(granule, lines);
    // Purely short blocks pass 0 and skip the loop; mixed ones have a single edge, between their
    // two long subbands.
    reduceAliasing(lines, isShort ? mixedSubbands : kSubbands);

    // All subbands are transformed side by side.
    Slots bySubband;
    for (std::size_t subband = 0; subband < kSubbands; ++subband) {
        for (std::size_t i = 0; i < kSlots; ++i) {
            bySubband[i][subband] = lines[subband * kSlots + i];
        }
    }
    std::array<SubbandSamples, kSpan> span;
    combineRows(transformOf(granule.blockType).data(), bySubband, span);
    // The flag also counts for start and stop blocks: their lowest two subbands take the normal
    // window too.
    if (mixedSubbands > 0) {
        std::array<SubbandSamples, kSpan> normal;
        combineRows(transformOf(BlockType::Normal).data(), bySubband, normal);
        for (std::size_t i = 0; i < kSpan; ++i) {
            std::copy_n(normal[i].begin(), mixedSubbands, span[i].begin());
        }
    }

    for (std::size_t slot = 0; slot < kSlots; ++slot) {
        // The polyphase filter mirrors the odd subbands; negating their odd slots undoes that.
        const double sign = slot % 2 ? -1 : 1;
        for (std::size_t even = 0; even < kSubbands; even += 2) {
            slots[slot][even] = span[slot][even] + _overlap[slot][even];
            slots[slot][even + 1] = sign * (span[slot][even + 1] + _overlap[slot][even + 1]);
        }
        // Only now may the old overlap go, as the sums above have used it.
        _overlap[slot] = span[kSlots + slot];
    }
}

}  // namespace quarnel::codecs::mpeg2
