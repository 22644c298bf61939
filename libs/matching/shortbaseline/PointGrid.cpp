/*
 * Sorts points into square cells, so that a rectangle query looks at a few cells instead of all
 * points. The constructor stores the points cell by cell in one array and notes where each cell
 * starts. `queryCells` copies whole cells, which may include points outside the rectangle, and
 * `query` then removes those.
 */
#include "libs/matching/shortbaseline/PointGrid.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace Tessel {

namespace {

struct Extent {
    float min;
    float max;
    float size;
};

Extent extentOf(const std::vector<GridPoint>& points, float GridPoint::*coordinate) {
    const auto [low, high] = std::ranges::minmax(points, {}, coordinate);
    const float size = high.*coordinate - low.*coordinate;
    // A single point or an axis-parallel line has no extent; 1 keeps the cell size finite.
    return {low.*coordinate, high.*coordinate, size > 0 ? size : 1};
}

}  // namespace

PointGrid::PointGrid(std::vector<GridPoint> points) {
    // One NaN or infinite coordinate makes the sum non-finite too, so one test covers both.
    std::erase_if(points, [](const GridPoint& p) { return !std::isfinite(p.x + p.y); });
    if (points.empty()) return;

    const Extent x = extentOf(points, &GridPoint::x), y = extentOf(points, &GridPoint::y);
    const float count = points.size();
    // Aims at about one point per cell: 100 points over 200 by 50 pixels give 0.1, hence 20 by 5
    // cells.
    const float cellsPerPixel = 1 / std::sqrt(x.size * y.size / count);
    // A very thin box would ask for more cells along its length than there are points.
    const auto cellsAlong = [&](const Extent& extent) {
        return int(std::fmin(std::fmax(std::ceil(extent.size * cellsPerPixel), 1), count));
    };
    _x = {x.min, x.max, cellsPerPixel, cellsAlong(x)};
    _y = {y.min, y.max, cellsPerPixel, cellsAlong(y)};

    // Counts go one slot late, so after summing, slot c is the start of cell c and slot c + 1 its
    // end: counts 2, 0, 3 become 0, 2, 2, 5.
    _cellStarts.resize(_x.cells * _y.cells + 1);
    for (const GridPoint& point : points) ++_cellStarts[cellOf(point) + 1];
    std::partial_sum(_cellStarts.begin(), _cellStarts.end(), _cellStarts.begin());
    // A copy to advance while placing points; the starts themselves must stay for the queries.
    std::vector<int> next = _cellStarts;
    _points.resize(points.size());
    for (const GridPoint& point : points) _points[next[cellOf(point)]++] = point;
}

// Clamps to the grid, as the maximum itself and query bounds may fall past the last cell. The
// comparison precedes the conversion, because converting a float too large for an int is
// undefined.
int PointGrid::Axis::cellOf(float value) const {
    const float cell = (value - min) * cellsPerPixel;
    return cell >= cells ? cells - 1 : cell > 0 ? int(cell) : 0;
}

int PointGrid::cellOf(const GridPoint& point) const {
    return _x.cellOf(point.x) + _x.cells * _y.cellOf(point.y);
}

void PointGrid::query(float x0, float y0, float x1, float y1, std::vector<GridPoint>& found) const {
    queryCells(x0, y0, x1, y1, found);
    std::erase_if(found, [&](const GridPoint& p) {
        return !(x0 <= p.x && p.x <= x1 && y0 <= p.y && p.y <= y1);
    });
}

void PointGrid::queryCells(float x0, float y0, float x1, float y1,
                           std::vector<GridPoint>& found) const {
    found.clear();
    if (_points.empty() || !_x.meets(x0, x1) || !_y.meets(y0, y1)) return;
    for (int row = _y.cellOf(y0); row <= _y.cellOf(y1); ++row) {
        const int* starts = &_cellStarts[row * _x.cells];
        // The cells of a row lie next to each other, so one insertion takes them all. The extra
        // last slot makes the `+ 1` valid even for the final cell.
        found.insert(found.end(), _points.begin() + starts[_x.cellOf(x0)],
                     _points.begin() + starts[_x.cellOf(x1) + 1]);
    }
}

}  // namespace Tessel
