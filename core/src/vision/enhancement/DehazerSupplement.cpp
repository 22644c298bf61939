/*
 * Measures haze in the pixels that take part and removes it row by row. `forEachPixel` applies the
 * mask for the other methods. The row minima come first, the caller picks rows from them for the
 * haze colour, and `dehazeImage` then uses that colour with a transmission for each row.
 */
#include "core/src/vision/enhancement/DehazerSupplement.h"

#include <algorithm>

#include "core/src/vision/enhancement/Frames.h"

namespace quarnel::vision {
namespace {

using namespace enhancement;

constexpr int kChannels = 3;
/// Pixels by level.
using Counts = std::array<std::uint64_t, 256>;

/// A row has more pixels than there are levels, so a table is cheaper than arithmetic on each.
LookupTable restoringTable(float haze, float gain) {
    LookupTable table;
    for (int level = 0; level < 256; ++level) {
        // Stretches the distance to the haze level by `gain`. With haze 200 and gain 2, level 150
        // becomes 100, level 200 stays, and level 90 gives -20, which is clamped to 0.
        const float restored = (static_cast<float>(level) - haze) * gain + haze;
        table[level] = std::clamp(static_cast<int>(restored + 0.5F), 0, 255);
    }
    return table;
}

/// The lowest of the top levels that it takes to hold more than `pixels`.
int bottomOfBrightest(const Counts& counts, std::uint64_t pixels) {
    int level = 255;
    // Ends only if the counts add up to more than `pixels`. With a limit of 10 and counts of 3, 5
    // and 4 at levels 255, 254 and 253, the sum reaches 12 at 253.
    for (std::uint64_t held = counts[level]; held <= pixels; held += counts[level]) --level;
    return level;
}

}  // namespace

template <typename Visit>
void DehazerSupplement::forEachPixel(unsigned int y, Visit visit) const {
    const std::size_t width = _region.getWidth();
    const std::size_t bytes = _frame.getBytesPerPixel();
    if (!_mask) {
        for (std::size_t x = 0; x < width; ++x) visit(x * bytes);
        return;
    }
    const std::uint8_t* marks = regionRow(_mask->getImage(), _region, y);
    for (std::size_t x = 0; x < width; ++x) {
        if (marks[x] > 128) visit(x * bytes);
    }
}

std::vector<DehazerSupplement::Color> DehazerSupplement::calculateRowMinima() const {
    // One above the highest byte value, so it can only remain where no pixel was visited.
    constexpr int kNone = 256;
    std::vector<Color> minima(_region.getHeight());
    for (unsigned int y = 0; y < minima.size(); ++y) {
        const std::uint8_t* row = regionRow(_frame, _region, y);
        int least[kChannels] = {kNone, kNone, kNone};
        forEachPixel(y, [&](std::size_t i) {
            for (int c = 0; c < kChannels; ++c) least[c] = std::min<int>(least[c], row[i + c]);
        });
        for (int c = 0; c < kChannels; ++c) minima[y][c] = least[c] == kNone ? -1 : least[c];
    }
    return minima;
}

DehazerSupplement::Color DehazerSupplement::calculateHazeColor(
    const std::vector<bool>& rowMask) const {
    Counts counts[kChannels] = {};
    std::uint64_t pixels = 0;
    for (unsigned int y = 0; y < rowMask.size(); ++y) {
        if (!rowMask[y]) continue;
        const std::uint8_t* row = regionRow(_frame, _region, y);
        forEachPixel(y, [&](std::size_t i) {
            for (int c = 0; c < kChannels; ++c) ++counts[c][row[i + c]];
            ++pixels;
        });
    }
    Color haze;
    for (int c = 0; c < kChannels; ++c) {
        // Below 100 pixels the limit is 0, which gives the brightest level present. The limit is
        // always less than `pixels`, so the search ends.
        haze[c] = pixels > 0 ? static_cast<float>(bottomOfBrightest(counts[c], pixels / 100)) : 255;
    }
    return haze;
}

bool DehazerSupplement::dehazeImage(Image& output, const Matrix<float>& transmission,
                                    const Color& haze) const {
    // The copy supplies alpha and the pixels that take no part. The loop below then changes
    // colours in place.
    if (!_frame.copy(output)) return false;
    for (unsigned int y = 0; y < _region.getHeight(); ++y) {
        // Transmission is indexed by the frame's row, not the region's, and must not be 0.
        const float gain = 1 / transmission(_region.getY() + y, 0);
        LookupTable tables[kChannels];
        for (int c = 0; c < kChannels; ++c) tables[c] = restoringTable(haze[c], gain);
        std::uint8_t* row = regionRow(output, _region, y);
        forEachPixel(y, [&](std::size_t i) {
            for (int c = 0; c < kChannels; ++c) row[i + c] = tables[c][row[i + c]];
        });
    }
    return true;
}

}  // namespace quarnel::vision
