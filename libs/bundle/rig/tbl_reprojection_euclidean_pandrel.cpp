#include "libs/bundle/rig/tbl_reprojection_euclidean_pandrel.h"

#include "libs/bundle/tbl_rotation.h"

namespace {

using rig = tbl_scene_euclidean_pandrel;

/// The derivative of R [I | -C], row by row, by the pose's seven numbers.
tnl_matrix_fixed<12, 7> projection_derivative(const tbl_Rt& pose) {
    const tnl_matrix_3x3 R = tbl_rotation_matrix(pose.rotation);
    const tnl_matrix_fixed<9, 4> dR = tbl_rotation_matrix_derivative(pose.rotation);
    tnl_matrix_fixed<12, 7> derivative = tnl_matrix_fixed<12, 7>::Zero();
    for (int row = 0; row < 3; ++row) {
        derivative.block<3, 4>(4 * row, 0) = dR.middleRows<3>(3 * row);
        derivative.block<1, 4>(4 * row + 3, 0) =
            -pose.centre.transpose() * dR.middleRows<3>(3 * row);
        derivative.block<1, 3>(4 * row + 3, 4) = -R.row(row);
    }
    return derivative;
}

/// Stores outer * inner as the next block, with fixed sizes when it has the `Usual` width.
template <int Usual, int N>
[[gnu::flatten]] void store_product(tbl_block_matrix& jacobian, int row, int column,
                                    const tnl_matrix_fixed<2, N>& outer, const tnl_matrix& inner) {
    tnl_require(inner.rows() == N);
    auto block = jacobian.reserve_block(2, static_cast<int>(inner.cols()), row, column);
    if (inner.cols() == Usual) {
        const tnl_matrix_fixed<2, Usual> product =
            outer.lazyProduct(tnl_matrix_fixed<N, Usual>::Map(inner.data()));
        tnl_matrix_fixed<2, Usual>::Map(block.data()) = product;
    } else {
        block = outer.lazyProduct(inner);
    }
}

}  // namespace

tbl_reprojection_euclidean_pandrel::tbl_reprojection_euclidean_pandrel(rig* scene,
                                                                       const tbl_track_set* tracks)
    : tbl_reprojection(scene, tracks), _rig(scene), _cameras(scene->n_cameras()) {
    // Given sizes let an observation of a fixed point by a fixed camera go without any block.
    _jacobian = std::make_shared<tbl_block_matrix>(std::vector<int>(tracks->n_observations(), 2),
                                                   std::vector<int>(scene->n_blocks(), 0));
    _jacobian->resize_blocks(2 * tracks->n_observations());
}

void tbl_reprojection_euclidean_pandrel::refresh_cameras() {
    for (int index = 0; index < std::ssize(_cameras); ++index) {
        _cameras[index].lens = _rig->lens_array().get(index);
        _cameras[index].projection = tbl_camera_matrix(_rig->pose_array().get(index));
    }
}

void tbl_reprojection_euclidean_pandrel::compute_residuals() {
    refresh_cameras();
    const auto& points = _rig->point_array();
    int row = 0;
    for (const tbl_observation& seen : observations()) {
        tnl_require_index(seen.camera, std::ssize(_cameras));
        const camera_state& camera = _cameras[seen.camera];
        _camera_points[row].noalias() = camera.projection * points.get(seen.track);
        _residuals[row] = camera.lens->residual(_camera_points[row], seen.position);
        ++row;
    }
}

void tbl_reprojection_euclidean_pandrel::differentiate_camera(int index) {
    camera_state& camera = _cameras[index];
    camera.lens_columns.clear();
    _rig->lens_array().for_each_block(index, [&](int block, const tnl_matrix&) {
        camera.lens_columns.push_back(_rig->block_offset(rig::lenses) + block);
    });

    camera.pose_blocks.clear();
    const auto by_pose = projection_derivative(_rig->pose_array().get(index));
    _rig->pose_array().for_each_block(index, [&](int block, const tnl_matrix& pose_jacobian) {
        tnl_require(pose_jacobian.rows() == by_pose.cols());
        camera.pose_blocks.push_back(
            {_rig->block_offset(rig::poses) + block, by_pose.lazyProduct(pose_jacobian)});
    });
}

void tbl_reprojection_euclidean_pandrel::compute_jacobian() {
    refresh_cameras();
    for (int index = 0; index < std::ssize(_cameras); ++index) differentiate_camera(index);
    const auto& points = _rig->point_array();
    const int first_point_column = _rig->block_offset(rig::points);

    _jacobian->clear();
    int row = 0;
    for (const tbl_observation& seen : observations()) {
        tnl_require_index(seen.camera, std::ssize(_cameras));
        const camera_state& camera = _cameras[seen.camera];
        const tnl_vector_3& x = _camera_points[row];
        const tnl_matrix_fixed<2, 3> by_x = camera.lens->point_jacobian(x, seen.position);

        if (!camera.lens_columns.empty()) camera.lens->lens_jacobian(x, seen.position, _by_lens);
        for (const int column : camera.lens_columns) _jacobian->add_block(_by_lens, row, column);

        // x = P X is linear in the entries of P as well as in X.
        tnl_matrix_fixed<2, 12> by_projection;
        const tbl_X& X = points.get(seen.track);
        for (int k = 0; k < 3; ++k)
            by_projection.middleCols<4>(4 * k) = by_x.col(k) * X.transpose();
        for (const pose_block& block : camera.pose_blocks) {
            store_product<6>(*_jacobian, row, block.column, by_projection, block.derivative);
        }

        const tnl_matrix_fixed<2, 4> by_point = by_x * camera.projection;
        points.for_each_block(seen.track, [&](int block, const tnl_matrix& point_jacobian) {
            store_product<4>(*_jacobian, row, first_point_column + block, by_point, point_jacobian);
        });
        ++row;
    }
    _jacobian->finalise();
}
