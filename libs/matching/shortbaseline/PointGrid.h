#pragma once

#include <vector>

namespace Tessel {

struct GridPoint {
    int index = 0;  ///< The feature's index in its set.
    float x = 0;
    float y = 0;
    int flag = 0;  ///< A mark of the caller's.
};

/// Finds which of a fixed set of points lie in a rectangle. Its square cells hold one point on
/// average. Points that are not finite are never found.
class PointGrid {
public:
    explicit PointGrid(std::vector<GridPoint> points);

    /// The points with x0 <= x <= x1 and y0 <= y <= y1, cell by cell.
    void query(float x0, float y0, float x1, float y1, std::vector<GridPoint>& found) const;
    /// All points of the cells that the rectangle touches.
    void queryCells(float x0, float y0, float x1, float y1, std::vector<GridPoint>& found) const;

private:
    struct Axis {
        float min = 0;
        float max = 0;
        float cellsPerPixel = 0;
        int cells = 0;

        bool meets(float from, float to) const { return from <= to && from <= max && to >= min; }
        int cellOf(float value) const;
    };

    int cellOf(const GridPoint& point) const;

    Axis _x;
    Axis _y;
    std::vector<int> _cellStarts;  ///< Into `_points`, row by row, with one more for the end.
    std::vector<GridPoint> _points;
};

}  // namespace Tessel
