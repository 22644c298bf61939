/*
 * Holds multiple-view solvers to three measures: synthetic scenes with a known answer, OpenCV's
 * answers for the same points, and equations set up afresh in the tests. A seed gives a scene, its
 * points go to a solver, and nearest() reduces the solutions to their least difference from the
 * truth, with scale left free. Solvers that settle scale and sign are compared without that
 * freedom. Wrong counts must be reported as failed checks, while degenerate points must cause
 * none.
 */
#include <gmock/gmock.h>

#include <Eigen/LU>
#include <random>

#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/multiview/solvers/CameraPose3ptAlgo.h"
#include "libs/multiview/solvers/Epipolar7ptAlgo.h"
#include "libs/multiview/solvers/EpipolarLinearAlgo.h"
#include "libs/multiview/solvers/EssentialMatrix5ptAlgo.h"
#include "libs/multiview/solvers/HomographyLinearAlgo.h"
#include "libs/multiview/solvers/PolynomialRoots.h"
#include "libs/multiview/solvers/ProcrustesAnalysis.h"
#include "libs/multiview/solvers/ResectioningUtils.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"
#include "libs/numerics/linear/SVD.h"
#include "tests/libs/checks/RecordedFailures.h"
#include "tests/support/multiview/TwoViews.h"
#include "tests/support/numerics/Reference.h"

namespace quarnel::test {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pointwise;

constexpr unsigned kScenes = 1000;
const tnl_matrix_3x3 kIdentity = tnl_matrix_3x3::Identity();
const tnl_matrix_3x3 kH{{0.9, -0.2, 40}, {0.15, 1.1, -25}, {1e-4, -5e-5, 1}};

// An empty list gives HUGE_VAL, so finding nothing fails any finite bound. NaN differences are
// passed over, as std::min then keeps its first argument.
double nearest(const auto& solutions, const tnl_matrix& wanted) {
    double least = HUGE_VAL;
    for (const auto& found : solutions) least = std::min(least, differenceUpToScale(found, wanted));
    return least;
}

void expectSameSolutions(const auto& ours, const std::vector<tnl_matrix>& theirs) {
    EXPECT_EQ(ours.size(), theirs.size());
    for (const tnl_matrix& solution : theirs) EXPECT_LT(nearest(ours, solution), 1e-6);
}

/// OpenCV's fundamental matrices read single precision.
TwoViews inSinglePrecision(TwoViews s) {
    for (auto* points : {&s.x0, &s.x1}) {
        // Multiples of 1/1024 below 16384 become floats without rounding, since 14 + 10 bits fit
        // the 24-bit significand. Both sides thus solve the same problem.
        for (tnl_vector_2& x : *points) x = (x * 1024).array().round() / 1024;
    }
    return s;
}

TEST(Polynomials, HaveTheirRootsInOrder) {
    // Roots are compared place by place, so their order matters, and a multiple root is listed as
    // often as it counts. With 1e-10 in front, the exact root near 2 lies 8e-10 lower, far beyond
    // the tolerance of 1e-12: that cubic must be solved as a quadratic, without its third root
    // near -1e10.
    const std::pair<std::array<double, 4>, std::vector<double>> cases[] = {
        {{1, -6, 11, -6}, {1, 3, 2}},
        {{1, 0, -3, 2}, {-2, 1, 1}},
        {{1, 0, -3, -2}, {-1, -1, 2}},
        {{1, -3, 3, -1}, {1, 1, 1}},
        {{2, 0, 2, -20}, {2}},
        {{1e-10, 1, -3, 2}, {2, 1}},
        {{0, 1, 0, 1}, {}}};
    std::vector<double> roots;
    for (const auto& [c, expected] : cases) {
        // Multiplying coefficient k, counted from 0, by unit^k multiplies each root by unit.
        // Powers of two do this without rounding.
        for (const double unit : {1.0, 0x1p-20, 0x1p20}) {
            SolveCubic(c[0], c[1] * unit, c[2] * unit * unit, c[3] * unit * unit * unit, roots);
            for (double& root : roots) root /= unit;
            EXPECT_THAT(roots, Pointwise(DoubleNear(1e-12), expected)) << unit;
        }
    }
}

TEST(Fundamental, SevenAndEightPointsGiveTheTruth) {
    for (unsigned seed = 0; seed < kScenes; ++seed) {
        const TwoViews seven(seed, 7), more(seed, 8 + seed % 150);
        // Seven points can leave up to three matrices, of which one has to be the true one.
        EXPECT_LT(nearest(Epipolar7ptAlgo::ComputeF(seven.x0, seven.x1), seven.fundamental()), 1e-6)
            << seed;
        const tnl_matrix_3x3 F = EpipolarLinearAlgo::ComputeF(more.x0, more.x1);
        EXPECT_LT(differenceUpToScale(F, more.fundamental()), 1e-6) << seed;
        EXPECT_NEAR(F.norm(), 1, 1e-12);
    }
}

TEST(Fundamental, AgreesWithOpenCv) {
    const TwoViews s = inSinglePrecision({1, 7}), t = inSinglePrecision({2, 8});
    expectSameSolutions(Epipolar7ptAlgo::ComputeF(s.x0, s.x1),
                        reference("fundamental_matrices", {rowsOf(s.x0), rowsOf(s.x1)}));
    expectSameSolutions(std::array{EpipolarLinearAlgo::ComputeF(t.x0, t.x1)},
                        reference("fundamental_matrices", {rowsOf(t.x0), rowsOf(t.x1)}));
}

TEST(Fundamental, HasRankTwoOnNoisyPoints) {
    TwoViews s(1, 30);
    s.x1[3].y() += 20;
    // K on both sides brings the entries to comparable size and, being invertible, leaves the rank
    // as it is.
    const FixedSizeSVD<3, 3> svd(s.K.transpose() * EpipolarLinearAlgo::ComputeF(s.x0, s.x1) * s.K);
    EXPECT_LT(svd.singularValue(2), 1e-12 * svd.singularValue(0));
}

TEST(Essential, FivePointsGiveTheTruePose) {
    std::vector<tnl_matrix_3x3> solutions;
    for (unsigned seed = 0; seed < kScenes; ++seed) {
        TwoViews s(seed, 5);
        // Motion along each axis, without rotation, makes columns of the equations dependent, and
        // leaves one coordinate of every point as it was.
        if (seed < 30) s.moveTo(kIdentity, tnl_vector_3::Unit(seed % 3));
        ASSERT_TRUE(EssentialMatrix5ptAlgo::ComputeE(s.x0, s.x1, s.K, s.K, solutions)) << seed;
        EXPECT_LT(nearest(solutions, s.essential()), 1e-6) << seed;
        // An essential matrix has singular values s, s and 0; a squared norm of 2 means that s is
        // 1.
        for (const tnl_matrix_3x3& E : solutions) EXPECT_NEAR(E.squaredNorm(), 2, 1e-12);

        tmv_camera P0, P1;
        // The true matrix goes in, so this tests just the choice among the four poses it allows.
        // It does not hold the length of the motion, hence the unit centre below.
        EXPECT_TRUE(EssentialMatrix5ptAlgo::CamerasFromE(s.essential(), s.ideal(s.x0),
                                                         s.ideal(s.x1), P0, P1));
        EXPECT_LT(difference(P1, CameraUtils::ComposeP(kIdentity, s.R, s.C.normalized())), 1e-9);
    }
}

TEST(Essential, FivePointsGiveTheTruthOfAShortBaseline) {
    std::vector<tnl_matrix_3x3> solutions;
    int found = 0;
    for (unsigned seed = 0; seed < kScenes; ++seed) {
        TwoViews s(seed, 5);
        const double distance = s.X[0].norm();
        // A move of a hundredth of the distance to the first point hardly shifts the points
        // between the views, so the problem is nearly degenerate. Hence the looser 1e-3 and the 10
        // scenes in 1000 that may fail.
        s.moveTo(kIdentity, 0.01 * distance * tnl_vector_3::Unit(2));
        EssentialMatrix5ptAlgo::ComputeE(s.x0, s.x1, s.K, s.K, solutions);
        found += nearest(solutions, s.essential()) < 1e-3;
    }
    EXPECT_GE(found, kScenes * 99 / 100);
}

TEST(Essential, AgreesWithOpenCvAndRefusesAPointBehind) {
    TwoViews s(3, 5);
    std::vector<tnl_matrix_3x3> solutions;
    // The second list is already ideal and goes with the identity, so each list must be taken
    // through its own matrix.
    EssentialMatrix5ptAlgo::ComputeE(s.x0, s.ideal(s.x1), s.K, kIdentity, solutions);
    expectSameSolutions(solutions,
                        reference("essential_matrices", {rowsOf(s.x0), rowsOf(s.x1), s.K}));

    // The negative factor carries the point through the origin to the other side of the first
    // camera. moveTo() must follow, even with the same pose, to bring the image points up to date.
    s.X[4] *= -5;
    s.moveTo(s.R, s.C);
    tmv_camera P0, P1;
    EXPECT_FALSE(
        EssentialMatrix5ptAlgo::CamerasFromE(s.essential(), s.ideal(s.x0), s.ideal(s.x1), P0, P1));
}

TEST(Essential, OffersItsEliminationAids) {
    using namespace EssentialMatrix5ptAlgo;
    // Row 0 is halved to 1 2 3; taking it from row 1 leaves 0 2 8, halved to 0 1 4. The 2 above
    // the second pivot stays, as nothing is eliminated upwards.
    tnl_matrix M{{2, 4, 6}, {1, 4, 11}};
    ForwardEliminate(M);
    EXPECT_EQ(M, (tnl_matrix{{1, 2, 3}, {0, 1, 4}}));
    // Each coefficient equals its index, so a reordered vector shows where its entries came from.
    const Cubic cubic = Cubic::LinSpaced(0, 19);
    EXPECT_EQ(ToConstraintOrder(cubic).head<4>(), tnl_vector_4(0, 10, 1, 4));  // xxx yyy xxy xyy
    EXPECT_EQ(ToProductOrder(ToConstraintOrder(cubic)), cubic);
}

/// In how many scenes the true pose is found. Every pose must fit the points.
unsigned truePosesAt(double focalLength) {
    std::vector<tmv_camera> poses;
    unsigned found = 0;
    for (unsigned seed = 0; seed < kScenes; ++seed) {
        const TwoViews s(seed, 3, focalLength);
        CameraPose3ptAlgo::ComputePoses(s.ideal(s.x1), s.X, poses);
        found += nearest(poses, s.K.inverse() * s.P1) < 1e-6;
        // Up to four poses can fit three points, so the other solutions are held to the same pixel
        // error as the true one.
        for (const tmv_camera& pose : poses) {
            EXPECT_LT(difference(tmv_project(s.K * pose, s.X[2]), s.x1[2]), 1e-6) << seed;
        }
    }
    return found;
}

TEST(ThreePointPose, GivesTheTruthAndThroughALongLensNothingFalse) {
    EXPECT_EQ(truePosesAt(900), kScenes);
    // At 30000 pixels, a width of 600 pixels spans about 1.1 degrees, against 37 at 900, so the
    // rays are almost parallel. A few true poses may be missed, but the check inside truePosesAt()
    // still holds for whatever is returned.
    EXPECT_GT(truePosesAt(30000), 0.95 * kScenes);
}

TEST(ThreePointPose, AgreesWithOpenCv) {
    const TwoViews s(5, 3);
    std::vector<tmv_camera> poses;
    EXPECT_TRUE(CameraPose3ptAlgo::ComputePoses(s.ideal(s.x1), s.X, poses));
    expectSameSolutions(poses,
                        reference("three_point_poses", {rowsOf(s.ideal(s.x1)), rowsOf(s.X)}));
}

TEST(Solvers, ReportShortListsAndReadNoFurther) {
    RecordedFailures failures;
    // With eight points against two, a solver that counted by its first list alone would read past
    // the end of the second.
    const TwoViews a(1, 8), b(1, 2);
    // The one matrix put in beforehand shows that a refused call leaves the size of the list
    // alone.
    std::vector<tnl_matrix_3x3> matrices(1);
    std::vector<tmv_camera> poses;
    tnl_matrix_3x3 R;
    tnl_vector_3 t;
    EXPECT_TRUE(HomographyLinearAlgo::ComputeDLT(a.x0, b.x1).hasNaN());
    EXPECT_TRUE(HomographyLinearAlgo::ComputeDLT(b.x0, b.x1).hasNaN());
    EXPECT_TRUE(EpipolarLinearAlgo::ComputeF(a.x0, b.x1).hasNaN());
    EXPECT_THAT(Epipolar7ptAlgo::ComputeF(b.x0, b.x1), IsEmpty());
    EXPECT_FALSE(EssentialMatrix5ptAlgo::ComputeE(b.x0, b.x1, a.K, a.K, matrices));
    EXPECT_EQ(matrices.size(), 1);
    EXPECT_FALSE(CameraPose3ptAlgo::ComputePoses(b.x0, b.X, poses));
    EXPECT_FALSE(ProcrustesAnalysis::RigidTransform(a.X, b.X, R, t));
    // The texts follow the order of the calls. ComputeE() gives two, as it checks each list
    // separately.
    EXPECT_THAT(failures.expressions,
                ElementsAre("x0.size() == x1.size()", "x0.size() >= 4", "x0.size() == x1.size()",
                            "x0.size() == 7 && x1.size() == 7", "x0.size() == 5", "x1.size() == 5",
                            "xIdeal.size() == 3", "xA.size() == xB.size()"));
}

TEST(Solvers, PassQuietlyOverDegenerateSamples) {
    RecordedFailures failures;
    std::vector<tnl_matrix_3x3> matrices;
    std::vector<tmv_camera> poses;
    for (const double value : {0.1, std::nan("")}) {
        // All points coincide, first at finite coordinates and then with a NaN. The counts are
        // right, so this is an ordinary failure to solve and no check may fail.
        const std::vector<tnl_vector_2> same(8, {value, 3});
        const std::vector<tnl_vector_3> homogeneous(7, {value, 3, 1});
        const auto first = [&](int n) { return std::span(same).first(n); };
        tnl_matrix_3x3 H = kIdentity;
        EXPECT_FALSE(tmv_H_from_matches(homogeneous, TwoViews(1, 7).X, H));
        EXPECT_FALSE(tmv_H_from_matches(TwoViews(1, 7).X, homogeneous, H));
        EXPECT_FALSE(tmv_S_from_matches(TwoViews(1, 7).X, homogeneous, H));
        // Refused fits leave their output alone, so H can still serve as the identity camera
        // matrix below.
        EXPECT_EQ(H, kIdentity);
        EXPECT_TRUE(HomographyLinearAlgo::ComputeDLT(same, same).hasNaN());
        EXPECT_TRUE(EpipolarLinearAlgo::ComputeF(same, same).hasNaN());
        EXPECT_FALSE(
            CameraPose3ptAlgo::ComputePoses(first(3), std::span(homogeneous).first(3), poses));
        // Here a solver may return some matrices or none; what counts is that no NaN or infinity
        // gets out.
        Epipolar7ptAlgo::ComputeF(first(7), first(7), matrices);
        for (const tnl_matrix_3x3& F : matrices) EXPECT_TRUE(F.allFinite());
        EssentialMatrix5ptAlgo::ComputeE(first(5), first(5), H, H, matrices);
        for (const tnl_matrix_3x3& E : matrices) EXPECT_TRUE(E.allFinite());
    }
    EXPECT_THAT(failures.expressions, IsEmpty());
}

TEST(Homography, BothLinearFitsAreExactAndSigned) {
    for (const int count : {4, 5, 32, 33, 200}) {
        const PlanarMatches m(count, count, kH, 0, 0);
        const tnl_matrix_3x3 dlt =
            HomographyLinearAlgo::ComputeDLT(tmv_dehomogenize(m.first), tmv_dehomogenize(m.second));
        EXPECT_LT(difference(dlt, kH.normalized()), 1e-10);
        tnl_matrix_3x3 H;
        // Homogeneous points scaled by -3 are still the same points, so H must keep the sign of
        // kH. The comparison frees its length but not its sign.
        ASSERT_TRUE(tmv_H_from_matches(m.first, tmv_transform_points(-3 * kH, m.first), H));
        EXPECT_LT(difference(H.normalized(), kH.normalized()), 1e-10);
    }
    const std::vector<tnl_vector_2> square{{0, 0}, {2, 0}, {0, 2}, {2, 2}};
    // The centroid is (1, 1) and each corner lies sqrt(2) from it. The scale stands in the last
    // entry: (0, 0) goes to (-1, -1, 1.414), which is at distance 1 from the origin.
    EXPECT_EQ(tmv_conditioning_2d(square),
              (tnl_matrix_3x3{{1, 0, -1}, {0, 1, -1}, {0, 0, std::sqrt(2)}}));
}

TEST(Homography, FourPairsThatDetermineNoneAreRefused) {
    using Points = std::vector<tnl_vector_3>;
    const Points square{{0, 0, 1}, {9, 0, 1}, {9, 9, 1}, {0, 9, 1}};
    // (2, 4, 2) is (1, 2) again in homogeneous form, so equal points need not have equal
    // coordinates.
    const Points oneTwice{{1, 2, 1}, {7, 3, 1}, {2, 4, 2}, {4, 8, 1}};
    const Points threeInLine{{0, 0, 1}, {3, 1, 1}, {9, 3, 1}, {1, 7, 1}};
    tnl_matrix_3x3 H = kIdentity;
    for (const Points& degenerate : {oneTwice, threeInLine}) {
        EXPECT_FALSE(tmv_H_from_matches(square, degenerate, H));
        EXPECT_FALSE(tmv_H_from_matches(degenerate, square, H));
    }
    // The identity maps these points exactly, but so do other matrices: a perfect fit is not
    // enough.
    EXPECT_FALSE(tmv_H_from_matches(oneTwice, oneTwice, H));
    EXPECT_EQ(H, kIdentity);
}

TEST(Homography, TheFitToNoisyPointsIsTheNullVectorOfAllEquations) {
    const PlanarMatches m(1, 100, kH, 3, 0);
    const tnl_matrix_3x3 T1 = tmv_conditioning_2d(m.first), T2 = tmv_conditioning_2d(m.second);
    tnl_matrix A = tnl_matrix::Zero(200, 9);
    for (int i = 0; i < 200; ++i) {
        // Each pair gives two rows, stating y.z (h_r . x) - y[r] (h_3 . x) = 0 for r = 0 and 1,
        // where the unknowns are the rows of H one after the other. Row 5, for example, belongs to
        // pair 2 with r = 1, and its first three entries stay zero.
        const tnl_vector_3 x = T1 * m.first[i / 2], y = T2 * m.second[i / 2];
        A.row(i).segment<3>(3 * (i % 2)) = y.z() * x;
        A.row(i).tail<3>() = -y[i % 2] * x;
    }
    tnl_matrix_3x3 H;
    ASSERT_TRUE(tmv_H_from_matches(m.first, m.second, H));
    const tnl_vector h = NullVector(A);
    // What least squares minimise depends on the coordinates, so H is taken into the conditioned
    // ones, in which A was set up.
    EXPECT_LT(differenceUpToScale(T2 * H * T1.inverse(), tnl_matrix_3x3::Map(h.data())), 1e-12);
}

TEST(Homography, BothLinearFitsMakeAsMuchOfNoisyPoints) {
    double dltSquares = 0, squares = 0;
    for (unsigned seed = 0; seed < 100; ++seed) {
        const PlanarMatches m(seed, 50, kH, 1, 0);
        const tnl_matrix_3x3 dlt =
            HomographyLinearAlgo::ComputeDLT(tmv_dehomogenize(m.first), tmv_dehomogenize(m.second));
        dltSquares += std::pow(m.cornerError(dlt), 2);
        tnl_matrix_3x3 H;
        ASSERT_TRUE(tmv_H_from_matches(m.first, m.second, H));
        squares += std::pow(m.cornerError(H), 2);
    }
    // The two fits may differ in a single scene, so their squared errors are summed over all 100
    // before they are compared.
    EXPECT_NEAR(dltSquares / squares, 1, 0.05);
}

TEST(Homography, TheUncertaintyIsTheScatterOfFitsToNoisyPoints) {
    const tnl_vector_2 places[] = {{0, 0}, {900, 700}};
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 0.7);
    std::vector<tnl_vector_3> first;
    for (int i = 0; i < 60; ++i) first.emplace_back(random() % 400, random() % 300, 1);
    double squaredErrors = 0, variances = 0;
    for (unsigned scene = 0; scene < kScenes; ++scene) {
        std::vector<tnl_vector_3> second;
        for (const tnl_vector_3& x : first) {
            const tnl_vector_2 y = tmv_transfer(kH, x.head<2>());
            second.emplace_back(y.x() + noise(random), y.y() + noise(random), 1);
        }
        tnl_matrix_3x3 H;
        ASSERT_TRUE(tmv_H_from_matches(first, second, H));
        // (900, 700) lies well outside the 400 by 300 field of the points, where errors in H grow.
        // tmv_H_uncertainty() is not told the noise and has to judge by the matches; over all
        // scenes its root mean square must agree with the real error within 10 percent.
        squaredErrors += (tmv_transfer(H, places[1]) - tmv_transfer(kH, places[1])).squaredNorm();
        variances += std::pow(tmv_H_uncertainty(first, second, H, places), 2);
    }
    EXPECT_NEAR(std::sqrt(variances / squaredErrors), 1, 0.1);

    for (tnl_vector_3& x : first) x.y() = 40 + noise(random);  // all but in line
    std::vector<tnl_vector_3> second = first;
    for (tnl_vector_3& x : second) x.x() += noise(random);
    // The points hardly fix the map across their line, so the uncertainty must be large although
    // the residuals are small.
    EXPECT_GT(tmv_H_uncertainty(first, second, kIdentity, places), 100);
    for (int i = 0; i < 60; ++i) {  // in line, but for errors that a fit follows
        first[i].y() = 40 + 0.1 * noise(random);
        second[i].y() = 40 + noise(random);
    }
    tnl_matrix_3x3 H;
    ASSERT_TRUE(tmv_H_from_matches(first, second, H));
    // Across the line there are only errors, of 0.07 in first and 0.7 in second, which a fit can
    // mistake for a stretch. The result must be unbounded, not just large.
    EXPECT_EQ(tmv_H_uncertainty(first, second, H, places), HUGE_VAL);
    for (const int count : {4, 20}) {
        first.assign(count, {1, 2, 1});
        EXPECT_EQ(tmv_H_uncertainty(first, first, kIdentity, places), HUGE_VAL);
    }
}

TEST(Similarity, IsTheTotalLeastSquaresFit) {
    for (const double scale : {0.3, 4.0}) {
        // 0.6 and 0.8 make a rotation, and dividing by the last entry, 1 / scale, multiplies by
        // scale. S comes with 1 as its last entry, hence the comparison with scale * truth.
        const tnl_matrix_3x3 truth{{0.6, 0.8, 7}, {-0.8, 0.6, -9}, {0, 0, 1 / scale}};
        const PlanarMatches exact(1, 2, truth, 0, 0), noisy(1, 20, truth, 30, 0);
        tnl_matrix_3x3 S;
        ASSERT_TRUE(tmv_S_from_matches(exact.first, exact.second, S));
        EXPECT_LT(difference(S, scale * truth), 1e-9);

        tnl_matrix u = rowsOf(noisy.first), v = rowsOf(noisy.second), B(40, 3);
        u = (u.rowwise() - u.colwise().mean()).eval();
        v = (v.rowwise() - v.colwise().mean()).eval();
        // Centring removes the translation, which leaves a and b of the matrix {{a, b}, {-b, a}}.
        // The rows state a u0 + b u1 = v0 and a u1 - b u0 = v1 for the vector (a, b, 1). Its null
        // vector allows for errors in both images, not just the second.
        B << u.col(0), u.col(1), -v.col(0), u.col(1), -u.col(0), -v.col(1);
        ASSERT_TRUE(tmv_S_from_matches(noisy.first, noisy.second, S));
        EXPECT_LT(differenceUpToScale(tnl_vector_3(S(0, 0), S(0, 1), 1), NullVector(B)), 1e-12);
    }
}

TEST(Procrustes, AlignsByProperRotations) {
    const TwoViews s(1, 6);
    const auto mapped = [&](const tnl_matrix_3x3& M) {
        std::vector<tnl_vector_3> points = s.X;
        for (tnl_vector_3& X : points) X = M * X + s.C;
        return points;
    };
    double scale = 0;
    tnl_matrix_3x3 R;
    tnl_vector_3 t;
    ASSERT_TRUE(ProcrustesAnalysis::SimilarityTransform(s.X, mapped(2 * s.R), scale, R, t));
    EXPECT_LT(difference(scale * R, 2 * s.R) + difference(t, s.C), 1e-12);
    // -R is a reflection, which no rotation reproduces; the fit must still succeed with a proper
    // rotation.
    ASSERT_TRUE(ProcrustesAnalysis::RigidTransform(s.X, mapped(-s.R), R, t));
    EXPECT_NEAR(R.determinant(), 1, 1e-12);
    // Ones() has rank one and puts all points on a line, about which the rotation is undetermined.
    EXPECT_FALSE(ProcrustesAnalysis::RigidTransform(mapped(tnl_matrix_3x3::Ones()), s.X, R, t));
}

TEST(Procrustes, RefusesALineThatOnlyErrorsWiden) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> along(-500, 500);
    std::normal_distribution<double> normal;
    const auto error = [&] { return tnl_vector_3(normal(random), normal(random), normal(random)); };
    // Errors have a standard deviation of 1 on each axis. At width 0 they alone spread the points
    // across the line, so the turn about it is unknown and the fit must be refused, even with just
    // three points.
    for (const auto& [width, points] : {std::pair(0, 20), {30, 20}, {0, 3}, {60, 3}}) {
        std::vector<tnl_vector_3> flown, measured;
        for (int i = 0; i < points; ++i) {
            const tnl_vector_3 X(along(random), width * normal(random), 0);
            flown.push_back(X + error());
            measured.push_back(X + tnl_vector_3(5e5, 5.4e6, 100) + error());
        }
        tnl_matrix_3x3 R;
        tnl_vector_3 t;
        EXPECT_EQ(ProcrustesAnalysis::RigidTransform(flown, measured, R, t), width > 0) << points;
    }
}

TEST(KnownCentre, GivesRotationAndFocalLength) {
    const TwoViews two(1, 2), many(1, 20);
    tnl_matrix_3x3 half = two.K, K, R;
    half.diagonal().head<2>() /= 2;
    ResectioningUtils::ResectWithKnownCentre(two.x1, two.X, half, two.C, K, R);
    EXPECT_LT(difference(K, two.K) + difference(R, two.R), 1e-8);

    ResectioningUtils::ResectWithKnownCentre(many.x1, many.X, many.K, many.C, K, R);
    EXPECT_LT(difference(K, many.K) + difference(R, many.R), 1e-8);
    ResectioningUtils::ResectWithKnownCentre(many.x1, many.X, half, many.C, K, R);
    EXPECT_LT(difference(K, many.K) + difference(R, many.R), 1e-6);

    K = half;
    // One point given twice spans no angle, so it says nothing about the focal length.
    EXPECT_FALSE(ResectioningUtils::FocalLengthFromTwoPoints(
        two.x1, std::vector<tnl_vector_3>(2, two.X[0]), two.C, K));
    ResectioningUtils::RefineFocalLength({}, {}, R, two.C, K);
    // Holds only if both the refusal and the refinement without points left K alone.
    EXPECT_EQ(K, half);
}

TEST(KnownCentre, OfTwoFocalLengthsTakesTheNearer) {
    // To one side of the principal point, both 600 and 1200 pixels put these at one angle.
    const std::vector<tnl_vector_2> x{{600, 0}, {1200, 0}};
    for (const double f : {600.0, 1200.0}) {
        const std::vector<tnl_vector_3> X{{600, 0, f}, {1200, 0, f}};
        // The rays open by 63.4 - 45 = 18.4 degrees at 600 and by 45 - 26.6 = 18.4 at 1200.
        // Starting 20 percent too long gives 720, nearer to 600, and then 1440, nearer to 1200, so
        // each solution has to be chosen once.
        tnl_matrix_3x3 K = tnl_vector_3(1.2 * f, 1.2 * f, 1).asDiagonal();
        ASSERT_TRUE(ResectioningUtils::FocalLengthFromTwoPoints(x, X, tnl_vector_3::Zero(), K));
        EXPECT_NEAR(K(0, 0), f, 1e-6);
    }
}

TEST(KnownCentre, FindsTheFocalLengthFromPointsInOneCorner) {
    const TwoViews s(1, 300);
    std::vector<tnl_vector_2> x;
    std::vector<tnl_vector_3> X;
    for (std::size_t i = 0; i < s.X.size(); ++i) {
        // Within a small part of the image, a change of focal length looks much like a slight
        // rotation, which makes the two hard to separate.
        if (s.x1[i].x() > 400 || s.x1[i].y() > 300) continue;
        x.push_back(s.x1[i]);
        X.push_back(s.X[i]);
    }
    ASSERT_GT(x.size(), 5);
    for (const double factor : {0.5, 0.9, 1.1, 2.0}) {
        const tnl_matrix_3x3 start = s.K * tnl_vector_3(factor, factor, 1).asDiagonal();
        tnl_matrix_3x3 K, R;
        ResectioningUtils::ResectWithKnownCentre(x, X, start, s.C, K, R);
        // The starts run from 450 to 1800. Stopping short of 900 would also leave an error in R,
        // so both are checked.
        EXPECT_NEAR(K(0, 0), 900, 1e-3) << factor;
        EXPECT_LT(difference(R, s.R), 1e-6) << factor;
    }
}

}  // namespace
}  // namespace quarnel::test
