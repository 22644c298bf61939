#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "libs/bundle/rig/tbl_lens_pandrel.h"
#include "libs/bundle/rig/tbl_reprojection_euclidean_pandrel.h"
#include "libs/bundle/rig/tbl_rig_groups.h"
#include "libs/bundle/tbl_bundler.h"

namespace quarnel::test {

struct RigOptions {
    double noise = 0;  ///< Pixels.
    double k1 = 0;
    bool rigidPairs = false;  ///< The cameras move as two blocks of two.
    bool freeLenses = false;
    int freeRadial = 0;  ///< Coefficients of a free lens that are free, too.
    double threshold = 0;
};

/// Four cameras 200 mm from a face-sized cloud of points, all started 1 mm and 0.3 degrees off.
struct RigScene {
    static constexpr int kCameras = 4;
    static constexpr int kFixedPoints = 12;
    static constexpr int kPoints = 112;
    static constexpr double kFocalLength = 900;
    static constexpr double kPrincipalPoint = 400;

    explicit RigScene(const RigOptions& chosen);

    RigOptions options;
    std::vector<tbl_R> rotations;
    std::vector<tbl_t> centres;
    std::vector<tbl_X> points;  ///< The fixed ones first.
    tbl_track_set tracks;
};

/// Everything that the bundler needs to adjust a RigScene.
struct RigAdjustment {
    explicit RigAdjustment(const RigScene& start, std::optional<tnl_step_metric> metric = {});

    std::deque<tbl_lens_pandrel_K> lenses;
    tbl_group_lens lensGroup;
    std::unique_ptr<tbl_parameter_group<tbl_Rt>> poseGroup;
    tbl_group_X_fixed fixedPoints;
    tbl_group_X freePoints;
    tbl_parameter_array<tbl_lens_model*> lensArray;
    tbl_parameter_array<tbl_Rt> poseArray;
    tbl_parameter_array<tbl_X> pointArray;
    tbl_scene_euclidean_pandrel scene;
    tbl_reprojection_euclidean_pandrel term;
    tbl_bundler bundler;
};

}  // namespace quarnel::test
