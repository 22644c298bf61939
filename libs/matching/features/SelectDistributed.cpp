/*
 * Thins out corner candidates so that they cover a region evenly. The counts decide the grid, the
 * candidates are dealt into its cells, and one quota for all cells rises until enough would be
 * taken. Each cell then gives its strongest up to that quota.
 */
#include "libs/matching/features/SelectDistributed.h"

#include <algorithm>

namespace Tessel {

namespace {

using Cell = std::vector<tic_corner_candidate>;

constexpr int kMaxCandidatesForOneCell = 50;
constexpr int kMaxStartingQuota = 10;

struct Grid {
    int columns = 1;
    int rows = 1;

    int cells() const { return columns * rows; }
};

Grid gridFor(int candidates, int target) {
    Grid grid;
    // Columns grow first, then rows. With over 50 candidates, a target of 100 goes through 3x3,
    // where 100 / 9 is still 11, and stops at 4x3 with 8.
    while (candidates > kMaxCandidatesForOneCell && target / grid.cells() > kMaxStartingQuota) {
        ++(grid.columns == grid.rows ? grid.columns : grid.rows);
    }
    return grid;
}

int binOf(float position, int size, int bins) {
    // The clamp puts a position on the far edge, such as 640 of 640, into the last bin.
    return std::clamp(int(position * (1 / (float(size) / bins))), 0, bins - 1);
}

int totalWithQuota(const std::vector<Cell>& cells, int quota) {
    int total = 0;
    for (const Cell& cell : cells) total += std::min<int>(cell.size(), quota);
    return total;
}

}  // namespace

std::vector<tic_corner_candidate> selectDistributed(
    const std::vector<tic_corner_candidate>& candidates, int width, int height, int target) {
    // No region holds more corners than pixels, and a larger target would only swell the grid.
    target = std::min<std::int64_t>(target, std::int64_t{width} * height);
    if (target <= 0) return {};
    const Grid grid = gridFor(candidates.size(), target);
    std::vector<Cell> cells(grid.cells());
    for (const tic_corner_candidate& candidate : candidates) {
        const int column = binOf(candidate.x, width, grid.columns);
        cells[column + grid.columns * binOf(candidate.y, height, grid.rows)].push_back(candidate);
    }

    // Rounded down, so it may start short. The loop ends at the latest when the quota reaches the
    // fullest cell's size, as the total is then all candidates.
    int quota = target / grid.cells();
    while (totalWithQuota(cells, quota) < std::min<int>(candidates.size(), target)) ++quota;

    std::vector<tic_corner_candidate> selected;
    for (Cell& cell : cells) {
        const auto end = cell.begin() + std::min<int>(cell.size(), quota);
        std::ranges::partial_sort(cell, end, std::greater(), &tic_corner_candidate::response);
        selected.insert(selected.end(), cell.begin(), end);
    }
    return selected;
}

}  // namespace Tessel
