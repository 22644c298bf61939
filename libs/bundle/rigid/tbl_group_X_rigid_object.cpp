/*
 * Predicts the world positions of a rigid object's markers in each frame, and their derivatives. A
 * frame's pose is a stored translation and rotation plus six increments in its parameter block;
 * predictions combine the two, and `commit` folds the increments into the stored pose. Elements
 * run frame by frame, and marker by marker within a frame. The derived class adds shape
 * coordinates as parameters shared by all frames, so setting them moves the predictions in every
 * frame.
 */
#include "libs/bundle/rigid/tbl_group_X_rigid_object.h"

#include <ostream>

#include "libs/bundle/tbl_rotation.h"

// The base class is built first, so it reads both sizes before the lists are moved from.
tbl_group_X_rigid_object_fixed::tbl_group_X_rigid_object_fixed(
    std::vector<tnl_vector_3> shape, std::vector<tnl_vector_3> translations,
    std::vector<tbl_R> rotations, std::ostream* debug)
    : tbl_uniform_group(rotations.size(), shape.size()),
      _shape(std::move(shape)),
      _translations(std::move(translations)),
      _rotations(std::move(rotations)),
      _debug(debug) {
    tnl_require(n_markers() >= 3 && _translations.size() == _rotations.size());
}

tbl_R tbl_group_X_rigid_object_fixed::rotation(int frame) const {
    return tbl_compose_small_rotation(_rotations[frame], block(frame).tail<3>());
}

tnl_vector_3 tbl_group_X_rigid_object_fixed::translation(int frame) const {
    return _translations[frame] + block(frame).head<3>();
}

void tbl_group_X_rigid_object_fixed::get_values(std::span<tbl_X> out) const {
    for (int frame = 0, element = 0; frame < n_blocks(); ++frame) {
        const tnl_matrix_3x3 R = tbl_rotation_matrix(rotation(frame));
        for (int marker = 0; marker < n_markers(); ++marker, ++element) {
            const tnl_vector_3 X = R * _shape[marker] + translation(frame);
            out[element] << X, 1;
            if (!_debug) continue;
            *_debug << "param_blocks() Frame " << frame << " pred [" << marker << "] = " << X.x()
                    << ' ' << X.y() << ' ' << X.z() << " at ws=" << element << std::endl;
        }
    }
}

void tbl_group_X_rigid_object_fixed::get_jacobians(std::span<tnl_matrix> out) const {
    for (int frame = 0, element = 0; frame < n_blocks(); ++frame) {
        // Chain rule: the nine matrix entries by the rotation, then the rotation by its increment.
        // The second factor sees just the stored rotation, so the product is meant for a zero
        // increment, as after `commit`. It serves all markers of the frame.
        const tnl_matrix_fixed<9, 3> by_increment =
            tbl_rotation_matrix_derivative(rotation(frame))
                .lazyProduct(tbl_small_rotation_jacobian(_rotations[frame]));
        for (const tnl_vector_3& marker : _shape) {
            tnl_matrix& jacobian = out[element++];
            // Columns 0 to 2 belong to the translation and 3 to 5 to the rotation, as in the
            // block. Row 3 stays zero because the fourth coordinate is a constant 1.
            jacobian.setZero(4, 6);
            jacobian.topLeftCorner<3, 3>().setIdentity();
            jacobian.topRightCorner<3, 3>() =
                tbl_rotated_point_jacobian(marker).lazyProduct(by_increment);
        }
    }
}

void tbl_group_X_rigid_object_fixed::commit() {
    for (int frame = 0; frame < n_blocks(); ++frame) {
        _translations[frame] = translation(frame);
        _rotations[frame] = rotation(frame);
        // Cleared last, since both lines above read the increments. Left in place, they would be
        // applied twice.
        block(frame).setZero();
    }
}

void tbl_group_X_rigid_object_fixed::get_shape_and_poses(
    std::vector<tnl_vector_3>& shape, std::vector<tnl_vector_3>& translations,
    std::vector<tnl_matrix_3x3>& rotations) const {
    shape = _shape;
    translations.clear();
    rotations.clear();
    for (int frame = 0; frame < n_blocks(); ++frame) {
        translations.push_back(translation(frame));
        rotations.push_back(tbl_rotation_matrix(rotation(frame)));
    }
}

std::vector<int> tbl_group_X_rigid_object::shared_block_sizes() const {
    return std::vector<int>(n_shared_blocks(), 3);
}

int tbl_group_X_rigid_object::shared_block_index(int element) const {
    // Markers 0 and 2 are held and give -1; markers 1, 3 and 4 get blocks 0, 1 and 2. The frame
    // drops out: with 5 markers, element 8 is marker 3 again, so block 1.
    const int marker = element % n_markers();
    if (marker == 1) return 0;
    return marker >= 3 ? marker - 2 : -1;
}

int tbl_group_X_rigid_object::shared_parameter_offset(int element) const {
    const int index = shared_block_index(element);
    return index < 0 ? -1 : 3 * index;
}

int tbl_group_X_rigid_object::shared_parameter_count(int element) const {
    return shared_block_index(element) < 0 ? 0 : 3;
}

void tbl_group_X_rigid_object::get_shared_parameters(tnl_vector_view x) const {
    tnl_require(x.size() == n_shared_parameters());
    for (int marker = 0; marker < n_markers(); ++marker) {
        // A marker's number is also its element in frame 0, so it can be passed directly. With 5
        // markers `x` has 9 values, and marker 3 takes 3 to 5.
        const int offset = shared_parameter_offset(marker);
        if (offset >= 0) x.segment<3>(offset) = _shape[marker];
    }
}

void tbl_group_X_rigid_object::set_shared_parameters(tnl_const_vector_view x) {
    tnl_require(x.size() == n_shared_parameters());
    for (int marker = 0; marker < n_markers(); ++marker) {
        const int offset = shared_parameter_offset(marker);
        if (offset >= 0) _shape[marker] = x.segment<3>(offset);
    }
}

void tbl_group_X_rigid_object::get_shared_jacobians(std::span<tnl_matrix> out) const {
    for (int frame = 0, element = 0; frame < n_blocks(); ++frame) {
        const tnl_matrix_3x3 R = tbl_rotation_matrix(rotation(frame));
        for (int marker = 0; marker < n_markers(); ++marker) {
            tnl_matrix& jacobian = out[element++];
            jacobian.setZero(4, shared_parameter_count(marker));
            // The derivative of R s + t by s is R. A held marker's matrix has no columns, so R
            // would not fit.
            if (jacobian.cols() != 0) jacobian.topRows<3>() = R;
        }
    }
}
