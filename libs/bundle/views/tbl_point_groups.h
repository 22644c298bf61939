#pragma once

#include <vector>

#include "libs/bundle/tbl_parameter_group.h"
#include "libs/bundle/tbl_types.h"

// Points confined to a plane (a, b, c, d), on which a x + b y + c z + d w = 0. Each has three
// homogeneous coordinates as parameters, which start at unit length; on a finite plane they are
// those under `tbl_normalising_similarity`. Bad indices and lengths throw tnl_exception.

/// Columns that span the points of `plane`: its three coordinates other than the one with the
/// largest coefficient are free, and that one follows from them.
tnl_matrix_fixed<4, 3> plane_basis(const tnl_vector_4& plane);

/// Directions: the points (x, y, z, 0).
class tbl_group_X_at_infty : public tbl_uniform_group<tbl_X, 3> {
public:
    explicit tbl_group_X_at_infty(const std::vector<tnl_vector_3>& directions);

    void get_values(std::span<tbl_X> out) const override;
    void get_jacobians(std::span<tnl_matrix> out) const override;
};

/// Points on a fixed plane. One given off the plane starts at the nearest point on it.
class tbl_group_X_known_plane : public tbl_uniform_group<tbl_X, 3> {
public:
    tbl_group_X_known_plane(const std::vector<tnl_vector_3>& points, const tnl_vector_4& plane);
    tbl_group_X_known_plane(const std::vector<tbl_X>& points, const tnl_vector_4& plane);

    const tnl_vector_4& plane() const { return _plane; }

    void get_values(std::span<tbl_X> out) const override;
    void get_jacobians(std::span<tnl_matrix> out) const override;
    /// Brings the coordinates back to unit length.
    void commit() override;

protected:
    /// The plane of the normalised points.
    tnl_vector_4 normalised_plane() const;

    tnl_vector_4 _plane;
    tnl_matrix_4x4 _to_world;
    int _pivot = 0;  ///< The normalised coordinate that follows from the others.
    tnl_matrix_fixed<4, 3> _basis;
};

/// Points on a plane of fixed normal, which is scaled to unit length. The offset d is a shared
/// parameter: changing it carries the points along with unchanged plane coordinates.
class tbl_group_X_known_plane_normal : public tbl_group_X_known_plane {
public:
    tbl_group_X_known_plane_normal(const std::vector<tnl_vector_3>& points,
                                   const tnl_vector_4& plane);
    tbl_group_X_known_plane_normal(const std::vector<tbl_X>& points, const tnl_vector_4& plane);

    int n_shared_blocks() const override { return 1; }
    int n_shared_parameters() const override { return 1; }
    std::vector<int> shared_block_sizes() const override { return {1}; }
    int shared_block_index(int element) const override;
    int shared_parameter_offset(int element) const override { return shared_block_index(element); }
    int shared_parameter_count(int /*element*/) const override { return 1; }

    void get_shared_parameters(tnl_vector_view x) const override;
    void set_shared_parameters(tnl_const_vector_view x) override;
    void get_shared_jacobians(std::span<tnl_matrix> out) const override;
};
