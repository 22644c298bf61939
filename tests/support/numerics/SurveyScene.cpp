/*
 * Builds a simulated aerial survey with a known answer, then wires it up for bundle adjustment.
 * The scene draws its random values from one generator with a fixed seed, so equal options give
 * equal scenes. Observations come from the true cameras and exact ground points, while the stored
 * estimates are shaken copies. The adjustment links parameter groups, arrays, scene, reprojection
 * term and bundler by address.
 */
#include "tests/support/numerics/SurveyScene.h"

#include <Eigen/Geometry>
#include <random>

#include "libs/bundle/tbl_rotation.h"

namespace quarnel::test {

SurveyScene::SurveyScene(const SurveyOptions& options) {
    constexpr double kSpacing = 30;
    constexpr double kHalfWidth = 500;
    std::mt19937 random(11);
    std::normal_distribution<double> normal;
    const auto jitter = [&] {
        // Braces fix the order of the three draws. Adding, dropping or moving a draw changes the
        // whole scene after it.
        return tnl_vector_3{normal(random), normal(random), normal(random)};
    };
    // The vector's direction is the axis and its length the angle: 0.005 gives about 0.29 degrees
    // about each axis, or 0.5 in total.
    const auto turned = [&](double angle) {
        const tnl_vector_3 omega = angle * jitter();
        return Eigen::AngleAxisd(omega.norm(), omega.normalized()).toRotationMatrix();
    };

    std::vector<tnl_matrix_3x3> attitudes;
    for (int i = 0; i < options.side * options.side; ++i) {
        const tbl_t node(kSpacing * (i % options.side), kSpacing * (i / options.side), 100);
        trueCentres.push_back(node + 3 * jitter());
        // The flip makes the camera look down: ground 100 m below has z = -100 before it and depth
        // +100 after.
        attitudes.push_back(turned(0.08) * tnl_vector_3(1, -1, -1).asDiagonal());
        centres.push_back(trueCentres.back() + 0.3 * jitter());
        rotations.push_back(tbl_quaternion_from_rotation_matrix(turned(0.005) * attitudes.back()));
    }

    std::uniform_real_distribution<double> across(-kSpacing, kSpacing * options.side);
    while (std::ssize(points) < options.points) {
        const tnl_vector_3 point{across(random), across(random), options.ground};
        tbl_track_set::position_list positions;
        std::vector<int> seenBy;
        for (int i = 0; i < cameras(); ++i) {
            // K is still in pixels here, as are the half width, kappa and the noise.
            const tnl_vector_2 ideal = (K * attitudes[i] * (point - trueCentres[i])).hnormalized();
            if (ideal.cwiseAbs().maxCoeff() > kHalfWidth) continue;
            // Distortion divides by 1 + kappa r². With kappa = 1e-7, an ideal x of 500 on the axis
            // becomes 500 / 1.025, about 487.8.
            positions.push_back(options.pixel * (ideal / (1 + options.kappa * ideal.squaredNorm()) +
                                                 options.noise * jitter().head<2>()));
            seenBy.push_back(i);
        }
        // One view cannot fix a point's depth. Tracks and points are added together below, so they
        // share an index.
        if (seenBy.size() < 2) continue;
        tracks.add_track(positions, seenBy);
        points.push_back(point + jitter().cwiseProduct(tnl_vector_3(0.3, 0.3, 0)));
    }
    // Only now does K take the units of the observations: a pixel of 0.01 turns the focal length
    // of 1000 into 10.
    K.topRows<2>() *= options.pixel;
}

// Members are built in the order of their declaration, so the groups must stay before the arrays
// that take their addresses, and those before the scene, term and bundler.
SurveyAdjustment::SurveyAdjustment(const SurveyScene& start,
                                   tbl_parameter_group<tbl_K>& calibrations,
                                   tbl_parameter_group<tbl_X>& points, tbl_lens_model& lens)
    : rotationGroup(start.rotations),
      centreGroup(start.centres),
      lensGroup(&lens, start.cameras()),
      calibrationArray(&calibrations),
      rotationArray(&rotationGroup),
      centreArray(&centreGroup),
      pointArray(&points),
      lensArray(&lensGroup),
      scene(&calibrationArray, &rotationArray, &centreArray, &pointArray, &lensArray),
      term(&scene, &start.tracks),
      bundler(&scene, &start.tracks, &term) {}

}  // namespace quarnel::test
