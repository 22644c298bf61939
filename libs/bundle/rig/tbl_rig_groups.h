#pragma once

#include <vector>

#include "libs/bundle/tbl_lens_model.h"
#include "libs/bundle/tbl_parameter_group.h"
#include "libs/bundle/tbl_types.h"

// The parameter groups of a camera rig. Bad indices and lengths throw tnl_exception.
// A pose's Jacobian is taken at a zero increment of its rotation, so it is exact after `commit`.

/// The free parameters of each lens. The lenses are borrowed.
class tbl_group_lens : public tbl_parameter_group<tbl_lens_model*> {
public:
    explicit tbl_group_lens(const std::vector<tbl_lens_model*>& lenses);

    int size() const override { return static_cast<int>(_members.size()); }
    int n_blocks() const override { return static_cast<int>(_block_sizes.size()); }
    int n_parameters() const override { return _n_parameters; }
    std::vector<int> block_sizes() const override { return _block_sizes; }
    int block_index(int element) const override { return member_at(element).block; }
    int parameter_offset(int element) const override { return member_at(element).offset; }
    int parameter_count(int element) const override { return member_at(element).count; }

    void get_values(std::span<tbl_lens_model*> out) const override;
    void get_parameters(tnl_vector_view x) const override;
    void set_parameters(tnl_const_vector_view x) override;

private:
    struct member {
        tbl_lens_model* lens;
        int block;
        int offset;
        int count;
    };

    const member& member_at(int element) const;

    std::vector<member> _members;
    std::vector<int> _block_sizes;
    int _n_parameters = 0;
};

/// Points that stay where they are, at unit length.
class tbl_group_X_fixed : public tbl_parameter_group<tbl_X> {
public:
    explicit tbl_group_X_fixed(std::vector<tbl_X> points);

    int size() const override { return static_cast<int>(_points.size()); }
    void get_values(std::span<tbl_X> out) const override;

private:
    std::vector<tbl_X> _points;
};

/// Free points. Each has four parameters, its coordinates under `tbl_normalising_similarity`, which
/// start at unit length.
class tbl_group_X : public tbl_uniform_group<tbl_X, 4> {
public:
    explicit tbl_group_X(const std::vector<tbl_X>& points);

    void get_values(std::span<tbl_X> out) const override;
    void get_jacobians(std::span<tnl_matrix> out) const override;

private:
    tnl_matrix_4x4 _to_world;
};

/// Free poses: a rotation increment, then the centre under `tbl_normalising_transform`.
class tbl_group_Rt : public tbl_uniform_group<tbl_Rt, 6> {
public:
    tbl_group_Rt(const std::vector<tbl_R>& rotations, const std::vector<tbl_t>& centres);

    void get_values(std::span<tbl_Rt> out) const override;
    void get_jacobians(std::span<tnl_matrix> out) const override;
    void commit() override;

private:
    tbl_R rotation(int pose) const;

    std::vector<tbl_R> _rotations;
    double _scale;
    tnl_vector_3 _offset;
};

/// Poses that move together. Each block is a rigid motion of the world, a rotation increment and
/// then a translation in the units of `tbl_group_Rt`, that carries its cameras along. It turns
/// about the origin or, far from there, about the mean of all centres. A camera in no block stays;
/// one listed in several goes with the last.
class tbl_group_Rt_rigid_blocks : public tbl_parameter_group<tbl_Rt> {
public:
    tbl_group_Rt_rigid_blocks(const std::vector<tbl_R>& rotations,
                              const std::vector<tbl_t>& centres,
                              const std::vector<std::vector<int>>& blocks);

    int size() const override { return static_cast<int>(_cameras.size()); }
    int n_shared_blocks() const override { return static_cast<int>(_block_rotations.size()); }
    int n_shared_parameters() const override { return 6 * n_shared_blocks(); }
    std::vector<int> shared_block_sizes() const override;
    int shared_block_index(int element) const override;
    int shared_parameter_offset(int element) const override;
    int shared_parameter_count(int element) const override;

    void get_values(std::span<tbl_Rt> out) const override;
    void get_shared_jacobians(std::span<tnl_matrix> out) const override;
    void get_shared_parameters(tnl_vector_view x) const override;
    void set_shared_parameters(tnl_const_vector_view x) override;
    void commit() override;

private:
    struct camera {
        tbl_R inverse_rotation;
        tbl_t centre;
        int block = -1;
    };

    tbl_R block_rotation(int block) const;
    tbl_Rt pose_of(const camera& c) const;

    std::vector<camera> _cameras;
    std::vector<tbl_R> _block_rotations;
    tnl_vector _parameters;
    double _scale;
    tnl_vector_3 _pivot = tnl_vector_3::Zero();
};
