#pragma once

#include <optional>
#include <vector>

#include "libs/imagecore/features/tic_space_buckets.h"

using tmv_point_2f = tic_space_buckets::point;

/// Finds the points near a position. Points that are not finite are left out, and a radius that is
/// not positive finds nothing.
class tmv_point_grid {
public:
    /// Over the listed points. Throws tnl_exception for an index outside `points`.
    void build(const std::vector<tmv_point_2f>& points, std::vector<int> indices, float radius);
    void build(const std::vector<tmv_point_2f>& points, float radius);

    /// Replaces `out` by the indices of all points within the radius, and of some beyond it.
    void query(const tmv_point_2f& point, std::vector<int>& out) const;

private:
    std::optional<tic_space_buckets> _buckets;
};

/// 0, 1, ... for each of `points`.
std::vector<int> tmv_all_indices(const std::vector<tmv_point_2f>& points);
