/*
 * Runs whole adjustments on a synthetic survey and checks where they end and whether their
 * derivatives agree with central differences. Each test builds parameter groups from the survey's
 * starting values, joins them in a scene with a reprojection term, and lets a bundler iterate to
 * its end. The projective tests describe the level ground by homographies, while the Euclidean
 * ones use rotations, centres and points on a plane. Groups and lenses are handed over by address
 * or reference, so they are declared before the scene and outlive it.
 */
#include <gmock/gmock.h>

#include <Eigen/Geometry>

#include "libs/bundle/tbl_lens_pinhole.h"
#include "libs/bundle/views/tbl_lens_ravell.h"
#include "libs/bundle/views/tbl_point_groups.h"
#include "libs/bundle/views/tbl_prior_approximate_ts.h"
#include "libs/bundle/views/tbl_reprojection_projective.h"
#include "tests/support/numerics/Reference.h"
#include "tests/support/numerics/SurveyScene.h"

namespace quarnel::test {
namespace {

// The plane z = 0, as the coefficients (a, b, c, d) of ax + by + cz + d = 0.
const tnl_vector_4 kLevel(0, 0, 1, 0);

tnl_vector parametersOf(const tbl_scene& scene) {
    tnl_vector x(scene.n_parameters());
    scene.get_parameters(x);
    return x;
}

void finish(tbl_bundler& bundler) {
    while (!bundler.iterate()) {
    }
}

void expectGradientOfCost(tbl_bundler& bundler, tbl_scene& scene) {
    const tnl_vector x = parametersOf(scene);
    double f = 0;
    tnl_vector g(x.size());
    bundler.compute_f_g(x, f, g);
    // The cost is wrapped in a vector of length one so that centralDifferences returns a Jacobian
    // of one row, which is then transposed to stand beside the gradient.
    const auto cost = [&](const tnl_vector& at) {
        bundler.compute_f(at, f);
        return tnl_vector::Constant(1, f).eval();
    };
    const tnl_vector expected = centralDifferences(cost, x, 1e-7).transpose();
    // The error is relative for each parameter. The share of the cost in the denominator keeps it
    // from vanishing where a derivative is near zero.
    EXPECT_LT(((g - expected).array() / (expected.array().abs() + 1e-3 * f)).abs().maxCoeff(),
              1e-4);
    // The differences evaluate the cost at shifted parameters, so x is put back before the caller
    // goes on.
    scene.set_parameters(x);
}

/// The survey as a projective scene, in units of the focal length.
struct Homographies {
    static std::vector<tnl_matrix_3x3> ofCameras(const SurveyScene& survey) {
        std::vector<tnl_matrix_3x3> result;
        for (int i = 0; i < survey.cameras(); ++i) {
            const tbl_P P = tbl_camera_matrix({survey.rotations[i], survey.centres[i]});
            // Ground points have z = 0, so the camera's third column drops out. Points are divided
            // by 100 in ofPoints and the first two columns multiplied by 100 here, which cancels:
            // x = 50 becomes 0.5, and 0.5 * 100 is 50 again. The two must change together.
            result.emplace_back() << 100 * P.leftCols<2>(), P.col(3);
        }
        return result;
    }

    static std::vector<tnl_vector_3> ofPoints(std::vector<tnl_vector_3> points) {
        // Adding the unit z vector puts the homogeneous 1 in the third place, which is right only
        // for points with z = 0.
        for (tnl_vector_3& point : points) point = point / 100 + tnl_vector_3::UnitZ();
        return points;
    }

    explicit Homographies(const SurveyScene& survey)
        : cameraGroup(ofCameras(survey)),
          pointGroup(ofPoints(survey.points)),
          tracks(survey.tracks) {}

    tbl_group_H cameraGroup;
    tbl_group_X_at_infty pointGroup;
    tbl_track_set tracks;
    tbl_parameter_array<tbl_P> cameras{&cameraGroup};
    tbl_parameter_array<tbl_X> points{&pointGroup};
};

TEST(ProjectiveAdjustment, FitsExactDataWithAndWithoutALens) {
    for (const double kappa : {0.0, 0.05}) {
        // In pixels the distortion is 5e-8 times the squared radius. One unit of focal length is
        // 1000 pixels, so in those units it is 5e-8 * 1e6 = 0.05, the value expected from the lens
        // at the end.
        Homographies start(
            SurveyScene({.kappa = kappa * 1e-6, .pixel = 1 / SurveyScene::kFocalLength}));
        tbl_lens_ravell lens(1, 1, 0);
        tbl_group_lens_const lensGroup(&lens, 9);
        tbl_parameter_array<tbl_lens_model*> lenses(&lensGroup);
        tbl_scene_projective scene(&start.cameras, &start.points, kappa != 0 ? &lenses : nullptr);
        // Nine cameras take 9 numbers each and every point takes 3; a lens adds the one kappa that
        // all cameras share.
        EXPECT_EQ(scene.n_parameters(), 81 + 450 + (kappa != 0));
        tbl_reprojection_projective term(&scene, &start.tracks);
        tbl_bundler bundler(&scene, &start.tracks, &term);
        EXPECT_EQ(bundler.minimiser().metric, tnl_step_metric::block_diagonal);

        expectGradientOfCost(bundler, scene);
        EXPECT_TRUE(term.check_gradients());
        EXPECT_GT(term.rms() * SurveyScene::kFocalLength, 3);
        finish(bundler);
        EXPECT_LT(term.rms() * SurveyScene::kFocalLength, 1e-3);
        EXPECT_NEAR(lens.kappa(), kappa, 1e-6);
        EXPECT_TRUE(term.check_gradients());
    }
}

TEST(ProjectiveAdjustment, RefusesAMissingLens) {
    Homographies start(SurveyScene({}));
    EXPECT_THROW(tbl_scene_projective(&start.cameras, &start.points).lens_array(), tnl_exception);
    tbl_lens_pinhole lens;
    // Eight lenses cannot serve nine cameras. The scene accepts the short array, and the exception
    // comes from the reprojection term.
    tbl_group_lens_const tooFew(&lens, 8);
    tbl_parameter_array<tbl_lens_model*> lenses(&tooFew);
    tbl_scene_projective scene(&start.cameras, &start.points, &lenses);
    EXPECT_THROW(tbl_reprojection_projective(&scene, &start.tracks).rms(), tnl_exception);
}

TEST(EuclideanAdjustment, RecoversTheFocalLength) {
    const SurveyScene survey({});
    // The shared focal length starts 2% too long and must come back to 1000.
    tbl_group_K_const_f calibration(tnl_vector_3(1020, 1020, 1).asDiagonal(), survey.cameras());
    tbl_group_X_known_plane ground(survey.points, kLevel);
    tbl_lens_pinhole lens;
    SurveyAdjustment adjustment(survey, calibration, ground, lens);
    finish(adjustment.bundler);
    EXPECT_LT(adjustment.term.rms(), 1e-3);
    EXPECT_NEAR(adjustment.calibrationArray.get(0).fy, 1000, 0.01);
    EXPECT_TRUE(adjustment.term.check_gradients());
}

TEST(EuclideanAdjustment, WorksInTheCoordinatesOfAMap) {
    const tnl_vector_3 origin(4.5e5, 5.4e6, 0);
    SurveyScene survey({});
    // Moving the centres and the points by the same offset changes no image, so the survey's
    // tracks still hold. The offset has no height, so the ground stays in the plane z = 0.
    for (tbl_t& centre : survey.centres) centre += origin;
    for (tnl_vector_3& point : survey.points) point += origin;
    tbl_group_K_fixed calibration(survey.K, survey.cameras());
    tbl_group_X_known_plane fixedGround(survey.points, kLevel);
    tbl_group_X_known_plane_normal freeGround(survey.points, kLevel);
    for (const auto ground : std::vector<tbl_group_X_known_plane*>{&fixedGround, &freeGround}) {
        tbl_lens_pinhole lens;
        SurveyAdjustment adjustment(survey, calibration, *ground, lens);
        finish(adjustment.bundler);
        EXPECT_LT(adjustment.term.rms(), 1e-3);
    }
}

TEST(EuclideanAdjustment, PositionsGiveTheHeightOfTheGround) {
    for (const double height : {-4.0, 4.0}) {
        SurveyScene survey({.ground = height});
        // The points start at height 0, whatever the true height. Raising the cameras and the
        // ground together leaves the images as they are, so only the prior on the positions can
        // tell the height.
        for (tnl_vector_3& point : survey.points) point.z() = 0;
        tbl_group_K_fixed calibration(survey.K, survey.cameras());
        tbl_group_X_known_plane_normal ground(survey.points, kLevel);
        tbl_lens_pinhole lens;
        SurveyAdjustment adjustment(survey, calibration, ground, lens);
        EXPECT_THROW(tbl_prior_approximate_ts(&adjustment.scene, {}), tnl_exception);
        tbl_prior_approximate_ts positions(&adjustment.scene, survey.trueCentres);
        tbl_prior prior(&positions);
        adjustment.bundler.add_prior(&prior, 10);
        finish(adjustment.bundler);
        EXPECT_LT(adjustment.term.rms(), 1e-3);
        // The plane reads z + w = 0, so ground at height 4 has w = -4.
        EXPECT_NEAR(-ground.plane().w(), height, 1e-3);
        EXPECT_LT(difference(adjustment.centreArray.get(4), survey.trueCentres[4]), 1e-3);
    }
}

TEST(EuclideanAdjustment, GradientEqualsCentralDifferences) {
    for (const double height : {0.0, 4.0}) {
        const SurveyScene survey({.points = 40, .ground = height});
        // Skew, an off-centre principal point, unequal focal lengths and a tilted plane keep terms
        // from dropping out, so that an error in their derivatives would show.
        tbl_group_K_const_f calibration(tnl_matrix_3x3{{1000, 3, 5}, {0, 1010, -7}, {0, 0, 1}}, 9);
        tbl_group_X_known_plane_normal ground(survey.points, {0.01, 0, 1, -height});
        tbl_lens_ravell lens(1e-6, 2e-6, 0.01);
        SurveyAdjustment adjustment(survey, calibration, ground, lens);
        tbl_prior_approximate_ts positions(&adjustment.scene, survey.trueCentres);
        tbl_prior prior(&positions);
        adjustment.bundler.add_prior(&prior, 100);
        expectGradientOfCost(adjustment.bundler, adjustment.scene);
    }
}

TEST(GradientCheck, FindsAWrongDerivativeAndRestoresTheScene) {
    struct Careless : tbl_lens_ravell {
        using tbl_lens_ravell::tbl_lens_ravell;
        void lens_jacobian(const tnl_vector_3& x, const tnl_vector_2& seen,
                           tnl_matrix& out) const override {
            tbl_lens_ravell::lens_jacobian(x, seen, out);
            // Only the derivative is scaled; the residual stays that of the base class. With a
            // factor of 1.01 the two disagree by 1%.
            out *= factor;
        }
        double factor = 1;
    } lens(1e-6, 1e-6, 0.05);
    const SurveyScene survey({.points = 40});
    tbl_group_K_fixed calibration(survey.K, survey.cameras());
    tbl_group_X_known_plane ground(survey.points, kLevel);
    SurveyAdjustment adjustment(survey, calibration, ground, lens);
    const tnl_vector x = parametersOf(adjustment.scene);
    EXPECT_TRUE(adjustment.term.check_gradients());
    lens.factor = 1.01;
    EXPECT_FALSE(adjustment.term.check_gradients());

    double f = 0;
    tnl_vector g(x.size());
    adjustment.term.cost_and_gradient(f, g);
    // The last parameter is one that the factor touches, so its relative error comes out near
    // 0.01.
    EXPECT_NEAR(adjustment.term.check_gradient(x.size() - 1, 1, x, g), 0.01, 1e-4);
    EXPECT_EQ(parametersOf(adjustment.scene), x);
}

TEST(OutrightSteps, ReachTheCostOfIteratedOnesWithLessWork) {
    // The noise keeps the least cost above zero, which gives the relative tolerance below
    // something to measure.
    const SurveyScene survey({.side = 5, .points = 300, .noise = 0.5, .kappa = 5e-8});
    // The groups and the lens are built anew in each call, so both runs start from the same values
    // and differ only in their patience.
    const auto adjust = [&](int patience) {
        tbl_group_K_const_f calibration(survey.K, survey.cameras());
        tbl_group_X_known_plane ground(survey.points, kLevel);
        tbl_lens_ravell lens(1e-6, 1e-6, 0);
        SurveyAdjustment adjustment(survey, calibration, ground, lens);
        adjustment.bundler.minimiser().pcg_patience = patience;
        finish(adjustment.bundler);
        return std::pair(adjustment.bundler.cost(), adjustment.bundler.minimiser().pcg_iterations);
    };
    const auto [iteratedCost, iterations] = adjust(-1);
    const auto [cost, fewerIterations] = adjust(12);
    EXPECT_NEAR(cost, iteratedCost, 1e-8 * iteratedCost);
    EXPECT_LT(fewerIterations, iterations / 2);
}

}  // namespace
}  // namespace quarnel::test
