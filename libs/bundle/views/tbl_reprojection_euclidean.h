#pragma once

#include "libs/bundle/tbl_reprojection_matrix_cameras.h"

/// The reprojection term of cameras K R [I | -C]. A lens acts on the image that K gives.
class tbl_reprojection_euclidean : public tbl_reprojection_matrix_cameras {
public:
    tbl_reprojection_euclidean(tbl_scene_euclidean* scene, const tbl_track_set* tracks);

    tnl_step_metric step_metric() const override { return tnl_step_metric::block_diagonal; }

private:
    tbl_P projection(int camera) const override;
    void differentiate_projection(int camera, camera_blocks& out) const override;
    tbl_Rt pose(int camera) const;

    const tbl_scene_euclidean* _views;
};
