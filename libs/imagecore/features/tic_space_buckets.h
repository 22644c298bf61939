#pragma once

#include <array>
#include <vector>

#include "libs/numerics/tnl_matrix.h"

/// A grid of square cells that hold indices of points, for finding neighbours. It covers the
/// bounding box of the points that it is built from, and one cell more on every side.
class tic_space_buckets {
public:
    using point = tnl_vector_fixed<2, float>;

    /// Without points the grid has no cells. Nor has it after a failed check: for a cell size that
    /// is not positive or a point that is not finite. Cells are made larger where there would be
    /// more than about four million.
    tic_space_buckets(const std::vector<point>& points, float cell_size);
    /// Of the listed points alone.
    tic_space_buckets(const std::vector<point>& points, const std::vector<int>& indices,
                      float cell_size);

    /// A position outside the grid fails a check, and is not stored.
    void insert(float x, float y, int index);
    /// Lists of unequal length fail a check. Positions outside the grid are passed over.
    void insert(const std::vector<float>& x, const std::vector<float>& y,
                const std::vector<int>& idx);

    /// Column and row. A position outside the grid fails a check.
    std::array<int, 2> cell_of(float x, float y) const;
    /// Empty for a cell outside the grid.
    const std::vector<int>& bucket(int cx, int cy) const;

    /// The indices in the 3 x 3 cells around `position`, so all within one cell size and some more.
    /// None for a position outside the grid.
    void query(const point& position, std::vector<int>& indices) const;

private:
    bool covers(float x, float y) const { return x >= x0_ && x <= x1_ && y >= y0_ && y <= y1_; }
    bool check_covers(float x, float y) const;
    std::array<int, 2> locate(float x, float y) const;
    void store(float x, float y, int index);

    float x0_ = 0, y0_ = 0, x1_ = 0, y1_ = 0;
    float cells_per_unit_ = 0;
    int nx_ = 0, ny_ = 0;
    std::vector<std::vector<int>> buckets_;
};
