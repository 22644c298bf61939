/*
 * Reduces 16-bit samples to bytes in two passes over the picture. The first counts how often each
 * sample value occurs, separately for colours and alpha, and from these counts come the levels
 * that map samples to bytes. The second looks every sample up in a table made from the levels. No
 * byte can be written before the first pass ends, and the picture's `row` is called twice for each
 * row, so it must give the same samples both times.
 */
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

// With a sign, 0x8000 becomes 0 and 0xC000 becomes 16384. The conversion to double comes before
// the subtraction, which would wrap around in unsigned arithmetic.
double valueOf(std::uint32_t sample, bool isSigned) {
    return isSigned ? static_cast<double>(sample) - kValues / 2 : sample;
}

/// Beside edges, ripples go beyond black and white: by more than a sixteenth of the range in one
/// sample of 200 at most.
std::size_t mostRipples(const Histogram& histogram) {
    // One in 200 samples: 5000 of a million. The typed zero makes the sum run in size_t and not in
    // int.
    return std::accumulate(histogram.begin(), histogram.end(), std::size_t{0}) / 200;
}

// Goes down from the greatest sample until more than the permitted share lies at or above the
// current one.
double withoutRipples(const Histogram& histogram, bool isSigned) {
    const std::size_t most = mostRipples(histogram);
    std::size_t beyond = 0;
    std::uint32_t sample = kValues - 1;
    while (sample > 0 && (beyond += histogram[sample]) <= most) --sample;
    // That sample may still be white plus a sixteenth, or 17/16 of white: 34816 leads to a white
    // of 32768.
    return valueOf(sample, isSigned) * 16 / 17;
}

/// Whether a picture with a sign has no use for it.
bool isPositive(const Histogram& histogram) {
    // The samples before this one are negative. If they are few enough to be ripples, the range
    // can start at zero.
    const auto zero = histogram.begin() + kValues / 2;
    return std::accumulate(histogram.begin(), zero, std::size_t{0}) <= mostRipples(histogram);
}

SampleRange rangeOf(const Histogram& histogram, bool isSigned, bool hasRipples) {
    SampleRange range;
    constexpr std::uint32_t kLowest = 0;  // With a sign, it stands for a place without a value.
    const bool isAboveZero = isSigned && hasRipples && isPositive(histogram);
    // Starts at 32768 when negative samples count as ripples, at 1 for other signed pictures to
    // pass over the place without a value, and at 0 for unsigned ones.
    const std::uint32_t first = isAboveZero ? kValues / 2 : kLowest + isSigned;
    for (std::uint32_t sample = first; sample < kValues; ++sample) {
        if (histogram[sample] == 0) continue;
        isSigned ? range.add(valueOf(sample, true)) : range.addUnsigned(sample, kBits);
    }
    if (hasRipples) range.limitTo(withoutRipples(histogram, isSigned), kBits);
    return range;
}

/// PNG wants samples scaled up from their significant bits, which sets them steps apart. Some
/// writers leave them as they are.
bool isScaledUp(const Histogram& histogram, unsigned int significantBits) {
    // With 12 significant bits, scaled samples lie at least 16 apart. If both 32 and 40 occur, the
    // samples cannot have been scaled.
    const std::uint32_t step = 1U << (kBits - significantBits);
    std::uint32_t next = 0;  // that a scaled sample may have
    for (std::uint32_t value = 0; value < kValues; ++value) {
        if (histogram[value] == 0) continue;
        if (value < next) return false;
        next = value + step;
    }
    return true;
}

PictureLevels levelsOf(const DeepRows& picture, const Histogram& colors, const Histogram& alpha) {
    const auto& [width, height, channels, row, isSigned, hasRipples, significantBits] = picture;
    const SampleRange range = rangeOf(colors, isSigned, hasRipples);
    // With all 16 bits significant, nothing is known about white, so the samples that occur
    // decide.
    if (significantBits == kBits) {
        return {range, rangeOf(alpha, false, false), channels <= 2 || isSigned,
                isSigned ? SampleKind::Signed : SampleKind::Unsigned, kBits};
    }
    // A sample of 4096 or more cannot be a plain 12-bit value, so it settles the question;
    // otherwise the gaps between values do. Ripples rule scaling out here.
    const bool isScaled = !hasRipples && (range.greatest >= 1 << significantBits ||
                                          isScaledUp(colors, significantBits));
    return {{}, {}, false, SampleKind::Unsigned, isScaled ? kBits : significantBits};
}

// Evaluates the levels once for each of the 65536 possible samples, however large the picture is.
std::unique_ptr<ByteOfSample> tabulate(const GreyLevels& levels, bool isSigned) {
    auto table = std::make_unique<ByteOfSample>();
    for (std::uint32_t sample = 0; sample < kValues; ++sample) {
        (*table)[sample] = levels(valueOf(sample, isSigned));
    }
    return table;
}

}  // namespace

void reduceToBytes(const DeepRows& picture,
                   const std::function<std::uint8_t*(unsigned int)>& target) {
    const auto& [width, height, channels, row, isSigned, hasRipples, significantBits] = picture;
    // Two or four channels end with alpha; one or three have none.
    const bool hasAlpha = channels % 2 == 0;
    const unsigned int colors = channels - hasAlpha;
    // On the heap because of their size, 512 KiB each where size_t has 8 bytes. make_unique sets
    // the counts to zero.
    const auto colorCounts = std::make_unique<Histogram>();
    const auto alphaCounts = std::make_unique<Histogram>();
    for (unsigned int y = 0; y < height; ++y) {
        const std::uint16_t* sample = row(y);
        for (std::size_t x = 0; x < width; ++x) {
            for (unsigned int i = 0; i < colors; ++i) ++(*colorCounts)[*sample++];
            if (hasAlpha) ++(*alphaCounts)[*sample++];
        }
    }

    const PictureLevels levels = levelsOf(picture, *colorCounts, *alphaCounts);
    const auto colorBytes = tabulate(levels.colors, isSigned);
    // Alpha is unsigned even where the colours have a sign.
    const auto alphaBytes = tabulate(levels.alpha, false);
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
