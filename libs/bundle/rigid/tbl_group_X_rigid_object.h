#pragma once

#include <iosfwd>
#include <vector>

#include "libs/bundle/tbl_parameter_group.h"
#include "libs/bundle/tbl_types.h"

/// The markers of a rigid object of known shape, frame after frame. Each frame has a pose from
/// object to world coordinates, whose parameters are increments: translation, then rotation.
class tbl_group_X_rigid_object_fixed : public tbl_uniform_group<tbl_X, 6> {
public:
    /// Throws tnl_exception for fewer than three markers, or pose lists of unequal length.
    /// Every predicted point is written to `debug`, if given, which is borrowed.
    tbl_group_X_rigid_object_fixed(std::vector<tnl_vector_3> shape,
                                   std::vector<tnl_vector_3> translations,
                                   std::vector<tbl_R> rotations, std::ostream* debug = nullptr);

    void get_values(std::span<tbl_X> out) const override;
    void get_jacobians(std::span<tnl_matrix> out) const override;
    void commit() override;

    /// The poses include the increments that are not yet committed.
    void get_shape_and_poses(std::vector<tnl_vector_3>& shape,
                             std::vector<tnl_vector_3>& translations,
                             std::vector<tnl_matrix_3x3>& rotations) const;

protected:
    int n_markers() const { return static_cast<int>(_shape.size()); }
    tbl_R rotation(int frame) const;
    tnl_vector_3 translation(int frame) const;

    std::vector<tnl_vector_3> _shape;

private:
    std::vector<tnl_vector_3> _translations;
    std::vector<tbl_R> _rotations;
    std::ostream* _debug;
};

/// The same with the shape adjusted too: every marker but the first and the third has a shared
/// block of its object coordinates.
class tbl_group_X_rigid_object : public tbl_group_X_rigid_object_fixed {
public:
    using tbl_group_X_rigid_object_fixed::tbl_group_X_rigid_object_fixed;

    int n_shared_blocks() const override { return n_markers() - 2; }
    int n_shared_parameters() const override { return 3 * n_shared_blocks(); }
    std::vector<int> shared_block_sizes() const override;
    int shared_block_index(int element) const override;
    int shared_parameter_offset(int element) const override;
    int shared_parameter_count(int element) const override;

    void get_shared_parameters(tnl_vector_view x) const override;
    void set_shared_parameters(tnl_const_vector_view x) override;
    void get_shared_jacobians(std::span<tnl_matrix> out) const override;
};
