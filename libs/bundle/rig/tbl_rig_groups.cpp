/*
 * Holds the unknowns of a rig as groups that translate between parameters and lenses, points or
 * poses. Free points and camera centres are handled in normalised units, and the values and
 * Jacobians include the way back to world units. A rotation is a stored quaternion with a small
 * increment on top. Its Jacobian is taken at the stored quaternion, so it fits the current value
 * only while the increment is zero, as commit leaves it.
 */
#include "libs/bundle/rig/tbl_rig_groups.h"

#include <Eigen/LU>
#include <algorithm>

#include "libs/bundle/tbl_camera.h"
#include "libs/bundle/tbl_rotation.h"

tbl_group_lens::tbl_group_lens(const std::vector<tbl_lens_model*>& lenses) {
    for (tbl_lens_model* lens : lenses) {
        tnl_require(lens != nullptr);
        const int count = lens->n_lens_parameters();
        // A lens without parameters stays a member, so that elements keep the numbering of the
        // list, but it gets no block. Counts of 2, 0 and 3 give the blocks 0, -1 and 1 and the
        // offsets 0, 2 and 2. The counts are read only here, so they must not change later.
        const int block = count != 0 ? static_cast<int>(_block_sizes.size()) : -1;
        _members.push_back({lens, block, _n_parameters, count});
        if (count != 0) _block_sizes.push_back(count);
        _n_parameters += count;
    }
}

const tbl_group_lens::member& tbl_group_lens::member_at(int element) const {
    tnl_require_index(element, size());
    return _members[element];
}

void tbl_group_lens::get_values(std::span<tbl_lens_model*> out) const {
    std::ranges::transform(_members, out.begin(), &member::lens);
}

void tbl_group_lens::get_parameters(tnl_vector_view x) const {
    tnl_require(x.size() == _n_parameters);
    for (const member& m : _members) m.lens->get_lens_parameters(x.segment(m.offset, m.count));
}

// The values live in the lens objects that were passed in, not in the group, so these must outlive
// it.
void tbl_group_lens::set_parameters(tnl_const_vector_view x) {
    tnl_require(x.size() == _n_parameters);
    for (const member& m : _members) m.lens->set_lens_parameters(x.segment(m.offset, m.count));
}

tbl_group_X_fixed::tbl_group_X_fixed(std::vector<tbl_X> points) : _points(std::move(points)) {
    for (tbl_X& point : _points) point.normalize();
}

void tbl_group_X_fixed::get_values(std::span<tbl_X> out) const {
    std::ranges::copy(_points, out.begin());
}

tbl_group_X::tbl_group_X(const std::vector<tbl_X>& points) : tbl_uniform_group(points.size()) {
    const tnl_matrix_4x4 normalising = tbl_normalising_similarity(points);
    _to_world = normalising.inverse();
    // Unit length drops the homogeneous scale, so get_values returns each point only up to a
    // factor.
    for (int k = 0; k < size(); ++k) block(k) = (normalising * points[k]).normalized();
}

void tbl_group_X::get_values(std::span<tbl_X> out) const {
    for (int k = 0; k < size(); ++k) out[k] = _to_world * block(k);
}

void tbl_group_X::get_jacobians(std::span<tnl_matrix> out) const {
    // The way back to the world is linear, so one matrix is the derivative for every point.
    std::ranges::fill(out, _to_world);
}

tbl_group_Rt::tbl_group_Rt(const std::vector<tbl_R>& rotations, const std::vector<tbl_t>& centres)
    : tbl_uniform_group(rotations.size()) {
    tnl_require(rotations.size() == centres.size());
    const tnl_matrix_3x4 normalising = tbl_normalising_transform(centres);
    _scale = normalising(0, 0);
    _offset = normalising.col(3);
    for (int k = 0; k < size(); ++k) {
        _rotations.push_back(tbl_quaternion_normalised(rotations[k]));
        // The last three parameters are the normalised centre. With a scale of 0.5 and an offset
        // of -1, a coordinate of 4 becomes 1, and get_values returns (1 + 1) / 0.5 = 4.
        block(k).tail<3>() = _scale * centres[k] + _offset;
    }
}

tbl_R tbl_group_Rt::rotation(int pose) const {
    return tbl_compose_small_rotation(_rotations[pose], block(pose).head<3>());
}

void tbl_group_Rt::get_values(std::span<tbl_Rt> out) const {
    for (int k = 0; k < size(); ++k) {
        out[k] = {rotation(k), (block(k).tail<3>() - _offset) / _scale};
    }
}

void tbl_group_Rt::get_jacobians(std::span<tnl_matrix> out) const {
    for (int k = 0; k < size(); ++k) {
        // The rows are four of the quaternion and three of the centre. The blocks that stay zero
        // say that neither depends on the parameters of the other.
        out[k].setZero(7, 6);
        out[k].topLeftCorner<4, 3>() = tbl_small_rotation_jacobian(_rotations[k]);
        out[k].bottomRightCorner<3, 3>().diagonal().fill(1 / _scale);
    }
}

void tbl_group_Rt::commit() {
    for (int k = 0; k < size(); ++k) {
        // The increment must be folded in before it is cleared, or the step would be lost.
        // Normalising keeps rounding errors from piling up over many steps.
        _rotations[k] = tbl_quaternion_normalised(rotation(k));
        block(k).head<3>().setZero();
    }
}

tbl_group_Rt_rigid_blocks::tbl_group_Rt_rigid_blocks(const std::vector<tbl_R>& rotations,
                                                     const std::vector<tbl_t>& centres,
                                                     const std::vector<std::vector<int>>& blocks)
    : _block_rotations(blocks.size()), _parameters(tnl_vector::Zero(6 * std::ssize(blocks))) {
    tnl_require(rotations.size() == centres.size());
    for (std::size_t i = 0; i < rotations.size(); ++i) {
        _cameras.push_back(
            {tbl_quaternion_normalised(tbl_quaternion_inverse(rotations[i])), centres[i]});
    }
    for (int block = 0; block < std::ssize(blocks); ++block) {
        for (const int member : blocks[block]) {
            tnl_require_index(member, std::ssize(_cameras));
            // A camera listed in two blocks ends up in the later one.
            _cameras[member].block = block;
        }
    }
    // A turn about a distant origin would be almost a shift.
    constexpr double kDistant = 10;
    const tnl_matrix_3x4 normalising = tbl_normalising_transform(centres);
    _scale = normalising(0, 0);
    // The pivot is the point that normalising sends to the origin. A scale of 0.5 and an offset of
    // (-20, 0, 0) exceed the limit and give the pivot (40, 0, 0).
    if (normalising.col(3).norm() > kDistant) _pivot = -normalising.col(3) / _scale;
}

std::vector<int> tbl_group_Rt_rigid_blocks::shared_block_sizes() const {
    return std::vector<int>(n_shared_blocks(), 6);
}

int tbl_group_Rt_rigid_blocks::shared_block_index(int element) const {
    tnl_require_index(element, size());
    return _cameras[element].block;
}

int tbl_group_Rt_rigid_blocks::shared_parameter_offset(int element) const {
    const int block = shared_block_index(element);
    // Each block has six parameters, a turn and then a shift, so block 2 starts at 12.
    return block < 0 ? -1 : 6 * block;
}

int tbl_group_Rt_rigid_blocks::shared_parameter_count(int element) const {
    return shared_block_index(element) < 0 ? 0 : 6;
}

tbl_R tbl_group_Rt_rigid_blocks::block_rotation(int block) const {
    return tbl_compose_small_rotation(_block_rotations[block], _parameters.segment<3>(6 * block));
}

// The turn of the block acts on the orientation and, about the pivot, on the centre, so cameras of
// one block keep their distances. The shift is added after the turn and is in normalised units,
// hence the division. A camera outside all blocks keeps its initial pose.
tbl_Rt tbl_group_Rt_rigid_blocks::pose_of(const camera& c) const {
    if (c.block < 0) return {tbl_quaternion_inverse(c.inverse_rotation), c.centre};
    const tbl_R turn = block_rotation(c.block);
    return {tbl_quaternion_inverse(tbl_quaternion_product(c.inverse_rotation, turn)),
            tbl_rotation_matrix(turn) * (c.centre - _pivot) + _pivot +
                _parameters.segment<3>(6 * c.block + 3) / _scale};
}

void tbl_group_Rt_rigid_blocks::get_values(std::span<tbl_Rt> out) const {
    std::ranges::transform(_cameras, out.begin(), [this](const camera& c) { return pose_of(c); });
}

void tbl_group_Rt_rigid_blocks::get_shared_jacobians(std::span<tnl_matrix> out) const {
    for (int i = 0; i < size(); ++i) {
        const camera& c = _cameras[i];
        out[i].setZero(7, shared_parameter_count(i));
        if (c.block < 0) continue;

        // The camera's quaternion is the conjugate of the one that the increment acts on.
        const tbl_R& turn = _block_rotations[c.block];
        // The diagonal negates the three imaginary parts and keeps the real part, which is stored
        // last.
        out[i].topLeftCorner<4, 3>() =
            tnl_vector_4(-1, -1, -1, 1).asDiagonal() *
            tbl_small_rotation_jacobian(tbl_quaternion_product(c.inverse_rotation, turn));
        // A small turn w moves the arm v from the pivot by w x v, which is -[v]x w as a matrix
        // acting on w.
        out[i].bottomLeftCorner<3, 3>() =
            -tnl_cross_matrix(tbl_rotation_matrix(turn) * (c.centre - _pivot));
        out[i].bottomRightCorner<3, 3>().diagonal().fill(1 / _scale);
    }
}

void tbl_group_Rt_rigid_blocks::get_shared_parameters(tnl_vector_view x) const {
    tnl_require(x.size() == _parameters.size());
    x = _parameters;
}

void tbl_group_Rt_rigid_blocks::set_shared_parameters(tnl_const_vector_view x) {
    tnl_require(x.size() == _parameters.size());
    _parameters = x;
}

// Only the turns are folded in. The shifts stay in the parameters, since they enter the centre
// linearly and are not turned, so the poses do not change here beyond rounding.
void tbl_group_Rt_rigid_blocks::commit() {
    for (int block = 0; block < n_shared_blocks(); ++block) {
        _block_rotations[block] = tbl_quaternion_normalised(block_rotation(block));
        _parameters.segment<3>(6 * block).setZero();
    }
}
