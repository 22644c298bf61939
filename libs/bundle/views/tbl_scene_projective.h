#pragma once

#include "libs/bundle/tbl_scene.h"

/// Uncalibrated cameras, the points that they see, and perhaps a lens for each camera.
class tbl_scene_projective : public tbl_array_scene {
public:
    enum place : int { cameras, points, lenses };

    tbl_scene_projective(tbl_parameter_array<tbl_P>* P, tbl_parameter_array<tbl_X>* X,
                         tbl_parameter_array<tbl_lens_model*>* lens = nullptr)
        : tbl_array_scene(lens ? array_list{P, X, lens} : array_list{P, X}) {}

    int n_cameras() const override { return array(cameras).size(); }
    int n_points() const override { return array(points).size(); }
    bool has_lenses() const { return has(lenses); }

    const auto& camera_array() const { return array_of<tbl_P>(cameras); }
    const auto& point_array() const { return array_of<tbl_X>(points); }
    /// Throws tnl_exception when the scene has no lenses.
    const auto& lens_array() const { return array_of<tbl_lens_model*>(lenses); }
};
