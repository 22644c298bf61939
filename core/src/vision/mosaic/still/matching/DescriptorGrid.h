#pragma once

#include <array>
#include <span>
#include <vector>

#include "libs/imagecore/features/tic_keypoint.h"

namespace quarnel::vision::sim {

/// Stands for the distance to nothing.
inline constexpr int kNoDistance = 100'000'000;

/// The least squared distance between a descriptor of each.
int featureDistance(const tic_feature& a, const tic_feature& b);

/// Finds similar descriptors quickly, by comparing only those whose first three components (the
/// strongest principal components) are near. A crowded cell keeps its first 16.
class DescriptorGrid {
public:
    struct Neighbours {
        /// The nearest feature; -1 unless there is a second one.
        int index = -1;
        /// Squared distances to it and to the nearest other feature.
        int best = kNoDistance;
        int second = kNoDistance;

        void consider(int feature, int distance);
    };

    /// Copies the descriptors of the features that `indices` name.
    DescriptorGrid(std::span<const tic_feature> features, std::span<const int> indices);

    Neighbours findBestTwo(const tic_feature& feature) const;

private:
    struct Entry {
        tic_descriptor descriptor;
        int feature;
    };

    void measureSpread(std::span<const Entry> entries);
    /// Not limited to the grid.
    std::array<int, 3> binsOf(const tic_descriptor& descriptor) const;
    void search(const tic_descriptor& descriptor, Neighbours& nearest) const;

    std::array<float, 3> _means{};
    std::array<float, 3> _cellWidths{};
    /// Cell after cell, with the third component changing fastest.
    std::vector<tic_descriptor> _descriptors;
    /// That they belong to.
    std::vector<int> _features;
    /// Into both; one for each cell, then the end.
    std::vector<int> _cellStarts;
};

}  // namespace quarnel::vision::sim
