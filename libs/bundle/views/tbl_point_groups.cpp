/*
 * Represents scene points by three parameters each: directions at infinity, or points held on a
 * plane. A plane point is a combination of three basis columns that all satisfy the plane's
 * equation, so no step can take it off the plane. The basis is built in normalised coordinates and
 * carried to world coordinates by `_to_world`. When the plane's offset is free too, it is a shared
 * parameter, and changing it rebuilds the basis.
 */
#include "libs/bundle/views/tbl_point_groups.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "libs/bundle/tbl_camera.h"

namespace {

using basis_matrix = tnl_matrix_fixed<4, 3>;

/// The first of the coefficients of largest magnitude.
int pivot_of(const tnl_vector_4& plane) {
    const auto magnitude = [&](int k) { return std::abs(plane[k]); };
    return std::ranges::max({0, 1, 2, 3}, {}, magnitude);
}

// Each column sets one coordinate to 1 and lets the pivot coordinate cancel it in the plane's
// equation, so the pivot coefficient must not be zero. The plane (0, 0, 2, -4) with pivot 2 gives
// (1, 0, 0, 0), (0, 1, 0, 0) and (0, 0, 2, 1).
basis_matrix basis_with_pivot(const tnl_vector_4& plane, int pivot) {
    basis_matrix basis = basis_matrix::Zero();
    for (int column = 0; column < 3; ++column) {
        const int coordinate = column < pivot ? column : column + 1;
        basis(coordinate, column) = 1;
        basis(pivot, column) = -plane[coordinate] / plane[pivot];
    }
    return basis;
}

std::vector<tbl_X> homogeneous(const std::vector<tnl_vector_3>& points) {
    std::vector<tbl_X> result;
    for (const tnl_vector_3& p : points) result.emplace_back(p.x(), p.y(), p.z(), 1);
    return result;
}

}  // namespace

basis_matrix plane_basis(const tnl_vector_4& plane) {
    // Dividing by the largest coefficient keeps every entry of the basis within [-1, 1].
    return basis_with_pivot(plane, pivot_of(plane));
}

tbl_group_X_at_infty::tbl_group_X_at_infty(const std::vector<tnl_vector_3>& directions)
    : tbl_uniform_group(directions.size()) {
    for (int k = 0; k < size(); ++k) block(k) = directions[k].normalized();
}

void tbl_group_X_at_infty::get_values(std::span<tbl_X> out) const {
    // The last coordinate is fixed at zero, so the length of the block has no effect on the
    // direction.
    for (int k = 0; k < size(); ++k) out[k] << block(k), 0;
}

void tbl_group_X_at_infty::get_jacobians(std::span<tnl_matrix> out) const {
    const basis_matrix identity = basis_matrix::Identity();
    std::ranges::fill(out, identity);
}

tbl_group_X_known_plane::tbl_group_X_known_plane(const std::vector<tnl_vector_3>& points,
                                                 const tnl_vector_4& plane)
    : tbl_group_X_known_plane(homogeneous(points), plane) {}

tbl_group_X_known_plane::tbl_group_X_known_plane(const std::vector<tbl_X>& points,
                                                 const tnl_vector_4& plane)
    : tbl_uniform_group(points.size()), _plane(plane) {
    const tnl_matrix_4x4 normalising = tbl_normalising_similarity(points);
    _to_world = normalising.inverse();
    // With a coordinate of the normal as the pivot, a plane can move anywhere along its normal.
    tnl_vector_4 normal(plane.x(), plane.y(), plane.z(), 0);
    // The plane at infinity has no normal. Its own vector then serves instead, which makes the
    // last coordinate the pivot and sets it to zero in every point below.
    if (normal.isZero(0)) normal = plane;
    _pivot = pivot_of(normal);
    _basis = _to_world * basis_with_pivot(normalised_plane(), _pivot);
    for (int k = 0; k < size(); ++k) {
        // Slides the point along the normal onto the plane. For the plane (0, 0, 1, -2), the point
        // (3, 4, 5, 1) gives 3 and becomes (3, 4, 2, 1).
        const tbl_X nearest = points[k] - plane.dot(points[k]) / plane.dot(normal) * normal;
        const tbl_X normalised = normalising * nearest;
        for (int column = 0; column < 3; ++column) {
            // The pivot coordinate is dropped, since the basis recovers it from the other three.
            block(k)[column] = normalised[column < _pivot ? column : column + 1];
        }
        block(k).normalize();
    }
}

tnl_vector_4 tbl_group_X_known_plane::normalised_plane() const {
    // Planes transform by the transpose of the matrix that takes points back to the world. When
    // that matrix scales by its first entry and shifts, the division leaves the normal as it was
    // and changes only the offset.
    return _to_world.transpose() * _plane / _to_world(0, 0);
}

void tbl_group_X_known_plane::get_values(std::span<tbl_X> out) const {
    for (int k = 0; k < size(); ++k) out[k] = _basis * block(k);
}

void tbl_group_X_known_plane::get_jacobians(std::span<tnl_matrix> out) const {
    std::ranges::fill(out, _basis);
}

void tbl_group_X_known_plane::commit() {
    // Homogeneous points keep their position when rescaled, so this only stops their parameters
    // from growing or shrinking over many steps.
    for (int k = 0; k < size(); ++k) block(k).normalize();
}

tbl_group_X_known_plane_normal::tbl_group_X_known_plane_normal(
    const std::vector<tnl_vector_3>& points, const tnl_vector_4& plane)
    : tbl_group_X_known_plane_normal(homogeneous(points), plane) {}

tbl_group_X_known_plane_normal::tbl_group_X_known_plane_normal(const std::vector<tbl_X>& points,
                                                               const tnl_vector_4& plane)
    : tbl_group_X_known_plane(points, plane / plane.head<3>().norm()) {}

int tbl_group_X_known_plane_normal::shared_block_index(int element) const {
    tnl_require_index(element, size());
    return 0;
}

void tbl_group_X_known_plane_normal::get_shared_parameters(tnl_vector_view x) const {
    tnl_require(x.size() == 1);
    x[0] = _plane.w();
}

void tbl_group_X_known_plane_normal::set_shared_parameters(tnl_const_vector_view x) {
    tnl_require(x.size() == 1);
    _plane.w() = x[0];
    // The pivot stays as chosen at construction, so the points' parameters keep their meaning
    // while the plane moves.
    _basis = _to_world * basis_with_pivot(normalised_plane(), _pivot);
}

// Only the pivot coordinate moves, by as much as keeps plane . X at zero.
void tbl_group_X_known_plane_normal::get_shared_jacobians(std::span<tnl_matrix> out) const {
    // In normalised coordinates the offset changes by 1 / `_to_world(0, 0)` for each world unit,
    // and the pivot coordinate makes up for it through its own coefficient.
    const double by_offset = -1 / (_to_world(0, 0) * normalised_plane()[_pivot]);
    for (int k = 0; k < size(); ++k) {
        // The dot product is the point's last coordinate, and the column carries the pivot's
        // movement to the world. With normal (0, 0, 1), scale 2 and last coordinate 1, this is
        // -1/2 times (0, 0, 2, 0): raising the offset by 1 lowers z by 1.
        out[k] = by_offset * _basis.row(3).dot(block(k)) * _to_world.col(_pivot);
    }
}
