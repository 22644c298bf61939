#include "core/src/image/files/DeepRows.h"

#include <array>
#include <memory>
#include <numeric>

#include "core/src/image/files/GreyLevels.h"

namespace quarnel::imagefiles {
namespace {

constexpr unsigned int kBits = 16;

constexpr std::size_t kValues = 1 << kBits;
using ByteOfSample = std::array<std::uint8_t, kValues>;
using Histogram = std::array<std::size_t, kValues>;

/// Beside bright edges, ripples exceed white: by more than a sixteenth in one sample of 200 at
/// most.
double withoutRipples(const Histogram& histogram) {
    const std::size_t total = std::accumulate(histogram.begin(), histogram.end(), std::size_t{0});
    std::size_t beyond = 0;
    std::size_t value = kValues - 1;
    while (value > 0 && (beyond += histogram[value]) <= total / 200) --value;
    return static_cast<double>(value) * 16 / 17;
}

SampleRange rangeOf(const Histogram& histogram, bool hasRipples) {
    SampleRange range;
    for (std::uint32_t value = 0; value < kValues; ++value) {
        if (histogram[value] > 0) range.addUnsigned(value, kBits);
    }
    if (hasRipples) range.limitTo(withoutRipples(histogram), kBits);
    return range;
}

std::unique_ptr<ByteOfSample> tabulate(const GreyLevels& levels) {
    auto table = std::make_unique<ByteOfSample>();
    for (std::size_t sample = 0; sample < table->size(); ++sample) {
        (*table)[sample] = levels(static_cast<double>(sample));
    }
    return table;
}

}  // namespace

void reduceToBytes(const DeepRows& picture,
                   const std::function<std::uint8_t*(unsigned int)>& target) {
    const auto& [width, height, channels, row, hasRipples, significantBits] = picture;
    const bool hasAlpha = channels % 2 == 0;
    const unsigned int colors = channels - hasAlpha;
    const auto colorCounts = std::make_unique<Histogram>();
    const auto alphaCounts = std::make_unique<Histogram>();
    for (unsigned int y = 0; y < height; ++y) {
        const std::uint16_t* sample = row(y);
        for (std::size_t x = 0; x < width; ++x) {
            for (unsigned int i = 0; i < colors; ++i) ++(*colorCounts)[*sample++];
            if (hasAlpha) ++(*alphaCounts)[*sample++];
        }
    }

    const SampleRange range = rangeOf(*colorCounts, hasRipples);
    // Samples beyond the stated bits have been scaled up, as PNG wants it.
    const bool isScaled = !hasRipples && range.greatest >= 1 << significantBits;
    const PictureLevels levels =
        significantBits < kBits
            ? PictureLevels({}, {}, false, SampleKind::Unsigned, isScaled ? kBits : significantBits)
            : PictureLevels(range, rangeOf(*alphaCounts, false), colors == 1, SampleKind::Unsigned,
                            kBits);
    const auto colorBytes = tabulate(levels.colors);
    const auto alphaBytes = tabulate(levels.alpha);
    for (unsigned int y = 0; y < height; ++y) {
        const std::uint16_t* sample = row(y);
        std::uint8_t* byte = target(y);
        for (std::size_t x = 0; x < width; ++x) {
            for (unsigned int i = 0; i < colors; ++i) *byte++ = (*colorBytes)[*sample++];
            if (hasAlpha) *byte++ = (*alphaBytes)[*sample++];
        }
    }
}

}  // namespace quarnel::imagefiles
