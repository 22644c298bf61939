/*
 * Sorts point indices into square cells so that neighbours can be gathered from nine cells instead
 * of from all points. The constructor fixes the origin, the cell size and the dimensions from the
 * bounding box, and the grid never grows afterwards. Storing and looking up share `locate`, so a
 * position is filed and sought by the same arithmetic. Only indices are kept, so a query yields
 * candidates whose distances are still untested.
 */
#include "libs/imagecore/features/tic_space_buckets.h"

#include <cmath>
#include <numeric>

#include "libs/checks/Check.h"
#include "libs/imagecore/tic_truncate.h"

namespace {

std::vector<int> all_indices(std::size_t count) {
    std::vector<int> indices(count);
    std::iota(indices.begin(), indices.end(), 0);
    return indices;
}

/// Doubles the cells' size until there are few enough. One stray point far from the others would
/// otherwise ask for more cells than memory holds.
float affordable_cell_size(const tic_space_buckets::point& extent, float cell_size) {
    // The 2 allows for the margin cells at both ends. An extent of 100000 x 100000 with cells of
    // 10 would need 10002 x 10002 cells, so the size doubles to 20, 40 and then 80, where 1252 x
    // 1252 fit.
    constexpr float kMostCells = 1 << 22;
    while ((extent.array() / cell_size + 2).prod() > kMostCells) cell_size *= 2;
    return cell_size;
}

}  // namespace

tic_space_buckets::tic_space_buckets(const std::vector<point>& points, float cell_size)
    : tic_space_buckets(points, all_indices(points.size()), cell_size) {}

tic_space_buckets::tic_space_buckets(const std::vector<point>& points,
                                     const std::vector<int>& indices, float cell_size) {
    // Returning early leaves `buckets_` empty, which `store` and `query` take as a grid without
    // cells.
    if (points.empty() || indices.empty() || !QUARNEL_CHECK(cell_size > 0)) return;
    point low = points.at(indices.front()), high = low;
    for (const int index : indices) {
        // `at` throws for an index out of range, so the unchecked accesses below can rely on the
        // list.
        if (!QUARNEL_CHECK(points.at(index).allFinite())) return;
        low = low.cwiseMin(points[index]);
        high = high.cwiseMax(points[index]);
    }
    // Must come before the margins and the scale, which have to use the enlarged size.
    cell_size = affordable_cell_size(high - low, cell_size);
    // With x from 8 to 24 and cells of 8, the grid spans 0 to 32 and has 4 columns. The points
    // fall in columns 1 and 3.
    x0_ = low.x() - cell_size;
    y0_ = low.y() - cell_size;
    x1_ = high.x() + cell_size;
    y1_ = high.y() + cell_size;
    cells_per_unit_ = 1 / cell_size;
    // Counted in double, so that a huge product is seen by the check before anything is narrowed
    // to int.
    const double columns = std::ceil((x1_ - x0_) * cells_per_unit_);
    const double rows = std::ceil((y1_ - y0_) * cells_per_unit_);
    if (!QUARNEL_CHECK(columns * rows >= 1 && std::isfinite(columns * rows))) return;
    nx_ = static_cast<int>(columns);
    ny_ = static_cast<int>(rows);
    buckets_.resize(nx_ * ny_);
    for (const int index : indices) store(points[index].x(), points[index].y(), index);
}

bool tic_space_buckets::check_covers(float x, float y) const {
    const bool across = QUARNEL_CHECK(x >= x0_ && x <= x1_);
    // `across` stands last so that the check of y runs even when x has failed.
    return QUARNEL_CHECK(y >= y0_ && y <= y1_) && across;
}

std::array<int, 2> tic_space_buckets::locate(float x, float y) const {
    return {tic_truncate((x - x0_) * cells_per_unit_), tic_truncate((y - y0_) * cells_per_unit_)};
}

void tic_space_buckets::store(float x, float y, int index) {
    // A grid without cells can still pass the cover test: with all its bounds at 0 it does so for
    // (0, 0).
    if (buckets_.empty()) return;
    // A position on the far edge of the grid belongs to its last cell.
    const auto [cx, cy] = locate(x, y);
    buckets_[std::min(cx, nx_ - 1) + std::min(cy, ny_ - 1) * nx_].push_back(index);
}

void tic_space_buckets::insert(float x, float y, int index) {
    if (check_covers(x, y)) store(x, y, index);
}

void tic_space_buckets::insert(const std::vector<float>& x, const std::vector<float>& y,
                               const std::vector<int>& idx) {
    const std::size_t N = static_cast<int>(x.size());
    if (!QUARNEL_CHECK(N == x.size()) || !QUARNEL_CHECK(N == y.size()) ||
        !QUARNEL_CHECK(N == idx.size())) {
        return;
    }
    for (std::size_t k = 0; k < N; ++k) {
        if (covers(x[k], y[k])) store(x[k], y[k], idx[k]);
    }
}

std::array<int, 2> tic_space_buckets::cell_of(float x, float y) const {
    // The check does not stop the lookup, so the cell returned may lie outside the grid. `bucket`
    // answers such a cell with an empty list.
    check_covers(x, y);
    return locate(x, y);
}

const std::vector<int>& tic_space_buckets::bucket(int cx, int cy) const {
    static const std::vector<int> kNone;
    return cx >= 0 && cx < nx_ && cy >= 0 && cy < ny_ ? buckets_[cx + cy * nx_] : kNone;
}

void tic_space_buckets::query(const point& position, std::vector<int>& indices) const {
    indices.clear();
    if (buckets_.empty() || !covers(position.x(), position.y())) return;
    const auto [cx, cy] = locate(position.x(), position.y());
    // Needs no clamping, since `bucket` is empty beyond the grid. On the far edge `cx` can equal
    // `nx_`, and `cx - 1` still reaches the last column.
    for (int row = cy - 1; row <= cy + 1; ++row) {
        for (int column = cx - 1; column <= cx + 1; ++column) {
            const std::vector<int>& cell = bucket(column, row);
            indices.insert(indices.end(), cell.begin(), cell.end());
        }
    }
}
