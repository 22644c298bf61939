/*
 * The stored matrix serves directly as the projection, so no parameters are composed here and
 * `chain` gets a constant derivative.
 */
#include "libs/bundle/views/tbl_reprojection_projective.h"

using views = tbl_scene_projective;

tbl_reprojection_projective::tbl_reprojection_projective(views* scene, const tbl_track_set* tracks)
    : tbl_reprojection_matrix_cameras(scene, tracks, views::points, views::lenses), _views(scene) {}

tbl_P tbl_reprojection_projective::projection(int camera) const {
    return _views->camera_array().get(camera);
}

void tbl_reprojection_projective::differentiate_projection(int camera, camera_blocks& out) const {
    // Identity, since the twelve matrix entries are themselves the parameters.
    chain(views::cameras, camera, tnl_matrix::Identity(12, 12), out);
}
