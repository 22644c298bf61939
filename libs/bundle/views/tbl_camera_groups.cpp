/*
 * Turns the free parameters of camera matrices, rotations, centres, calibrations and lenses into
 * the values a camera uses, and supplies derivatives of those values. Parameters are held per
 * element, shared by the whole group, or absent for fixed calibrations. Where the value is linear
 * in its parameters, one Jacobian serves every element; rotations need one for each base.
 */
#include "libs/bundle/views/tbl_camera_groups.h"

#include <algorithm>

#include "libs/bundle/tbl_camera.h"
#include "libs/bundle/tbl_rotation.h"

tbl_group_H::tbl_group_H(const std::vector<tnl_matrix_3x3>& homographies)
    : tbl_uniform_group(homographies.size()) {
    for (int k = 0; k < size(); ++k) {
        // A homogeneous camera matrix means the same at any scale, so scaling its nine entries to
        // unit length loses nothing.
        block(k) = block_vector::Map(homographies[k].data()).normalized();
    }
}

void tbl_group_H::get_values(std::span<tbl_P> out) const {
    for (int k = 0; k < size(); ++k) {
        out[k] << tnl_matrix_3x3::Map(block(k).data()), tnl_vector_3::Zero();
    }
}

void tbl_group_H::get_jacobians(std::span<tnl_matrix> out) const {
    tnl_matrix jacobian = tnl_matrix::Zero(12, 9);
    // The 12 outputs are the 3x4 matrix row by row. Parameters 3 to 5, for instance, land in
    // outputs 4 to 6, and outputs 3, 7 and 11 stay zero for the constant last column.
    for (int row = 0; row < 3; ++row) jacobian.block<3, 3>(4 * row, 3 * row).setIdentity();
    std::ranges::fill(out, jacobian);
}

tbl_group_R::tbl_group_R(const std::vector<tbl_R>& rotations)
    : tbl_uniform_group(rotations.size()), _bases(rotations.size()) {
    std::ranges::transform(rotations, _bases.begin(), tbl_quaternion_normalised);
}

void tbl_group_R::get_values(std::span<tbl_R> out) const {
    for (int k = 0; k < size(); ++k) out[k] = tbl_compose_small_rotation(_bases[k], block(k));
}

void tbl_group_R::get_jacobians(std::span<tnl_matrix> out) const {
    std::ranges::transform(_bases, out.begin(), tbl_small_rotation_jacobian);
}

void tbl_group_R::commit() {
    for (int k = 0; k < size(); ++k) {
        // The increment is folded into the base and then cleared, or it would be applied twice.
        // Normalising keeps rounding from changing the base's length over many commits.
        _bases[k] = tbl_quaternion_normalised(tbl_compose_small_rotation(_bases[k], block(k)));
        block(k).setZero();
    }
}

tbl_group_t::tbl_group_t(const std::vector<tbl_t>& centres) : tbl_uniform_group(centres.size()) {
    // Only the transform's first entry and last column are kept, so it is applied as one uniform
    // scale and a shift. With scale 0.5 and offset (-1, 0, 0), the centre (4, 0, 0) is stored as
    // (1, 0, 0), and `get_values` returns (1 + 1) / 0.5 = 4.
    const tnl_matrix_3x4 normalising = tbl_normalising_transform(centres);
    _scale = normalising(0, 0);
    _offset = normalising.col(3);
    for (int k = 0; k < size(); ++k) block(k) = _scale * centres[k] + _offset;
}

void tbl_group_t::get_values(std::span<tbl_t> out) const {
    for (int k = 0; k < size(); ++k) out[k] = (block(k) - _offset) / _scale;
}

void tbl_group_t::get_jacobians(std::span<tnl_matrix> out) const {
    const tnl_matrix jacobian = tnl_matrix_3x3::Identity() / _scale;
    std::ranges::fill(out, jacobian);
}

// `_aspect` is computed from `_K`, so `_K` must stay declared before it.
tbl_group_K_const_f::tbl_group_K_const_f(const tnl_matrix_3x3& K, int count)
    : tbl_shared_group(count, 1), _K(tbl_intrinsics_from_matrix(K)), _aspect(_K.fy / _K.fx) {}

void tbl_group_K_const_f::get_values(std::span<tbl_K> out) const {
    std::ranges::fill(out, _K);
}

void tbl_group_K_const_f::get_shared_jacobians(std::span<tnl_matrix> out) const {
    // The rows follow fx, fy, cx, cy, skew. Moving fx by 1 moves fy by the aspect and leaves the
    // rest alone.
    const tnl_matrix jacobian = tnl_vector_fixed<5>(1, _aspect, 0, 0, 0);
    std::ranges::fill(out, jacobian);
}

void tbl_group_K_const_f::get_shared_parameters(tnl_vector_view x) const {
    tnl_require(x.size() == 1);
    x[0] = _K.fx;
}

void tbl_group_K_const_f::set_shared_parameters(tnl_const_vector_view x) {
    tnl_require(x.size() == 1);
    _K.fx = x[0];
    // With fx 1000 and fy 1100 the aspect is 1.1, so a new fx of 1200 gives fy 1320.
    _K.fy = x[0] * _aspect;
}

tbl_group_K_fixed::tbl_group_K_fixed(const tnl_matrix_3x3& K, int count) {
    // Checked first, because a negative count would turn into a huge unsigned size in `assign`.
    tnl_require(count >= 0);
    _calibrations.assign(count, tbl_intrinsics_from_matrix(K));
}

tbl_group_K_fixed::tbl_group_K_fixed(const std::vector<tnl_matrix_3x3>& calibrations)
    : _calibrations(calibrations.size()) {
    std::ranges::transform(calibrations, _calibrations.begin(), tbl_intrinsics_from_matrix);
}

void tbl_group_K_fixed::get_values(std::span<tbl_K> out) const {
    std::ranges::copy(_calibrations, out.begin());
}

// The base is built before the body can reject a null lens, hence the test inside the initialiser.
tbl_group_lens_const::tbl_group_lens_const(tbl_lens_model* lens, int count)
    : tbl_shared_group(count, lens ? lens->n_lens_parameters() : 0), _lens(lens) {
    tnl_require(lens != nullptr);
}

void tbl_group_lens_const::get_values(std::span<tbl_lens_model*> out) const {
    // Every camera gets the same pointer, so `set_shared_parameters` takes effect for all of them
    // at once.
    std::ranges::fill(out, _lens);
}

void tbl_group_lens_const::get_shared_parameters(tnl_vector_view x) const {
    tnl_require(x.size() == n_shared_parameters());
    _lens->get_lens_parameters(x);
}

void tbl_group_lens_const::set_shared_parameters(tnl_const_vector_view x) {
    tnl_require(x.size() == n_shared_parameters());
    _lens->set_lens_parameters(x);
}
