#include "core/src/codecs/mpeg2/audio/HybridFilter.h"

#include "core/src/codecs/mpeg2/audio/CosineTransform.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kSlots = HybridFilter::kSlots;

/// The inverse MDCT of a subband spans two granules.
using Block = std::array<double, 2 * kSlots>;

double sineWindow(std::size_t i, std::size_t length) {
    return std::sin(std::numbers::pi * (i + 0.5) / length);
}

/// By block type. That of a short block fills the first 12 values.
const Block& windowOf(BlockType type) {
    static const auto windows = [] {
        std::array<Block, 4> byType{};
        auto& [normal, start, shortWindow, stop] = byType;
        for (std::size_t i = 0; i < 36; ++i) normal[i] = sineWindow(i, 36);
        for (std::size_t i = 0; i < 12; ++i) shortWindow[i] = sineWindow(i, 12);
        std::copy_n(&normal[0], 18, &start[0]);
        std::fill_n(&start[18], 6, 1.0);
        std::copy_n(&shortWindow[6], 6, &start[24]);
        std::ranges::reverse_copy(start, stop.begin());
        return byType;
    }();
    return windows[static_cast<int>(type)];
}

/// The 36 values of the inverse MDCT are the 18 of a DCT-IV, each used twice.
Block transformLong(const double* lines, BlockType type) {
    static const CosineTransform<kSlots> dct(2, 1, 72);
    const auto values = dct(lines);
    const Block& window = windowOf(type);
    Block block;
    for (std::size_t i = 0; i < 9; ++i) block[i] = window[i] * values[i + 9];
    for (std::size_t i = 9; i < 27; ++i) block[i] = window[i] * -values[26 - i];
    for (std::size_t i = 27; i < 36; ++i) block[i] = window[i] * -values[i - 27];
    return block;
}

Block transformShort(const double* lines) {
    static const CosineTransform<6, 12> imdct(2, 7, 24);
    const Block& window = windowOf(BlockType::Short);
    Block block{};
    for (std::size_t w = 0; w < kShortWindows; ++w) {
        const auto values = imdct(lines + w, kShortWindows);
        for (std::size_t i = 0; i < values.size(); ++i)
            block[6 * (w + 1) + i] += window[i] * values[i];
    }
    return block;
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
        double cs;
        double ca;
    };
    // ISO/IEC 11172-3 table 3-B.9.
    static const Butterfly butterflies[] = {-0.6,   -0.535, -0.33,   -0.185,
                                            -0.095, -0.041, -0.0142, -0.0037};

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

std::size_t countSoundingSubbands(const Spectrum& lines) {
    const auto last = std::find_if(lines.rbegin(), lines.rend(), [](double x) { return x != 0; });
    return (lines.rend() - last + kSlots - 1) / kSlots;
}

}  // namespace

void HybridFilter::transform(const Granule& granule, Spectrum& lines, Slots& slots) {
    const std::size_t mixedSubbands = granule.mixedBlock ? kMixedLongLines / kSlots : 0;
    const bool isShort = granule.blockType == BlockType::Short;
    if (isShort) interleaveShortBands(granule, lines);
    reduceAliasing(lines, isShort ? mixedSubbands : kSubbands);

    const std::size_t sounding = countSoundingSubbands(lines);
    for (std::size_t subband = 0; subband < kSubbands; ++subband) {
        const double* own = &lines[subband * kSlots];
        const BlockType type = subband < mixedSubbands ? BlockType::Normal : granule.blockType;
        const Block block = subband >= sounding        ? Block{}
                            : type == BlockType::Short ? transformShort(own)
                                                       : transformLong(own, type);

        // The polyphase filter mirrors the odd subbands; negating their odd slots undoes that.
        const double signs[] = {1.0, subband % 2 ? -1.0 : 1.0};
        for (std::size_t slot = 0; slot < kSlots; ++slot) {
            slots[slot][subband] = signs[slot % 2] * (block[slot] + _overlap[subband][slot]);
            _overlap[subband][slot] = block[kSlots + slot];
        }
    }
}

}  // namespace quarnel::codecs::mpeg2
