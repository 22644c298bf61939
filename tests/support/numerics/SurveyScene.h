#pragma once

#include <vector>

#include "libs/bundle/tbl_bundler.h"
#include "libs/bundle/views/tbl_camera_groups.h"
#include "libs/bundle/views/tbl_reprojection_euclidean.h"

namespace quarnel::test {

struct SurveyOptions {
    int side = 3;  ///< Cameras along each side of the grid.
    int points = 150;
    double ground = 0;  ///< Its height.
    double noise = 0;   ///< Pixels.
    double kappa = 0;   ///< For each square pixel.
    double pixel = 1;   ///< Its size in the units of K and the observations.
};

/// A grid of cameras 30 m apart and 100 m up that look down, a little askew, on level ground.
/// The estimates of cameras and points are some 0.5 m and 0.5 degrees off.
struct SurveyScene {
    static constexpr double kFocalLength = 1000;

    explicit SurveyScene(const SurveyOptions& options);

    int cameras() const { return static_cast<int>(centres.size()); }

    tnl_matrix_3x3 K{{kFocalLength, 0, 0}, {0, kFocalLength, 0}, {0, 0, 1}};
    std::vector<tbl_t> trueCentres;
    std::vector<tbl_R> rotations;
    std::vector<tbl_t> centres;
    std::vector<tnl_vector_3> points;
    tbl_track_set tracks;
};

/// Everything that the bundler needs to adjust a SurveyScene with these borrowed groups.
struct SurveyAdjustment {
    SurveyAdjustment(const SurveyScene& start, tbl_parameter_group<tbl_K>& calibrations,
                     tbl_parameter_group<tbl_X>& points, tbl_lens_model& lens);

    tbl_group_R rotationGroup;
    tbl_group_t centreGroup;
    tbl_group_lens_const lensGroup;
    tbl_parameter_array<tbl_K> calibrationArray;
    tbl_parameter_array<tbl_R> rotationArray;
    tbl_parameter_array<tbl_t> centreArray;
    tbl_parameter_array<tbl_X> pointArray;
    tbl_parameter_array<tbl_lens_model*> lensArray;
    tbl_scene_euclidean scene;
    tbl_reprojection_euclidean term;
    tbl_bundler bundler;
};

}  // namespace quarnel::test
