#pragma once

#include "libs/bundle/tbl_scene.h"

/// A camera rig: a lens and a pose for each camera, and the points that they see.
class tbl_scene_euclidean_pandrel : public tbl_array_scene {
public:
    enum place : int { lenses, poses, points };

    /// Throws tnl_exception unless there are as many lenses as poses.
    tbl_scene_euclidean_pandrel(tbl_parameter_array<tbl_lens_model*>* lens,
                                tbl_parameter_array<tbl_Rt>* Rt, tbl_parameter_array<tbl_X>* X)
        : tbl_array_scene({lens, Rt, X}) {
        tnl_require(lens->size() == Rt->size());
    }

    int n_cameras() const override { return array(lenses).size(); }
    int n_points() const override { return array(points).size(); }

    const auto& lens_array() const { return array_of<tbl_lens_model*>(lenses); }
    const auto& pose_array() const { return array_of<tbl_Rt>(poses); }
    const auto& point_array() const { return array_of<tbl_X>(points); }
};
