/*
 * Tests camera matrices, epipolar geometry, triangulation, subpixel peaks and progress reporting
 * against values known beforehand. The geometric tests build views with camera(), project a chosen
 * world point through them and feed the image points back, so the answer can be held against the
 * point that went in. Where no such truth exists, reference() supplies the expected numbers. kK
 * must stay defined above kCameras, because camera() reads it while kCameras is being initialised.
 */
#include <gmock/gmock.h>

#include <Eigen/Geometry>

#include "libs/multiview/progress/tmv_progress.h"
#include "libs/multiview/tmv_epipolar.h"
#include "libs/multiview/tmv_rotation.h"
#include "libs/multiview/tmv_subpixel_peak.h"
#include "libs/multiview/tmv_triangulate.h"
#include "tests/support/numerics/Reference.h"

namespace quarnel::test {
namespace {

const tnl_matrix_3x3 kK{{900, 2, 400}, {0, 910, 300}, {0, 0, 1}};

tmv_camera camera(double angle, const tnl_vector_3& centre) {
    const tnl_matrix_3x3 M = kK * tmv_rotation_y(angle) * tmv_rotation_x(angle / 3);
    return camera_matrix_compose(M, -M * centre);
}

// Centres near z = -200 look towards the origin from different sides. The third view is unrotated,
// so the point (10, -20, 5) lies (10, 40, 215) from its centre and appears at x = 400 + (900 * 10
// + 2 * 40) / 215 = 442.2, y = 300 + 910 * 40 / 215 = 469.3.
const std::vector kCameras = {camera(-0.4, {-90, 5, -200}), camera(0.3, {70, 20, -190}),
                              camera(0, {0, -60, -210})};

TEST(Camera, DecomposesAndKnowsCoincidentCentres) {
    tnl_matrix_3x3 K;
    tmv_camera Rt;
    // A camera matrix is defined up to a factor, so neither 3e9 nor a minus sign may reach K or
    // turn the rotation into a reflection, whose determinant is -1.
    EXPECT_TRUE(camera_matrix_decompose_KRt(3e9 * kCameras[0], K, Rt, true));
    EXPECT_LT(difference(K, kK), 1e-9);
    EXPECT_TRUE(camera_matrix_decompose_KRt(-kCameras[0], K, Rt, false));
    EXPECT_NEAR(Rt.leftCols<3>().determinant(), 1, 1e-12);
    EXPECT_FALSE(
        tmv_is_nonzero(fundamental_matrix_from_cameras(kCameras[0], camera(0.2, {-90, 5, -200}))));
}

TEST(Camera, AShortBaselineFarFromTheOriginIsNotOneCentre) {
    // The centres are 6.4e6 from the origin and at most 1 apart. Last-column entries near 5e9 are
    // rounded in steps of about 1e-6, so equal centres may not come out exactly equal, while the
    // baseline of 1 must still count.
    const tnl_vector_3 far(4e6, 3e6, 4e6);
    const auto hasBaseline = [&](const tnl_vector_3& offset) {
        return tmv_is_nonzero(
            fundamental_matrix_from_cameras(camera(0.1, far), camera(0.2, far + offset)));
    };
    EXPECT_TRUE(hasBaseline({1, 0, 0}));
    EXPECT_FALSE(hasBaseline({0, 0, 0}));
}

TEST(Camera, TwoViewsKeepTheirDigitsFarFromTheOrigin) {
    const tnl_vector_3 far(4.5e8, 5.4e9, 2e5);  // a map grid, in millimetres
    // Shifting cameras and point together leaves the images unchanged, so x1 and x2 can come from
    // the small coordinates, without rounding from the large ones. In P1 and P2 the last column
    // reaches 910 * 5.4e9 = 4.9e12, where neighbouring doubles are 0.001 apart.
    const tmv_camera P1 = camera(-0.4, far + tnl_vector_3(-90, 5, -200));
    const tmv_camera P2 = camera(0.3, far + tnl_vector_3(70, 20, -190));
    const tnl_vector_4 local(10, -20, 5, 1);
    const tnl_vector_3 x1 = kCameras[0] * local, x2 = kCameras[1] * local;
    EXPECT_LT(tmv_epipolar_distance2(fundamental_matrix_from_cameras(P1, P2), x1, x2), 1e-6);
    tnl_vector_4 X;
    tmv_triangulate_two_view_svd(X, P1, P2, x1, x2);
    EXPECT_LT(difference(X.hnormalized() - far, local.head<3>()), 1e-3);
    tmv_triangulate_linear_svd(X, std::array{P1, P2}, std::array{x1, x2});
    EXPECT_LT(difference(X.hnormalized() - far, local.head<3>()), 1e-3);
}

TEST(Epipolar, HelpersAgreeOnACorrespondence) {
    const tnl_vector_4 X(10, -20, 5, 1);
    const std::vector<tnl_vector_3> first{kCameras[0] * X}, second{kCameras[1] * X};
    const tnl_matrix_3x3 F = fundamental_matrix_from_cameras(kCameras[0], kCameras[1]);
    EXPECT_LT(tmv_epipolar_distance2(F, first[0], second[0]), 1e-16);
    tnl_matrix A;
    tmv_eight_point_design_matrix(A, first, second);
    EXPECT_NEAR(A.row(0).dot(tnl_vector::Map(F.data(), 9)), 0, 1e-6);

    tmv_camera P1, P2;
    tmv_cameras_from_fundamental(F, P1, P2);
    // A fundamental matrix leaves its sign open, hence the absolute values.
    EXPECT_LT(difference(fundamental_matrix_from_cameras(P1, P2).cwiseAbs(), F.cwiseAbs()), 1e-9);
    tnl_matrix_3x3 E, back;
    tmv_essential_from_fundamental(E, F, kK, kK);
    tmv_fundamental_from_essential(back, E, kK, kK);
    EXPECT_LT(difference(back, F), 1e-9);
    // P2 becomes [I | (-1, 0, 0)], with its centre at (1, 0, 0). Seen from there and from the
    // origin, the point (0, 0, 5) has rays that enclose atan(1 / 5).
    P2.setIdentity();
    P2(0, 3) = -1;
    EXPECT_NEAR(tmv_triangulation_angle(P1, P2, {0, 0, 5, 1}), std::atan(0.2), 1e-12);
    // The declared return type makes Eigen evaluate the product while the temporary transform
    // still exists; a deduced type would keep a reference to it. The shift takes (70, -8, -4) back
    // to (0, 0, 5).
    const auto elsewhere = [](const tmv_camera& P) -> tmv_camera {
        return kK * P * Eigen::Affine3d(Eigen::Translation3d(-70, 8, 9)).matrix();
    };
    EXPECT_NEAR(tmv_triangulation_angle(elsewhere(P1), elsewhere(P2), {70, -8, -4, 1}),
                std::atan(0.2), 1e-12);
}

TEST(Triangulation, OptimalCorrectionEqualsOpenCVsAtAnyScale) {
    const tnl_matrix_3x3 F = fundamental_matrix_from_cameras(kCameras[0], kCameras[1]);
    tnl_matrix first(20, 2), second(20, 2);
    for (int i = 0; i < 20; ++i) {
        const tnl_vector_4 X = (50 * tnl_vector_3::Random()).eval().homogeneous();
        first.row(i) = (kCameras[0] * X).hnormalized() + 3 * tnl_vector_2::Random();
        second.row(i) = (kCameras[1] * X).hnormalized();
    }
    const auto expected = reference("correct_matches", {F, first, second});
    for (const double scale : {1.0, 1e-3, 10.0}) {
        // A third coordinate of 1 / scale multiplies the pixel position by scale: at scale 10,
        // (400, 300, 0.1) means (4000, 3000). S on both sides of F undoes this, so the corrected
        // points, divided by scale, must equal the reference in pixels.
        const tnl_matrix_3x3 S = tnl_vector_3(1 / scale, 1 / scale, 1).asDiagonal();
        for (int i = 0; i < 20; ++i) {
            tnl_vector_3 x1(first(i, 0), first(i, 1), 1 / scale),
                x2(second(i, 0), second(i, 1), 1 / scale);
            tmv_optimal_correction(S * F * S, x1, x2);
            EXPECT_LT(difference(x1.hnormalized().transpose() / scale, expected.at(0).row(i)),
                      1e-6);
            EXPECT_LT(difference(x2.hnormalized().transpose() / scale, expected.at(1).row(i)),
                      1e-6);
        }
    }
}

TEST(Triangulation, EveryMethodFindsThePoint) {
    const tnl_vector_3 truth(10, -20, 5);
    std::vector<tnl_vector_3> seen;
    for (const tmv_camera& P : kCameras) seen.push_back(P * truth.homogeneous());
    // The start is off by 1 in each coordinate, far more than the tolerance, so a method that
    // leaves its argument untouched fails.
    std::vector<tnl_vector_4> found(6, tnl_vector_4(11, -19, 6, 1));
    tmv_triangulate_gauss_newton(found[0], kCameras, seen);
    tmv_triangulate_linear_svd(found[1], kCameras, seen);
    tmv_two_view_triangulator(kCameras[0], kCameras[1]).triangulate(found[2], seen[0], seen[1]);
    tmv_triangulate_robust(found[3], kCameras, seen, 100);
    tmv_backproject_optimize(kCameras, seen, found[4], false, 1000);
    // Multiplying by z makes the shift 50 pixels whatever the homogeneous scale. It has to follow
    // the calls above, which use the third view undisturbed.
    seen[2].x() += 50 * seen[2].z();
    std::vector<double> weights;
    tmv_backproject_optimize_weighted_robust_reweighted(kCameras, seen, std::vector(3, 1.0),
                                                        found[5], weights, 400, 100);
    EXPECT_EQ(weights[2], 0);
    for (const tnl_vector_4& X : found) EXPECT_LT(difference(X.hnormalized(), truth), 1e-6);
}

TEST(Triangulation, NullVectorsGiveTheSamePointInAnyUnit) {
    const auto triangulate = [](double unit) -> tnl_vector_3 {
        const std::array cameras{camera(0, {0, 0, 0}), camera(0, {0.1 * unit, 0, 0})};
        // A shift of 2 pixels at focal length 900 and baseline 0.1 means a depth of 900 * 0.1 / 2
        // = 45. The vertical 0.7 keeps the rays from meeting, so there is no exact null vector and
        // a poorly scaled system would answer differently in each unit.
        const std::array<tnl_vector_3, 2> seen{{{400, 300, 1}, {398, 300.7, 1}}};
        tnl_vector_4 X;
        tmv_triangulate_linear_svd(X, cameras, seen);
        return X.hnormalized() / unit;
    };
    const tnl_vector_3 inMetres = triangulate(1), inKilometres = triangulate(0.001);
    EXPECT_GT(inMetres.norm(), 10);
    EXPECT_LT(difference(inKilometres, inMetres), 1e-6);
}

TEST(Triangulation, RefiningNoisyViewsEqualsSciPy) {
    const std::vector weights{1.0, 0.25, 2.0};
    const tnl_matrix positions{{380, 215}, {441, 190}, {446, 480}};
    std::vector<tnl_vector_3> seen;
    for (const auto position : positions.rowwise()) seen.emplace_back(position[0], position[1], 1);
    const auto expected = reference("nearest_point", {positions, tnl_vector_3(weights.data()),
                                                      kCameras[0], kCameras[1], kCameras[2]});

    tnl_vector_4 X;
    tmv_triangulate_linear(X, kCameras, seen);
    // The cost is flat around its minimum, so it agrees with the reference more closely than the
    // position does.
    EXPECT_NEAR(tmv_backproject_optimize(kCameras, seen, weights, X, 1000), expected.at(1)(0),
                1e-6);
    EXPECT_LT(difference(X.hnormalized(), expected.at(0)), 1e-3);
}

TEST(Triangulation, ReweightingBringsAPointBackThatStartsBeyondTheThreshold) {
    const tnl_vector_3 truth(10, -20, 5);
    std::vector<tnl_vector_3> seen;
    for (const tmv_camera& P : kCameras) seen.push_back(P * truth.homogeneous());
    // The start is 50 off in x and y, which in the third view is about 210 pixels each way.
    // Weights that vanish for such errors would leave nothing to pull the point back.
    tnl_vector_4 X(60, 30, 5, 1);
    std::vector<double> weights;
    tmv_backproject_optimize_weighted_robust_reweighted(kCameras, seen, std::vector(3, 1.0), X,
                                                        weights, 1, 100);
    EXPECT_LT(difference(X.hnormalized(), truth), 1e-4);
    EXPECT_GT(weights[0], 0.99);
}

TEST(Triangulation, ReweightingEndsForAPointThatIsNotFinite) {
    const std::vector<tnl_vector_3> seen(3, {400, 300, 1});
    // Comparisons with NaN are false, and w = 0 has no finite position, so the loop must not
    // depend on the error becoming small. X is a copy because the call writes to it.
    for (tnl_vector_4 X : {tnl_vector_4(NAN, 0, 0, 1), tnl_vector_4(0, 0, 1, 0)}) {
        std::vector<double> weights;
        tmv_backproject_optimize_weighted_robust_reweighted(kCameras, seen, std::vector(3, 1.0), X,
                                                            weights, 1, 100);
        EXPECT_EQ(weights[0], 0);
    }
}

TEST(Triangulation, KnowsRaysThatMeetBehindAndFallsBackOnTheFirstRay) {
    std::vector<tnl_vector_3> seen;
    for (const tmv_camera& P : kCameras) {
        // The point is behind the cameras, so its third coordinate is negative. Normalising
        // removes that sign, and the images then look like those of a point in front.
        seen.push_back((P * tnl_vector_4(0, 0, -900, 1)).hnormalized().homogeneous());
    }
    tnl_vector_4 X;
    EXPECT_FALSE(tmv_triangulate_first_last(kCameras, seen, X));
    EXPECT_LT(tmv_point_depth(kCameras[0], X), 0);

    bool failed = false;
    tmv_triangulate_robust(X, std::span(kCameras).first(1), seen, 100, &failed);
    EXPECT_TRUE(failed);
    EXPECT_NEAR((X.hnormalized() - tnl_vector_3(-90, 5, -200)).norm(), 100, 1e-9);
    EXPECT_LT(camera_reprojection_distance2(kCameras[0], X, seen[0]), 1e-12);
    EXPECT_FALSE(tmv_point_behind_camera(kCameras[0], X));
    // Camera and image point are homogeneous, so flipping or scaling them must give the same point
    // ahead of the camera, with w = 1 as no division precedes the comparison.
    for (const double scale : {-1.0, 3.0}) {
        tnl_vector_4 same;
        tmv_point_on_ray(same, scale * kCameras[0], -seen[0], 100);
        EXPECT_LT((same - X.hnormalized().homogeneous()).norm(), 1e-9);
    }
}

TEST(SubpixelPeak, FindsAQuadraticsTop) {
    double samples[9], dx = 0, dy = 0, value = 0;
    int scaled[9], ix = 0, iy = 0;
    for (int k = 0; k < 9; ++k) {
        // The top is at column 1.25 and row 0.625, which is (0.25, -0.375) from the middle sample.
        // Times 1024 the samples are whole numbers, so the cast loses nothing; the integer version
        // answers in 1/256 steps: 64 and -96.
        samples[k] = 10 - std::pow(k % 3 - 1.25, 2) - std::pow(k / 3 - 0.625, 2);
        scaled[k] = static_cast<int>(1024 * samples[k]);
    }
    for (const bool smoothed : {false, true}) {
        EXPECT_TRUE(tmv_subpixel_peak(samples, dx, dy, value, smoothed));
        EXPECT_LT(difference(tnl_vector_3(dx, dy, value), tnl_vector_3(0.25, -0.375, 10)), 1e-6);
    }
    tmv_subpixel_peak_int(scaled, ix, iy);
    EXPECT_EQ(std::pair(ix, iy), std::pair(64, -96));
}

TEST(Progress, MapsRangesAndDropsSmallSteps) {
    struct : tmv_progress_gui {
        void set_fraction(double x) override { fractions.push_back(x); }
        void set_text(const char* text) override { texts.push_back(text); }
        std::vector<double> fractions;
        std::vector<std::string> texts;
    } sink;
    {
        tmv_progress_root root(&sink, "Title", true);
        tmv_progress half = root.sub_progress(0.5, 1);
        // Half of the upper half ends at 0.5 + 0.5 * 0.5 = 0.75. Then 0.5005 maps to 0.75025, too
        // small a step, 0.1 would go backwards, and 0.75 gives 0.875. The closing 1 arrives by the
        // end of the block.
        half.sub_progress(0, 0.5).update(1, "Inner");
        for (const double x : {0.5005, 0.1, 0.75}) half.update(x);
    }
    EXPECT_THAT(sink.fractions, testing::ElementsAre(0, 0.75, 0.875, 1));
    EXPECT_THAT(sink.texts[1],
                testing::MatchesRegex("Inner. Estimated Finish: [0-9]+:[0-9]{2} [ap]m"));
}

}  // namespace
}  // namespace quarnel::test
