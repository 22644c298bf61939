/*
 * Filters the listed indices before building the buckets, and leaves no buckets when the radius is
 * not positive, in which case a query just empties its output.
 */
#include "libs/multiview/guided/tmv_point_grid.h"

#include <numeric>

void tmv_point_grid::build(const std::vector<tmv_point_2f>& points, std::vector<int> indices,
                           float radius) {
    // With no points, listed indices are dropped here instead of being rejected below.
    if (points.empty()) indices.clear();
    std::erase_if(indices, [&](int index) {
        // Must come before the access to `points[index]`.
        tnl_require_index(index, std::ssize(points));
        return !points[index].allFinite();
    });
    _buckets.reset();
    if (radius > 0) _buckets.emplace(points, indices, radius);
}

void tmv_point_grid::build(const std::vector<tmv_point_2f>& points, float radius) {
    build(points, tmv_all_indices(points), radius);
}

void tmv_point_grid::query(const tmv_point_2f& point, std::vector<int>& out) const {
    out.clear();
    if (_buckets) _buckets->query(point, out);
}

std::vector<int> tmv_all_indices(const std::vector<tmv_point_2f>& points) {
    std::vector<int> indices(points.size());
    std::iota(indices.begin(), indices.end(), 0);
    return indices;
}
