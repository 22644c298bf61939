#include "core/src/vision/features/corners/AdaptiveSuppression.h"

#include <algorithm>
#include <functional>

namespace quarnel::vision {
namespace {

/// How many times stronger a candidate must be to suppress another.
constexpr double kClearlyStronger = 1.2;
/// The squared distance from which on it no longer does.
constexpr double kReach = 10000;
constexpr double kCellShareOfWidth = 0.05;

/// The candidates by square cells, each cell's strongest first.
class Grid {
public:
    Grid(const std::vector<CornerCandidate>& candidates, const Size& size)
        : _side(1 + static_cast<int>(kCellShareOfWidth * size.getWidth())),
          _columns((size.getWidth() + _side - 1) / _side),
          _rows((size.getHeight() + _side - 1) / _side),
          _cells(static_cast<std::size_t>(_columns) * _rows) {
        for (const CornerCandidate& candidate : candidates) {
            _cells[candidate.y / _side * _columns + candidate.x / _side].push_back(candidate);
        }
        for (auto& cell : _cells) std::ranges::sort(cell, std::greater(), &CornerCandidate::value);
    }

    /// Looks only into the neighbouring cells. A candidate that nothing there suppresses is ranked
    /// by its strength.
    double squaredSuppressionRadius(const CornerCandidate& candidate) const {
        const int column = candidate.x / _side;
        const int row = candidate.y / _side;
        const double bar = kClearlyStronger * candidate.value;
        double nearest = kReach;
        for (int y = std::max(row - 1, 0); y < std::min(row + 2, _rows); ++y) {
            for (int x = std::max(column - 1, 0); x < std::min(column + 2, _columns); ++x) {
                for (const CornerCandidate& other : _cells[y * _columns + x]) {
                    if (other.value <= bar) break;
                    const double dx = other.x - candidate.x;
                    const double dy = other.y - candidate.y;
                    nearest = std::min(nearest, dx * dx + dy * dy);
                }
            }
        }
        return nearest < kReach ? nearest : kReach * bar;
    }

private:
    int _side;
    int _columns;
    int _rows;
    std::vector<std::vector<CornerCandidate>> _cells;
};

}  // namespace

std::vector<CornerCandidate> rankByIsolation(const std::vector<CornerCandidate>& candidates,
                                             const Size& regionSize) {
    const Grid grid(candidates, regionSize);
    std::vector<CornerCandidate> ranked = candidates;
    for (CornerCandidate& candidate : ranked) {
        candidate.value = grid.squaredSuppressionRadius(candidate);
    }
    std::ranges::stable_sort(ranked, std::greater(), &CornerCandidate::value);
    return ranked;
}

}  // namespace quarnel::vision
