#include "core/src/vision/features/corners/AdaptiveSuppression.h"

#include <algorithm>
#include <functional>

#include "libs/imagecore/features/tic_suppression.h"

namespace quarnel::vision {
namespace {

/// How many times stronger a candidate must be to suppress another.
constexpr double kClearlyStronger = 1.2;
/// The squared distance from which on it no longer does.
constexpr double kReach = 10000;
constexpr double kCellShareOfWidth = 0.05;

}  // namespace

std::vector<CornerCandidate> rankByIsolation(const std::vector<CornerCandidate>& candidates,
                                             const Size& regionSize) {
    const int side = 1 + static_cast<int>(kCellShareOfWidth * regionSize.getWidth());
    std::vector<tic_rival> rivals;
    for (const auto& [value, x, y] : candidates) {
        rivals.push_back({x, y, x / side, y / side, value, kClearlyStronger * value});
    }
    const std::vector<double> distances = tic_suppression_distances(rivals, kReach);

    // A candidate that nothing suppresses is ranked by its strength.
    std::vector<CornerCandidate> ranked = candidates;
    for (std::size_t i = 0; i < ranked.size(); ++i) {
        ranked[i].value = distances[i] < kReach ? distances[i] : kReach * rivals[i].bar;
    }
    std::ranges::stable_sort(ranked, std::greater(), &CornerCandidate::value);
    return ranked;
}

}  // namespace quarnel::vision
