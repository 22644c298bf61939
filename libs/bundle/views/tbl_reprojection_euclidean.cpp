#include "libs/bundle/views/tbl_reprojection_euclidean.h"

namespace {

using views = tbl_scene_euclidean;

/// The derivative of K M, row by row, by (fx, fy, cx, cy, skew).
tnl_matrix_fixed<12, 5> derivative_by_intrinsics(const tbl_P& M) {
    constexpr struct { int row, column; } kPlacesInK[] = {{0, 0}, {1, 1}, {0, 2}, {1, 2}, {0, 1}};
    tnl_matrix_fixed<12, 5> derivative = tnl_matrix_fixed<12, 5>::Zero();
    for (int k = 0; k < 5; ++k) {
        derivative.block<4, 1>(4 * kPlacesInK[k].row, k) = M.row(kPlacesInK[k].column);
    }
    return derivative;
}

}  // namespace

tbl_reprojection_euclidean::tbl_reprojection_euclidean(views* scene, const tbl_track_set* tracks)
    : tbl_reprojection_matrix_cameras(scene, tracks, views::points, views::lenses), _views(scene) {}

tbl_Rt tbl_reprojection_euclidean::pose(int camera) const {
    return {_views->rotation_array().get(camera), _views->translation_array().get(camera)};
}

tbl_P tbl_reprojection_euclidean::projection(int camera) const {
    const auto [rotation, centre] = pose(camera);
    return tbl_camera_matrix(_views->intrinsics_array().get(camera), rotation, centre);
}

void tbl_reprojection_euclidean::differentiate_projection(int camera, camera_blocks& out) const {
    // With the four entries of each of its rows side by side, K acts on the derivative as on P.
    using by_rows = tnl_matrix_fixed<3, 4 * 7>;
    tnl_matrix_fixed<12, 7> by_pose = tbl_camera_matrix_derivative(pose(camera));
    const tnl_matrix_3x3 K = tbl_intrinsics_matrix(_views->intrinsics_array().get(camera));
    by_rows::Map(by_pose.data()) = K.lazyProduct(by_rows::Map(by_pose.data())).eval();

    chain(views::intrinsics, camera, derivative_by_intrinsics(tbl_camera_matrix(pose(camera))),
          out);
    chain(views::rotations, camera, by_pose.leftCols<4>(), out);
    chain(views::translations, camera, by_pose.rightCols<3>(), out);
}
