/*
 * Adjusts a synthetic camera rig with known geometry and checks the minimum reached, the steps
 * taken and the reports. A RigScene holds the cameras, points and tracks, and a RigAdjustment
 * built from it holds the bundler and its cost term, so changes to a scene must come before the
 * adjustment is built. Calling iterate repeatedly drives the minimiser until it returns true. The
 * expected costs come from SciPy, from the same rig in other units, or from numerical differences.
 */
#include <gmock/gmock.h>

#include <sstream>

#include "tests/support/numerics/Reference.h"
#include "tests/support/numerics/RigScene.h"

namespace quarnel::test {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

const RigOptions kRigs[] = {{}, {.k1 = 2e-7, .rigidPairs = true}};

// Hands the rig to SciPy as plain matrices and returns the least cost it finds. A pose row is the
// four rotation numbers followed by the centre, seven in all. The principal point is subtracted
// from the observations because it is not among the settings passed on.
double leastCostBySciPy(const RigScene& rig) {
    tnl_matrix poses(RigScene::kCameras, 7), points(RigScene::kPoints, 3);
    tnl_matrix seen(rig.tracks.n_observations(), 2);
    for (int i = 0; i < poses.rows(); ++i) {
        poses.row(i) << rig.rotations[i].as_vector().transpose(), rig.centres[i].transpose();
    }
    for (int i = 0; i < points.rows(); ++i) points.row(i) = rig.points[i].head<3>();
    for (int i = 0; i < seen.rows(); ++i) seen.row(i) = rig.tracks.observations()[i].position;
    seen.array() -= RigScene::kPrincipalPoint;
    const tnl_vector_4 settings(RigScene::kFocalLength, rig.options.k1, RigScene::kFixedPoints,
                                rig.options.rigidPairs ? 2 : 1);
    return reference("least_cost", {settings, poses, points, seen}).at(0)(0);
}

TEST(Bundler, RecoversAnExactRigWithinThirtySteps) {
    for (const RigOptions& options : kRigs) {
        const RigScene rig(options);
        RigAdjustment adjustment(rig);
        // Makes sure that the start is well away from the solution, as the final bound would
        // otherwise prove nothing.
        ASSERT_GT(adjustment.term.rms(), 1.0);
        for (int step = 0; step < 30 && !adjustment.bundler.iterate(); ++step) {
        }
        EXPECT_LT(adjustment.term.rms(), 1e-5);
    }
}

TEST(Bundler, BothMinimisersReachSciPysCost) {
    for (RigOptions options : kRigs) {
        options.noise = 0.2;
        // Computed before a threshold is set. It can serve for the robust runs too, because a
        // robust cost equals the plain one once all observations lie within the threshold.
        const double expected = leastCostBySciPy(RigScene(options));
        // Beyond the threshold at the start, every observation ends within it.
        for (const double threshold : {0.0, 2.0}) {
            // The cost grows in proportion to the track weights, so dividing it by 100 below must
            // give SciPy's unweighted cost again.
            const double weight = threshold > 0 ? 100 : 1;
            options.threshold = threshold;
            RigScene rig(options);
            for (int t = 0; t < rig.tracks.n_tracks(); ++t) rig.tracks.set_track_weight(t, weight);
            for (const auto metric :
                 {tnl_step_metric::euclidean, tnl_step_metric::block_diagonal}) {
                RigAdjustment adjustment(rig, metric);
                while (!adjustment.bundler.iterate()) {
                }
                EXPECT_NEAR(adjustment.bundler.cost() / weight, expected, 1e-6);
            }
        }
    }
}

TEST(Bundler, StopsWhereACoarseToleranceSays) {
    const RigScene rig({.noise = 0.2});
    for (const auto tolerance : {&tnl_trust_region_newton::ftol, &tnl_trust_region_newton::gtol,
                                 &tnl_trust_region_newton::xtol}) {
        RigAdjustment adjustment(rig);
        // One tolerance at a time is made so large that the very first call has to report the end.
        adjustment.bundler.minimiser().*tolerance = 1e9;
        EXPECT_TRUE(adjustment.bundler.iterate());
    }
}

TEST(Bundler, ReachesTheSameCostInAnyUnitAndAnywhere) {
    for (RigOptions options : kRigs) {
        options.noise = 0.2;
        const RigScene start(options);
        RigAdjustment local(start);
        while (!local.bundler.iterate()) {
        }
        for (const double unit : {1e-3, 1.0, 1e3}) {
            // Centres and points move and scale together, which leaves the images as they were, so
            // the cost must not change. Near 5e9 neighbouring doubles are about 1e-6 apart, which
            // is why the costs are compared only to 1e-3.
            for (const tnl_vector_3& origin : {tnl_vector_3(0, 0, 0), tnl_vector_3(4e8, 5e9, 0)}) {
                RigScene moved = start;
                for (tbl_t& centre : moved.centres) centre = unit * (centre + origin);
                for (tbl_X& X : moved.points) X.head<3>() = unit * (X.head<3>() + origin);
                RigAdjustment adjustment(moved);
                while (!adjustment.bundler.iterate()) {
                }
                EXPECT_NEAR(adjustment.bundler.cost(), local.bundler.cost(), 1e-3);
                EXPECT_EQ(adjustment.bundler.status(), tbl_bundler::converged);
            }
        }
    }
}

TEST(Bundler, NeedsFewSteps) {
    const RigScene rig({.noise = 0.2});
    RigAdjustment adjustment(rig);
    while (!adjustment.bundler.iterate()) {
    }
    EXPECT_LE(adjustment.bundler.minimiser().newton_steps, 5);
}

TEST(Bundler, NeedsFewStepsWhereTheCostIsSmallInItsUnit) {
    RigScene rig({.noise = 0.2});
    // Such weights shrink the cost and its gradient by 1e-10 but leave the minimum where it was,
    // so a stopping rule tied to absolute sizes would show up here.
    for (int t = 0; t < rig.tracks.n_tracks(); ++t) rig.tracks.set_track_weight(t, 1e-10);
    for (const auto metric : {tnl_step_metric::euclidean, tnl_step_metric::block_diagonal}) {
        RigAdjustment adjustment(rig, metric);
        while (!adjustment.bundler.iterate()) {
        }
        EXPECT_EQ(adjustment.bundler.status(), tbl_bundler::converged);
        EXPECT_LT(adjustment.bundler.minimiser().newton_steps, 10);
    }
}

TEST(Bundler, NeedsFewStepsWhereAllStartAsOutliers) {
    // The threshold is three times the noise: wide enough for nearly all observations at the
    // solution, yet so narrow that under one in a hundred is within it at the start.
    const RigScene rig({.noise = 0.02, .threshold = 0.06});
    RigAdjustment adjustment(rig);
    EXPECT_LT(adjustment.term.inlier_fraction(), 0.01);
    while (!adjustment.bundler.iterate()) {
    }
    EXPECT_GT(adjustment.term.inlier_fraction(), 0.95);
    EXPECT_LT(adjustment.bundler.minimiser().newton_steps, 10);
}

TEST(Bundler, CalibratesRadialDistortion) {
    for (const double noise : {0.0, 0.2}) {
        const RigScene rig({.noise = noise, .k1 = 2e-7, .freeLenses = true, .freeRadial = 2});
        RigAdjustment adjustment(rig);
        for (tbl_lens_pandrel_K& lens : adjustment.lenses) {
            // The lens starts with the right focal length and centre but no distortion, so k1 has
            // to be found by the iterations.
            lens.set_lens_parameters(tnl_vector_fixed<5>(RigScene::kFocalLength,
                                                         RigScene::kPrincipalPoint,
                                                         RigScene::kPrincipalPoint, 0, 0));
        }
        while (!adjustment.bundler.iterate()) {
        }
        EXPECT_EQ(adjustment.bundler.status(), tbl_bundler::converged);
        // With noise of 0.2 on both axes an error has an rms length of 0.2 * sqrt(2), about 0.283.
        // A fit absorbs part of the noise and must end below that. The bound on k1 is then about
        // 2e-8, a tenth of its value.
        EXPECT_LT(adjustment.term.rms(), 1e-5 + noise * std::sqrt(2));
        EXPECT_NEAR(adjustment.lenses.front().k1(), rig.options.k1, 1e-12 + 1e-7 * noise);
    }
}

TEST(Bundler, ReachesTheMinimumWherePointsHaveOnlyOutliers) {
    RigScene rig({.noise = 0.3});
    tbl_track_set pairs;
    for (int t = 0; t < RigScene::kPoints; ++t) {
        // A point keeps only two of its four views, from neighbouring cameras: point 5 is seen by
        // cameras 1 and 2. For every fifth point the two views are shifted in opposite directions
        // by (20, -15), a length of 25, so neither view can vouch for the other.
        const int first = t % 4, second = (t + 1) % 4;
        const auto seen = rig.tracks.observations().subspan(4 * t, 4);
        const tnl_vector_2 mistake = t % 5 == 0 ? tnl_vector_2(20, -15) : tnl_vector_2(0, 0);
        pairs.add_track({seen[first].position + mistake, seen[second].position - mistake},
                        {first, second}, 1.0);
    }
    rig.tracks = pairs;
    for (const auto metric : {tnl_step_metric::euclidean, tnl_step_metric::block_diagonal}) {
        RigAdjustment adjustment(rig, metric);
        adjustment.bundler.minimiser().max_iterations = 500;
        while (!adjustment.bundler.iterate()) {
        }
        // The gradient is tested, not the status, since a small gradient is what marks a minimum.
        EXPECT_LT(adjustment.bundler.minimiser().gradient_norm, 0.1);
    }
}

TEST(Bundler, RobustGradientEqualsCentralDifferences) {
    for (const bool rigid : {false, true}) {
        const RigScene rig({.k1 = 2e-7, .rigidPairs = rigid, .freeLenses = true, .threshold = 5});
        RigAdjustment adjustment(rig);
        // Only this adjustment takes a step. The fresh one, built from the same rig, stays at the
        // start for the gradient checks and serves as the comparison for the rms.
        adjustment.bundler.iterate();
        RigAdjustment fresh(rig);
        // Between 5 and 95 percent inliers means that the gradient is checked on both sides of the
        // robust threshold.
        EXPECT_THAT(fresh.term.inlier_fraction(), testing::DoubleNear(0.5, 0.45));
        EXPECT_LT(adjustment.term.rms(), fresh.term.rms());

        tnl_vector x(fresh.scene.n_parameters()), g(x.size());
        fresh.scene.get_parameters(x);
        double f = 0;
        fresh.bundler.compute_f_g(x, f, g);
        // The numerical differences need a function that returns a vector, so the scalar cost is
        // wrapped in one of length 1.
        const auto cost = [&](const tnl_vector& at) {
            fresh.bundler.compute_f(at, f);
            return tnl_vector(tnl_vector::Constant(1, f));
        };
        EXPECT_LT(difference(centralDifferences(cost, x, 1e-8), g.transpose()), 1e-6 * g.norm());
        EXPECT_LT(fresh.term.check_gradient(12, x.size() - 12, x, g), 1e-4);
    }
}

TEST(Bundler, Reports) {
    const RigScene rig({.noise = 0.2});
    RigAdjustment adjustment(rig);
    adjustment.bundler.minimiser().max_iterations = 2;
    while (!adjustment.bundler.iterate()) {
    }
    EXPECT_EQ(adjustment.bundler.status_text(), "max iterations");

    std::ostringstream text, table;
    // The inner call runs first and returns the stream, so the progress line comes before the
    // report in the same text.
    adjustment.bundler.print_report(adjustment.bundler.print_progress(text));
    EXPECT_THAT(text.str(), HasSubstr(")  it: 3     PCG_it: "));
    EXPECT_THAT(text.str(), HasSubstr("\n           Success = dodgy \n"));
    adjustment.term.write_point_report(table, 1, {1, 1, 1, 1});
    EXPECT_THAT(table.str(), StartsWith("X,Y,Z,Resid,Rx_0,Ry_0,Obsx_0,Obsy_0,Theta_0,"));
    // The header and 112 rows make 113 lines, with 36 commas in each.
    EXPECT_EQ(std::ranges::count(table.str(), ','), 113 * 36);

    std::vector<std::map<std::string, double>> cameras;
    adjustment.term.camera_statistics(cameras, {2, 2, 2, 2});
    double largest = 0;
    for (auto& camera : cameras) largest = std::max(largest, camera.at("Percentile_1"));
    // The scale of 2 given for each camera doubles its residuals, so the largest top percentile
    // must be twice the largest residual.
    EXPECT_DOUBLE_EQ(largest, 2 * adjustment.term.max_residual());
    EXPECT_EQ(cameras[3].at("number"), 112);
}

TEST(Bundler, RefusesBadObservations) {
    // One case has a position that is not a number, the other a camera index of 4 where the last
    // valid one is 3.
    for (const auto& [position, camera] : {std::pair{std::nan(""), 0}, std::pair{1.0, 4}}) {
        RigScene rig({});
        // The new track needs a point of its own; without it, the exception could come from the
        // count of points and not from the bad observation.
        rig.points.push_back({1, 2, 3, 1});
        rig.tracks.add_track({{position, 0}}, {camera});
        EXPECT_THROW(RigAdjustment(rig).bundler.iterate(), tnl_exception);
    }
}

}  // namespace
}  // namespace quarnel::test
