/*
 * Finds the two nearest features by looking only at a small block of a three-dimensional grid
 * instead of at all descriptors. The constructor measures the spread of the first three
 * components, sorts the descriptors into cells and lays the cells end to end. `findBestTwo` then
 * runs `search` for each descriptor of a feature, and `consider` merges what they find into one
 * answer. The search is approximate: a neighbour outside the block, or one that a full cell turned
 * away, is missed.
 */
#include "core/src/vision/mosaic/still/matching/DescriptorGrid.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "core/src/vision/mosaic/still/matching/DescriptorDistances.h"

namespace quarnel::vision::sim {
namespace {

constexpr int kBins = 16;
constexpr int kCellCapacity = 16;
// Bins on either side of the descriptor's own, so a search covers up to 5 x 5 x 5 of the 4096
// cells.
constexpr int kReach = 2;
// The grid reaches three standard deviations to each side of the mean, which makes a bin 6 / 16 =
// 0.375 deviations wide.
constexpr double kDeviationsSpanned = 6;

// Cell (1, 2, 3) is (1 * 16 + 2) * 16 + 3 = 291.
int cellOf(int a, int b, int c) {
    return (a * kBins + b) * kBins + c;
}

int limited(int bin) {
    return std::clamp(bin, 0, kBins - 1);
}

std::span<const tic_descriptor> descriptorsOf(const tic_feature& feature) {
    return std::span(feature.descriptors).first(feature.n_orientations);
}

}  // namespace

// Stays at `kNoDistance` when either feature has no descriptor.
int featureDistance(const tic_feature& a, const tic_feature& b) {
    int least = kNoDistance;
    std::array<int, tic_max_orientations> distances;
    for (const tic_descriptor& descriptor : descriptorsOf(a)) {
        measureDistances(descriptor, descriptorsOf(b), distances.data());
        for (int i = 0; i < b.n_orientations; ++i) least = std::min(least, distances[i]);
    }
    return least;
}

DescriptorGrid::DescriptorGrid(std::span<const tic_feature> features, std::span<const int> indices)
    : _cellStarts(kBins * kBins * kBins + 1) {
    std::vector<Entry> entries;
    for (const int index : indices) {
        for (const tic_descriptor& descriptor : descriptorsOf(features[index])) {
            entries.push_back({descriptor, index});
        }
    }
    // Has to come first, since `binsOf` divides by the widths set here.
    measureSpread(entries);

    std::vector<std::pair<int, const Entry*>> placed;
    for (const Entry& entry : entries) {
        const auto [a, b, c] = binsOf(entry.descriptor);
        const int cell = cellOf(limited(a), limited(b), limited(c));
        // Counts sit one place after their cell, so that the sum at the end turns them into
        // starts: 0, 2, 0, 3 becomes 0, 2, 2, 5.
        if (_cellStarts[cell + 1] == kCellCapacity) continue;
        ++_cellStarts[cell + 1];
        placed.emplace_back(cell, &entry);
    }
    // Within a cell the addresses decide, which keeps the order of `entries`; that vector must not
    // grow any more.
    std::ranges::sort(placed);
    for (const auto& [cell, entry] : placed) {
        _descriptors.push_back(entry->descriptor);
        _features.push_back(entry->feature);
    }
    std::partial_sum(_cellStarts.begin(), _cellStarts.end(), _cellStarts.begin());
}

void DescriptorGrid::measureSpread(std::span<const Entry> entries) {
    const double count = std::max(static_cast<double>(entries.size()), 1.0);
    for (int c = 0; c < 3; ++c) {
        double sum = 0, squares = 0;
        for (const Entry& entry : entries) {
            sum += entry.descriptor[c];
            squares += entry.descriptor[c] * entry.descriptor[c];
        }
        const double mean = sum / count, variance = squares / count - mean * mean;
        _means[c] = static_cast<float>(mean);
        // The floor keeps the width above zero when a component is the same everywhere or rounding
        // makes the variance negative.
        _cellWidths[c] =
            static_cast<float>(std::sqrt(std::max(variance, 1e-6)) * kDeviationsSpanned / kBins);
    }
}

std::array<int, 3> DescriptorGrid::binsOf(const tic_descriptor& descriptor) const {
    const auto bin = [&](int c) {
        // One deviation above the mean gives 1 / 0.375 + 8 = 10.67, so bin 10.
        return static_cast<int>((descriptor[c] - _means[c]) / _cellWidths[c] + kBins / 2);
    };
    return {bin(0), bin(1), bin(2)};
}

void DescriptorGrid::search(const tic_descriptor& descriptor, Neighbours& nearest) const {
    std::array<int, 3> low = binsOf(descriptor), high = low;
    for (int c = 0; c < 3; ++c) {
        low[c] = std::max(low[c] - kReach, 0);
        high[c] = std::min(high[c] + kReach, kBins - 1);
        // A descriptor in bin 20 would need bins 18 to 15, so it has no neighbours; one in bin 17
        // still sees bin 15.
        if (low[c] > high[c]) return;
    }
    std::array<int, kCellCapacity*(2 * kReach + 1)> distances;
    for (int a = low[0]; a <= high[0]; ++a) {
        for (int b = low[1]; b <= high[1]; ++b) {
            const int begin = _cellStarts[cellOf(a, b, low[2])];
            // The third component changes fastest, so up to five cells form one run of at most 80
            // descriptors, which fits `distances`.
            const int end = _cellStarts[cellOf(a, b, high[2]) + 1];
            measureDistances(descriptor, std::span(_descriptors).subspan(begin, end - begin),
                             distances.data());
            for (int i = begin; i < end; ++i) nearest.consider(_features[i], distances[i - begin]);
        }
    }
}

void DescriptorGrid::Neighbours::consider(int feature, int distance) {
    // Another descriptor of the best feature must not become the second. After feature 7 at 50 and
    // again at 40, `second` is still empty; feature 9 at 30 then makes 7 the second, at 40.
    const bool isOther = feature != index;
    if (distance < best) {
        *this = {feature, distance, isOther ? best : second};
    } else if (distance < second && isOther) {
        second = distance;
    }
}

DescriptorGrid::Neighbours DescriptorGrid::findBestTwo(const tic_feature& feature) const {
    Neighbours nearest;
    for (const tic_descriptor& descriptor : descriptorsOf(feature)) search(descriptor, nearest);
    return nearest.second < kNoDistance ? nearest : Neighbours{};
}

}  // namespace quarnel::vision::sim
