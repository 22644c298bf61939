/*
 * Supplies the camera-specific half of the base class's work: a matrix for each camera and its
 * derivative by the scene's parameters.
 */
#pragma once

#include "libs/bundle/tbl_reprojection_matrix_cameras.h"
#include "libs/bundle/views/tbl_scene_projective.h"

/// The reprojection term of cameras given by their matrices.
class tbl_reprojection_projective : public tbl_reprojection_matrix_cameras {
public:
    tbl_reprojection_projective(tbl_scene_projective* scene, const tbl_track_set* tracks);

    tnl_step_metric step_metric() const override { return tnl_step_metric::block_diagonal; }

private:
    tbl_P projection(int camera) const override;
    void differentiate_projection(int camera, camera_blocks& out) const override;

    // Not owned: read on each `projection` call, so it must outlive this object.
    const tbl_scene_projective* _views;
};
