/*
 * Gives the reprojection term the matrix of each rig camera, built from its pose, and the
 * derivative of that matrix.
 */
#include "libs/bundle/rig/tbl_reprojection_euclidean_pandrel.h"

using rig = tbl_scene_euclidean_pandrel;

tbl_reprojection_euclidean_pandrel::tbl_reprojection_euclidean_pandrel(rig* scene,
                                                                       const tbl_track_set* tracks)
    : tbl_reprojection_matrix_cameras(scene, tracks, rig::points, rig::lenses), _rig(scene) {}

tbl_P tbl_reprojection_euclidean_pandrel::projection(int camera) const {
    return tbl_camera_matrix(_rig->pose_array().get(camera));
}

void tbl_reprojection_euclidean_pandrel::differentiate_projection(int camera,
                                                                  camera_blocks& out) const {
    // This reads the same pose as projection, so the two agree only while the pose stays unchanged
    // between the calls.
    chain(rig::poses, camera, tbl_camera_matrix_derivative(_rig->pose_array().get(camera)), out);
}
