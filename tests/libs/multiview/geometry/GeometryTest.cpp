/*
 * Compares camera, conditioning, triangulation, epipolar, polygon, homography, plane and lens
 * functions with known geometry or with numbers from reference(). TwoViews supplies two cameras,
 * world points and their images, to which the tests add noise, a scale, a sign or a distant origin
 * that the result should withstand. RecordedFailures collects the text of failed checks while
 * execution goes on, so a test can see both which precondition was broken and what came back.
 * Where a quantity has a free factor, differenceUpToScale() takes the place of difference().
 */
#include <gmock/gmock.h>

#include <Eigen/LU>

#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/multiview/geometry/ConditioningUtils.h"
#include "libs/multiview/geometry/EpipolarErrorMetrics.h"
#include "libs/multiview/geometry/EpipolarUtils.h"
#include "libs/multiview/geometry/HomographyErrorMetrics.h"
#include "libs/multiview/geometry/PlaneUtils.h"
#include "libs/multiview/geometry/PolygonUtils.h"
#include "libs/multiview/geometry/TriangulationUtils.h"
#include "libs/multiview/tmv_projective.h"
#include "libs/multiview/tmv_radial_div_uu.h"
#include "libs/multiview/tmv_triangulate.h"
#include "libs/numerics/tnl_random.h"
#include "tests/libs/checks/RecordedFailures.h"
#include "tests/support/multiview/TwoViews.h"
#include "tests/support/numerics/Reference.h"

namespace quarnel::test {
namespace {

using namespace CameraUtils;
using namespace ConditioningUtils;
using namespace MultiView;
using namespace PolygonUtils;
using namespace TriangulationUtils;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

const tnl_matrix_3x3 kIdentity = tnl_matrix_3x3::Identity();

TEST(Cameras, DecomposeAsSciPyDoes) {
    RecordedFailures failures;
    const TwoViews scene(1, 1);
    // The upper triangular factor on the left adds skew and leaves the rotation alone, since the
    // product with K is still upper triangular. The factor 3 must vanish from K, and so must the
    // sign of -P below; that is why composing again needs the 3 put back.
    const tmv_camera P = 3 * tnl_matrix_3x3{{1, 0.01, 0}, {0, 1, 0}, {0, 0, 1}} * scene.P1;
    const auto scipy = reference("camera_factors", {P});
    const auto [K, R, C] = DecomposeP(P);
    EXPECT_LT(difference(K, scipy[0]), 1e-8);
    EXPECT_LT(difference(R, scipy[1]), 1e-8);
    EXPECT_LT(difference(C, scipy[2]), 1e-8);
    const DecomposedP negated = DecomposeP(-P);
    EXPECT_LT(difference(negated.K, K) + difference(negated.R, R) + difference(negated.C, C),
              1e-12);
    EXPECT_LT(difference(tmv_P_centre(P), tmv_homogenize(C).normalized()), 1e-12);
    EXPECT_LT(difference(3 * ComposeP(K, R, C), P), 1e-9);
    EXPECT_LT(difference(IntrinsicCamera(scene.P1), scene.P0), 1e-9);
    EXPECT_LT(difference(P * CompletionTransform(P), CanonicalCamera()), 1e-10);
    // Image y runs downwards, so up is the negated second row of R.
    EXPECT_LT(difference(UpVector(P), -scene.R.row(1).transpose()), 1e-12);
    EXPECT_LT(difference(PrincipalAxis(-P), scene.R.row(2).transpose()), 1e-12);
    EXPECT_NEAR(AspectRatio(P), 1.02, 1e-12);
    EXPECT_THAT(failures.expressions, IsEmpty());

    DecomposeP(tmv_camera::Zero());
    EXPECT_THAT(failures.expressions, Contains("K(2,2) > 0"));
}

TEST(Cameras, KnowWhatIsInFrontWhateverTheSigns) {
    const TwoViews scene(2, 1);
    const tnl_vector_4 ahead = tmv_homogenize(scene.X[0]), behind(0, 0, -50, 1);
    // Negating the camera or the homogeneous point flips the sign of the projection's third
    // coordinate, so depth must take both signs into account. The point (0, 0, 1, 0) is a
    // direction with no finite position and does not count as in front.
    for (const double sign : {1.0, -2.0}) {
        EXPECT_TRUE(IsInFrontOfAll(std::vector<tmv_camera>{scene.P0, sign * scene.P1}, -ahead));
        EXPECT_FALSE(IsInFront(sign * scene.P1, behind));
        EXPECT_NEAR(camera_point_depth(camera_depth_info(sign * scene.P0), behind), -50, 1e-12);
    }
    EXPECT_FALSE(IsInFront(scene.P0, {0, 0, 1, 0}));
}

TEST(Cameras, ConvertFieldsOfView) {
    // Half the width over tan(45) gives 320, and half the height over tan(30) gives 240 * sqrt(3).
    // Doubling K below changes no angle, as its last entry doubles too.
    const tnl_matrix_3x3 K = KFromFOV(90, 60, 640, 480);
    const double fy = 240 * std::sqrt(3);
    EXPECT_LT(difference(K, tnl_matrix_3x3{{320, 0, 320}, {0, fy, 240}, {0, 0, 1}}), 1e-10);
    EXPECT_LT(difference(KFromHorizontalFOV(90, fy / 320, 640, 480), K), 1e-10);
    tnl_vector_2 fov;
    FOVFromK(2 * K, 640, 480, fov.x(), fov.y());
    EXPECT_LT(difference(fov, tnl_vector_2(90, 60)), 1e-12);
    tnl_vector_3 x = K * tnl_vector_3(1, 2, 3);
    ApplyInverseK(K, x);
    EXPECT_LT(difference(x, tnl_vector_3(1, 2, 3)), 1e-12);

    // Known video sizes have pixels that are not square, and other sizes count as square. The
    // display ratio includes the pixel shape: 720 / 576 * 16 / 15 = 4 / 3. The vertical angle for
    // 720 x 480 likewise uses 1.5 * 8 / 9 = 4 / 3, so it is 2 * atan(3 / 4) = 73.74 degrees.
    EXPECT_DOUBLE_EQ(PixelAspectRatio(720, 480), 8.0 / 9);
    EXPECT_DOUBLE_EQ(PixelAspectRatio(1440, 1080), 4.0 / 3);
    EXPECT_EQ(PixelAspectRatio(1000, 600), 1);
    EXPECT_DOUBLE_EQ(DisplayAspectRatio(720, 576), 4.0 / 3);
    EXPECT_DOUBLE_EQ(DisplayAspectRatio(1000, 600), 5.0 / 3);
    EXPECT_NEAR(VerticalFOVFromHorizontal(90, 720, 480), 73.739795, 1e-6);
}

TEST(Conditioning, CentresAndScales) {
    Polygon square{{3, 3}, {7, 3}, {7, 7}, {3, 7}};
    // The centre (5, 5) goes to the origin and the half side 2 becomes 1, so corner (7, 7) lands
    // on (1, 1).
    Condition(ConditionerFromPoints(square), square);
    EXPECT_LT(difference(square[2], tnl_vector_2(1, 1)), 1e-15);

    RecordedFailures failures;
    tnl_matrix_3x3 C = ConditionerFromImage(128, 64, 2);
    // The altered entry is reported and not applied, so the third coordinate stays 2 instead of
    // becoming 4. The point is (128, 64), which is 64 and 32 from the middle; divided by 128 and
    // by 128 * 2 that is 0.5 and 0.125, and times the third coordinate 2 it is 1 and 0.25.
    C(2, 2) = 2;
    EXPECT_EQ(Condition(C, tnl_vector_3(256, 128, 2)), tnl_vector_3(1, 0.25, 2));
    EXPECT_THAT(failures.expressions, ElementsAre("C[2][2] == 1.0"));
}

TEST(Triangulation, EveryFormFindsTheTruePoints) {
    const TwoViews s(3, 4);
    const tnl_matrix_3x3 C = ConditionerFromImage(1000, 750, 1.02);
    // The order matters: a pixel x becomes 2 * (x + 5), as the loop below repeats for the points.
    // P2 shares the centre of P1, so the depth still comes from the baseline to P0.
    const tmv_camera P2 = ScaleCamera(TranslateCamera(s.P1, 5, 7), 2);
    Polygon x2 = s.x1;
    for (tnl_vector_2& x : x2) x = 2 * (x + tnl_vector_2(5, 7));

    std::vector<tnl_vector_4> two, three, optimal;
    Triangulate2ViewPoints(C, s.P0, s.P1, s.x0, s.x1, two);
    Triangulate3ViewPoints(C, s.P0, s.P1, P2, s.x0, s.x1, x2, three);
    TriangulateOptimal2ViewPoints(s.P0, s.P1, s.x0, s.x1, optimal);
    for (int i = 0; i < 4; ++i) {
        tnl_vector_4 many = tnl_vector_4::Zero();
        TriangulateNView(many, C, std::array{s.P0, P2}, std::array{s.x0[i], x2[i]});
        for (const tnl_vector_4& X : {two.at(i), three.at(i), optimal.at(i), many}) {
            EXPECT_LT(difference(X, tmv_homogenize(s.X[i])), 1e-9);
        }
    }
}

TEST(Triangulation, GivesTheSamePointInAnyUnitAndAboutAnyOrigin) {
    const TwoViews s(3, 1);
    // With noise the rays do not meet, so the answer depends on how each method weighs the errors,
    // which is where a dependence on unit or origin would show.
    const tnl_vector_2 x0 = s.x0[0] + tnl_vector_2(0.4, -0.3), x1 = s.x1[0];
    const auto triangulate = [&](double scale, const tnl_vector_3& origin) {
        // toLocal divides by scale and subtracts the origin, so a world point is scale * (local +
        // origin). Filling the last column also restores the corner to 1, which the division had
        // changed. Applying toLocal to the results makes them comparable with the first call.
        tnl_matrix_4x4 toLocal = tnl_matrix_4x4::Identity() / scale;
        toLocal.col(3) << -origin, 1;
        const std::array cameras{tmv_camera(s.P0 * toLocal), tmv_camera(s.P1 * toLocal)};
        std::array<tnl_vector_4, 3> X;
        TriangulateNView(X[0], ConditionerFromImage(1000, 750, 1), cameras, std::array{x0, x1});
        X[1] = TriangulateOptimal2View(cameras[0], cameras[1], x0, x1);
        tmv_triangulate_linear(X[2], cameras, std::array{tmv_homogenize(x0), tmv_homogenize(x1)});
        for (tnl_vector_4& point : X) point = toLocal * point;
        return X;
    };
    const auto expected = triangulate(1, {0, 0, 0});
    const tnl_vector_3 earthCentred(4.1e6, 1.2e6, 4.7e6);
    for (const double scale : {1e-3, 1.0, 1e3}) {
        const auto X = triangulate(scale, earthCentred);
        for (int form = 0; form < 3; ++form) EXPECT_LT(difference(X[form], expected[form]), 1e-5);
    }
}

TEST(Triangulation, RaysThatAreAlmostParallelDoNotMeetTooSoon) {
    // The parallax is 1000 * 0.01 / 10 = 1 pixel, and the vertical mismatch is 1 pixel as well. An
    // unweighted algebraic error grows with depth, so least squares could shrink the vertical part
    // by drawing the point nearer.
    const double f = 1000, baseline = 0.01, depth = 10;
    const tnl_matrix_3x3 K = tnl_vector_3(f, f, 1).asDiagonal();
    const std::array cameras{ComposeP(K, kIdentity, {0, 0, 0}),
                             ComposeP(K, kIdentity, {baseline, 0, 0})};
    // Across the baseline, where it says nothing about the depth, the error is as large as the
    // parallax.
    const std::array x{tnl_vector_2(0, 0.5), tnl_vector_2(-f * baseline / depth, -0.5)};
    tnl_vector_4 linear;
    tmv_triangulate_linear(linear, cameras, std::array{tmv_homogenize(x[0]), tmv_homogenize(x[1])});
    for (const tnl_vector_4& X :
         {Triangulate2View(kIdentity, cameras[0], cameras[1], x[0], x[1]), linear}) {
        EXPECT_LT(difference(X, tnl_vector_4(0, 0, depth, 1)), 1e-3);
    }
}

TEST(Triangulation, RefusesListsThatDoNotMatch) {
    RecordedFailures failures;
    const TwoViews s(3, 4);
    const tmv_points_2d fewer = std::span(s.x1).first(3);
    // The old entry must go as well, so that a refused call does not leave something that looks
    // like a result. The other forms refuse differently: LinearTriangulator returns NaN, and
    // TriangulateNView leaves its argument as it was.
    std::vector<tnl_vector_4> results(1);
    Triangulate2ViewPoints(kIdentity, s.P0, s.P1, s.x0, fewer, results);
    Triangulate3ViewPoints(kIdentity, s.P0, s.P1, s.P1, s.x0, s.x1, fewer, results);
    TriangulateOptimal2ViewPoints(s.P0, s.P1, s.x0, fewer, results);
    EXPECT_THAT(results, IsEmpty());
    EXPECT_TRUE(LinearTriangulator({s.P0, s.P1}).Triangulate(fewer.first(1)).hasNaN());
    tnl_vector_4 untouched(1, 2, 3, 4);
    TriangulateNView(untouched, kIdentity, std::array{s.P0, s.P1}, fewer);
    EXPECT_EQ(untouched, tnl_vector_4(1, 2, 3, 4));
    EXPECT_THAT(failures.expressions, SizeIs(4));
}

TEST(Epipolar, CorrectsMatchesAsOpenCvDoes) {
    const TwoViews s(4, 1);
    const tnl_matrix_3x3 F = EpipolarUtils::FundamentalFromCameras(s.P0, s.P1);
    EXPECT_LT(differenceUpToScale(F, s.fundamental()), 1e-10);
    EXPECT_LT(
        differenceUpToScale(EpipolarUtils::TransformFundamental(s.essential(), 2 * s.K, s.K), F),
        1e-10);
    tmv_camera P0, P1;
    EpipolarUtils::CamerasFromFundamental(F, P0, P1);
    EXPECT_LT(differenceUpToScale(EpipolarUtils::FundamentalFromCameras(P0, P1), F), 1e-10);

    const tnl_vector_2 noisy0 = s.x0[0] + tnl_vector_2(2, -1),
                       noisy1 = s.x1[0] + tnl_vector_2(1, 3);
    const auto opencv = reference("correct_matches", {F, noisy0.transpose(), noisy1.transpose()});
    tnl_vector_2 x0 = noisy0, x1 = noisy1;
    EpipolarUtils::CorrectMatch(F, x0, x1);
    EXPECT_LT(difference(x0.transpose(), opencv[0]), 1e-4);
    EXPECT_LT(difference(x1.transpose(), opencv[1]), 1e-4);
    const double moved = (x0 - noisy0).squaredNorm() + (x1 - noisy1).squaredNorm();
    // For small noise the Sampson distance approximates the squared movement of the exact
    // correction, here to 1%. The factor 7 must cancel.
    EXPECT_NEAR(EpipolarSampsonDistance(7 * F)(noisy0, noisy1) / moved, 1, 0.01);
    const tnl_vector_4 X = TriangulateOptimal2View(s.P0, s.P1, noisy0, noisy1);
    EXPECT_LT(difference(tmv_project(s.P1, X.head<3>()), x1), 1e-4);
}

TEST(Polygons, HullsAndClippingAgreeWithGeos) {
    tnl_sample_uniform uniform;
    std::vector<tnl_matrix> clouds;
    tnl_matrix areas(200, 3);
    for (int pair = 0; pair < areas.rows(); ++pair) {
        Polygon hulls[2], common;
        for (Polygon& hull : hulls) {
            // Whole numbers, so that edges and corners often coincide.
            const auto coordinate = [&] { return std::floor(uniform(0, 6)); };
            for (int i = 0; i < 5; ++i) hull.push_back({coordinate(), coordinate()});
            // The cloud is saved first because ConvexHull writes its result over its own input.
            clouds.push_back(rowsOf(hull));
            ConvexHull(hull, hull);
            EXPECT_TRUE(IsConvex(hull));
        }
        // Clip has to accept a first polygon of either direction. SignedArea of the second hull is
        // compared with a plain area, which also shows that hulls come out counter-clockwise.
        if (pair % 2 == 1) MakeClockwise(hulls[0]);
        Clip(hulls[0], hulls[1], common);
        areas.row(pair) << Area(hulls[0]), SignedArea(hulls[1]), Area(common);
    }
    EXPECT_LT(difference(areas, reference("hulls_and_overlaps", clouds)[0]), 1e-12);
}

TEST(Polygons, KeepTheirOrderAndKnowTheirSides) {
    const Polygon square{{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    Polygon clockwise = square, result;
    EXPECT_EQ(MakeClockwise(clockwise), 1);
    EXPECT_TRUE(IsClockwise(clockwise));
    EXPECT_TRUE(IsClockwiseAtCorner(clockwise));
    // The repeated first corner makes an edge of length zero, which has no direction to judge by.
    EXPECT_TRUE(IsCounterClockwiseAtCorner(Polygon{{0, 0}, {0, 0}, {1, 0}, {1, 1}}));
    EXPECT_TRUE(Clip(clockwise, square, result));
    // The result runs counter-clockwise although the first polygon was clockwise.
    EXPECT_EQ(result, (Polygon{{0, 1}, {0, 0}, {1, 0}, {1, 1}}));
    EXPECT_FALSE(ClipRectangle(2, 0, 1, 1, square, result));
    EXPECT_FALSE(Clip(Polygon(3, {0, 0}), square, result));
    // The inner point and the one halfway along an edge are dropped, and the hull starts at (0,
    // 0).
    ConvexHull(Polygon{{1, 1}, {0.5, 0.5}, {0, 1}, {0.5, 0}, {1, 0}, {0, 0}}, result);
    EXPECT_EQ(result, square);
    EXPECT_FALSE(IsConvex(Polygon{{0, 0}, {2, 0}, {1, 1}, {2, 2}, {0, 2}}));
    for (const Polygon& polygon : {square, clockwise}) {
        // The qualification is needed because the bare name means the gmock matcher here.
        EXPECT_TRUE(PolygonUtils::Contains(polygon, {0.5, 0.2}));
        EXPECT_FALSE(PolygonUtils::Contains(polygon, {1.5, 0.2}));
    }
    // The lines y = x and y = 6 - 2x meet at x = 2, beyond the given points, so these are lines
    // and not segments.
    EXPECT_EQ(LineIntersection({0, 0}, {1, 1}, {0, 6}, {1, 4}), tnl_vector_2(2, 2));
}

TEST(Homographies, OverlapAndDistance) {
    const tnl_matrix_3x3 doubling = tnl_vector_3(2, 2, 1).asDiagonal();
    // The overlap is the common area over the larger of the two areas. Doubling gives 5000 /
    // 20000, and the shift by (25, -10) gives 75 * 40 / 5000 = 0.6. With -0.02 the denominator 1 -
    // 0.02x is zero at x = 50, inside the picture; with 0.02 the same happens to the inverse. Both
    // count as no overlap, as does the singular matrix.
    const std::pair<tnl_matrix_3x3, double> cases[] = {
        {-kIdentity, 1},
        {doubling, 0.25},
        {doubling.inverse(), 0.25},
        {tnl_matrix_3x3{{1, 0, 25}, {0, 1, -10}, {0, 0, 1}}, 0.6},
        {tnl_matrix_3x3{{1, 0, 0}, {0, 1, 0}, {-0.02, 0, 1}}, 0},
        {tnl_matrix_3x3{{1, 0, 0}, {0, 1, 0}, {0.02, 0, 1}}, 0},
        {tnl_vector_3(1, 0, 1).asDiagonal(), 0}};
    for (const auto& [H, overlap] : cases) {
        EXPECT_NEAR(HomographyOverlap(H, 0, 0, 100, 50), overlap, 1e-12) << H;
    }
    EXPECT_EQ(HomographyArea(doubling, 3, 4, 100, 50), 20000);
    // Forward, (1, 1) goes to (2, 2), a squared distance of 4 from (4, 2). Backward, (4, 2) goes
    // to (2, 1), a squared distance of 1 from (1, 1). The mean is 2.5.
    EXPECT_EQ(HomographyTransferDistance(doubling)({1, 1}, {4, 2}), 2.5);

    tnl_vector_2 x0(0, 0), x1(2, 0);
    testing::internal::CaptureStderr();
    // The two points meet halfway at (1, 0), so the residual -2 printed before the tab is 0 after
    // it.
    HomographySampsonDiagnostic(kIdentity, x0, x1);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "0 -2\t0 0\n");
    EXPECT_EQ(x0, tnl_vector_2(1, 0));
}

TEST(Thresholds, AreChiSquareQuantiles) {
    RecordedFailures failures;
    // With two degrees of freedom the quantile is -2 * ln(0.01) = 9.21. The epipolar distance has
    // one, and sigma enters squared: 3.841 * 4 = 15.37. Confidences of 0 and 1 are reported but
    // still give their limits, whereas 1.5 is reported and then throws.
    EXPECT_NEAR(HomographyInlierThreshold(0.99, 1), 9.210340, 1e-6);
    EXPECT_NEAR(EpipolarInlierThreshold(0.95, 2), 15.365835, 1e-6);
    EXPECT_EQ(HomographyInlierThreshold(0, 1), 0);
    EXPECT_EQ(HomographyInlierThreshold(1, 1), HUGE_VAL);
    EXPECT_THROW(EpipolarInlierThreshold(1.5, 1), std::domain_error);
    EXPECT_EQ(failures.expressions,
              std::vector<std::string>(3, "confidenceFrac > 0 && confidenceFrac < 1.0"));
}

TEST(Planes, AreFittedAmongOutliersAndRepeatedPoints) {
    tnl_sample_uniform uniform;
    // Ten copies of one point and 30 of the 60 others lie on z = 5, so 40 of 70 do, well above the
    // quantile of 0.4. A sample made of the copies spans no plane.
    std::vector<tnl_vector_3> points(10, {0, 0, 5});
    for (int i = 0; i < 60; ++i) {
        points.push_back({uniform(-9, 9), uniform(-9, 9), i % 2 ? 5 : uniform(-9, 9)});
    }
    const tnl_vector_4 plane = FitPlaneLeastQuantile(points, 0.4, 100);
    // Multiplying by z removes the sign, as (0, 0, -1, 5) describes the same plane.
    EXPECT_LT(difference(plane * plane.z(), tnl_vector_4(0, 0, 1, -5)), 1e-12);
    EXPECT_TRUE(FitPlaneLeastQuantile(std::span(points).first(10), 0.4, 100).isZero());

    RecordedFailures failures;
    EXPECT_TRUE(FitPlaneLeastQuantile(points, 1, 100).isZero());
    EXPECT_TRUE(FitPlaneLeastQuantile({}, 0.5, 100).isZero());
    EXPECT_THAT(failures.expressions, SizeIs(2));
}

TEST(Planes, AreFoundAmongSixPoints) {
    // The last four points share z = 5. Three points always fit a plane of their own and are
    // already half of six, so a zero residual on the sample itself must not decide the choice.
    const std::vector<tnl_vector_3> points{{1, 2, 3}, {7, 1, 9}, {0, 0, 5},
                                           {4, 0, 5}, {0, 4, 5}, {3, 9, 5}};
    const tnl_vector_4 plane = FitPlaneLeastQuantile(points, 0.5, 1000);
    EXPECT_LT(differenceUpToScale(plane, tnl_vector_4(0, 0, 1, -5)), 1e-12);
}

TEST(Planes, AreNotMadeUpForPointsInALine) {
    tnl_sample_uniform uniform;
    for (const double error : {0.0, 0.02}) {
        for (const tnl_vector_3& origin : {tnl_vector_3(0, 0, 0), tnl_vector_3(4e6, 1e6, 5e6)}) {
            std::vector<tnl_vector_3> points;
            for (int i = 0; i < 50; ++i) {
                const tnl_vector_3 miss(uniform(-1, 1), uniform(-1, 1), uniform(-1, 1));
                // Countless planes contain a line, and with noise of at most 0.02 per axis a
                // sample would merely pick one at random. The answer must be zero, also far out
                // where rounding is coarser.
                points.push_back(origin + uniform(0, 90) * tnl_vector_3(0.3, 0.5, 0.1) +
                                 error * miss);
            }
            EXPECT_TRUE(FitPlaneLeastQuantile(points, 0.5, 1000).isZero()) << error << origin;
        }
    }
}

TEST(Planes, InduceHomographiesThatDecomposeAgain) {
    for (unsigned seed = 0; seed < 20; ++seed) {
        const TwoViews s(seed, 1);
        const tnl_vector_3 normal = tnl_vector_3(0.2, -0.3, 1).normalized();
        const tnl_vector_4 plane(normal.x(), normal.y(), normal.z(), -normal.dot(s.X[0]));
        const tnl_matrix_3x3 H = PlaneInducedHomography(s.P0, s.P1, plane);
        EXPECT_LT(difference(tmv_transfer(H, s.x0[0]), s.x1[0]), 1e-8);
        // One view is enough here: its ray meets the known plane in a single point.
        const tnl_vector_4 X =
            tmv_triangulate_on_plane(std::array{tmv_homogenize(s.x1[0])}, std::array{s.P1}, plane);
        EXPECT_LT(difference(tmv_dehomogenize(X), s.X[0]), 1e-9);

        tmv_camera P[2];
        tnl_vector_4 planes[2];
        const double scale = seed % 2 ? -3 : 3;
        ASSERT_TRUE(
            tmv_decompose_H(scale * s.K.inverse() * H * s.K, P[0], planes[0], P[1], planes[1]));
        // A calibrated homography has two decompositions, and their order is open, so the one
        // whose normal is closer to the truth is taken as right. Its baseline has length 1, which
        // puts plane distances in units of |C|; hence the factor in the check of w. The other
        // solution must induce the same homography.
        const int right = planes[1].head<3>().dot(normal) > planes[0].head<3>().dot(normal);
        EXPECT_LT(difference(P[right], ComposeP(kIdentity, s.R, s.C.normalized())), 1e-8);
        EXPECT_NEAR(planes[right].w() * s.C.norm(), plane.w(), 1e-8);
        const tnl_matrix_3x3 other =
            PlaneInducedHomography(CanonicalCamera(), P[1 - right], planes[1 - right]);
        EXPECT_LT(differenceUpToScale(s.K * other * s.K.inverse(), H), 1e-8);
        // A pure rotation shows no plane, and an essential matrix is singular, so neither can be
        // decomposed.
        EXPECT_FALSE(tmv_decompose_H(s.R, P[0], planes[0], P[1], planes[1]));
        EXPECT_FALSE(tmv_decompose_H(s.essential(), P[0], planes[0], P[1], planes[1]));

        const tnl_vector_3 utm(5e5, 5.4e6, 100);
        // Moving the plane along with the cameras changes its last coordinate by -normal * utm, so
        // the images stay the same.
        const tnl_vector_4 far(plane.x(), plane.y(), plane.z(), plane.w() - normal.dot(utm));
        const tnl_matrix_3x3 same = PlaneInducedHomography(ComposeP(s.K, kIdentity, utm),
                                                           ComposeP(s.K, s.R, s.C + utm), far);
        EXPECT_LT((tmv_transfer(same, s.x0[0]) - s.x1[0]).norm(), 1e-5);
    }
}

TEST(DivisionModel, MapsBothWaysWithinItsRange) {
    tmv_radial_div_uu lens;
    lens.set_from_lens(
        {.width = 100, .height = 50, .sx = 200, .sy = 50, .cx = 5, .cy = 7, .k = 0.5});
    // Offsets are divided by 1 + k * r * r, with a radius unit of 100 in x and 200 in y. The point
    // (105, 7) has radius 1 and divisor 1.5. For (55, -93) the offsets are 0.5 and -0.5 units, the
    // divisor is 1.25, and 50 and -100 become 40 and -80.
    const std::pair<tnl_vector_2, tnl_vector_2> cases[] = {{{5, 7}, {5, 7}},
                                                           {{105, 7}, {5 + 100 / 1.5, 7}},
                                                           {{5, 207}, {5, 7 + 200 / 1.5}},
                                                           {{55, -93}, {45, -73}}};
    for (const auto& [ideal, seen] : cases) {
        tnl_vector_2 out;
        lens.distort_point(ideal, out);
        EXPECT_LT(difference(out, seen), 1e-12);
        lens.undistort_point(seen, out);
        EXPECT_LT(difference(out, ideal), 1e-12);
    }
    double x = -1, y = -1;
    // With k = 0.5 the seen radius r / (1 + 0.5 * r * r) peaks at 0.707 for r = 1.414. A seen
    // radius of 0.75 therefore has no origin, and 1.42 lies past the peak.
    EXPECT_FALSE(lens.undistort(80, 7, x, y));
    EXPECT_FALSE(lens.distort(5 + 142, 7, x, y)) << "would come back among nearer points";
    // With k = -1 the divisor 1 - r * r reaches zero at radius 1. Refused calls leave x and y as
    // they were, which the last two lines check for all three.
    lens.set(0, 0, -1, 100, 50, 100, 50);
    EXPECT_FALSE(lens.distort(0, 100, x, y));
    EXPECT_EQ(x, -1);
    EXPECT_EQ(y, -1);
}

}  // namespace
}  // namespace quarnel::test
