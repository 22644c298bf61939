/*
 * Tests the bundle adjuster, which refines cameras and points until projected points fit the
 * observed pixels and the priors. Scenes are made by projecting points through known cameras and
 * adding errors, or come from a Python script that also gives the least cost. A test sets cameras
 * and points first, then adds the observations and priors that refer to them by index, calls
 * solve, and reads the results and the report. Others check what must stay unchanged, how failures
 * are told, and that nothing is written to stderr.
 */
#include "core/src/vision/georegistration/adjuster/BundleAdjuster.h"

#include <gmock/gmock.h>

#include <numbers>
#include <numeric>
#include <sstream>

#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "libs/numerics/rotations/RotationRepresentations.h"
#include "tests/libs/checks/RecordedFailures.h"
#include "tests/support/Process.h"

namespace quarnel::vision {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using enum BundleAdjuster::State;

// Reads as many numbers as the fixed size of the matrix and stores them in its memory order, so
// the script has to print them in that order.
template <class Matrix>
Matrix read(std::istream& in) {
    Matrix matrix;
    for (int i = 0; i < matrix.size(); ++i) in >> matrix.data()[i];
    return matrix;
}

std::vector<int> upTo(int count) {
    std::vector<int> indices(count);
    std::iota(indices.begin(), indices.end(), 0);
    return indices;
}

// The principal point (320, 180) is the middle of a picture of 640 x 360.
tnl_matrix_3x3 intrinsics(double focalLength) {
    return tnl_matrix_3x3{{focalLength, 0, 320}, {0, focalLength, 180}, {0, 0, 1}};
}

// The script's output is read strictly in order: the counts, the cameras with centre, rotation and
// focal length, the points, the pixels camera by camera, three pairs of tie pixel and tie point,
// and last the least cost.
TEST(BundleAdjusterPeerTest, ReachesTheCostOfSciPy) {
    for (const bool estimateBias : {false, true}) {
        std::istringstream in(
            test::runPython("tests/core/src/vision/georegistration/adjuster/least_cost.py",
                            {std::to_string(estimateBias)}));
        int M = 0, N = 0;
        in >> M >> N;
        std::vector<tmv_camera> cameras;
        std::vector<tnl_matrix_3x3> rotations;
        std::vector<double> focalLengths(M), heights;
        for (double& focalLength : focalLengths) {
            const auto centre = read<tnl_vector_3>(in);
            rotations.push_back(read<tnl_matrix_3x3>(in));
            in >> focalLength;
            cameras.push_back(
                CameraUtils::ComposeP(intrinsics(focalLength), rotations.back(), centre));
        }
        std::vector<tnl_vector_3> points, tiePoints;
        for (int n = 0; n < N; ++n) {
            heights.push_back(points.emplace_back(read<tnl_vector_3>(in)).z());
        }

        BundleAdjuster adjuster;
        adjuster.setCameras(cameras, std::vector(M, kVariable));
        adjuster.setPoints(points, std::vector(N, kVariable));
        adjuster.setFocalPriors(upTo(M), focalLengths, std::vector(M, 20.0), true);
        // The standard deviations are written in degrees and converted to radians.
        const tnl_vector_3 angleSigmas = tnl_vector_3(1, 0.3, 2) * std::numbers::pi / 180;
        adjuster.setAnglePriors(upTo(M), rotations, std::vector(M, angleSigmas), true);
        adjuster.setEstimateAngleBias(estimateBias);
        adjuster.setHeightPriors(upTo(N), heights, std::vector(N, 5.0), true);
        std::vector<tnl_vector_2> pixels, tiePixels;
        for (int i = 0; i < M * N; ++i) {
            // Observations are numbered camera by camera: number i belongs to camera i / N and
            // point i % N. The loop that sums the squares below uses the same numbering.
            adjuster.addObservation(i / N, i % N, pixels.emplace_back(read<tnl_vector_2>(in)), 1,
                                    false);
        }
        for (int i = 0; i < 3; ++i) {
            tiePixels.push_back(read<tnl_vector_2>(in));
            tiePoints.push_back(read<tnl_vector_3>(in));
        }
        // The three tie points are all seen by the last camera.
        adjuster.setTiePoints(std::vector(3, M - 1), tiePixels, tiePoints, 2, false);
        double least = 0;
        // A stream that has failed once stays failed, so this one check also covers the reads
        // before it.
        ASSERT_TRUE(in >> least);

        ASSERT_TRUE(adjuster.solve());
        const BundleAdjusterReport& r = adjuster.getReport();
        // Turns a root mean square back into the sum of squares that it was made from, so that the
        // terms can be added up to the total cost.
        const auto cost = [](int count, double rms) { return count * rms * rms; };
        const double ours = cost(M * N, r.rmsObservationsFinal) + cost(3, r.rmsTiePointsFinal) +
                            cost(M, r.rmsFocalPriorsFinal) + cost(M, r.rmsAnglePriorsFinal) +
                            cost(N, r.rmsHeightPriorsFinal);
        EXPECT_NEAR(ours / least, 1, 1e-3);
        RecordProperty(estimateBias ? "with_bias" : "without_bias", std::to_string(ours / least));
        // Makes sure that the start was far from the solution, or reaching the least cost would
        // prove little.
        EXPECT_GT(r.rmsObservationsInitial, 10);

        std::vector<bool> isInlier;
        adjuster.getCameras(cameras);
        adjuster.getPoints(points, isInlier);
        double squares = 0;
        for (int i = 0; i < M * N; ++i) {
            // Projects the points again with the cameras that were handed out, so the report has
            // to match the results and not just the solver's inner state.
            squares += (tmv_project(cameras[i / N], points[i % N]) - pixels[i]).squaredNorm();
        }
        EXPECT_NEAR(squares, cost(M * N, r.rmsObservationsFinal), 1e-6);
    }
}

/// How many of ten adjustments reach their least cost; each may only say so if it does.
int countReached(int cameraCount, double mismatch) {
    constexpr int kPoints = 60;
    int reached = 0;
    for (int scene = 0; scene < 10; ++scene) {
        std::vector<tmv_camera> cameras, estimates;
        for (int i = 0; i < cameraCount; ++i) {
            const tnl_vector_3 centre =
                tnl_vector_3(200 * i, 0, -1000) + 10 * tnl_vector_3::Random();
            // The cameras really look along z. The estimates start from a slightly wrong
            // quaternion, normalized after the error is added, and from a focal length of 1010
            // instead of 1000.
            const tnl_vector_4 turn(0, 0, 0, 1), error = 0.005 * tnl_vector_4::Random();
            cameras.push_back(
                CameraUtils::ComposeP(intrinsics(1000), R3x3FromQuaternion(turn), centre));
            estimates.push_back(CameraUtils::ComposeP(
                intrinsics(1010), R3x3FromQuaternion((turn + error).normalized()), centre));
        }
        std::vector<tnl_vector_3> points;
        for (int n = 0; n < kPoints; ++n) {
            points.push_back(tnl_vector_3(400, 0, 0) +
                             tnl_vector_3(500, 400, 100).cwiseProduct(tnl_vector_3::Random()));
        }
        BundleAdjuster adjuster;
        adjuster.setCameras(estimates, std::vector(cameraCount, kVariable));
        adjuster.setPoints(points, std::vector(kPoints, kVariable));
        for (int i = 0; i < cameraCount * kPoints; ++i) {
            // Every 50th observation gets the mismatch, the others an error of up to half a pixel.
            // Two cameras with 60 points have 120 observations, of which numbers 0, 50 and 100 are
            // mismatches.
            const double error = i % 50 == 0 ? mismatch : 0.5;
            adjuster.addObservation(i / kPoints, i % kPoints,
                                    tmv_project(cameras[i / kPoints], points[i % kPoints]) +
                                        error * tnl_vector_2::Random(),
                                    0.5, false);
        }
        // Giving up is allowed and just not counted. The checks below apply to adjustments that
        // claim success.
        if (!adjuster.solve()) continue;
        ++reached;
        adjuster.getCameras(estimates);
        for (const tmv_camera& camera : estimates) {
            // Accepts focal lengths from 10^0.9 to 10^5.1, about 8 to 126000, so that a claimed
            // success has not run off towards zero or infinity.
            EXPECT_NEAR(std::log10(CameraUtils::DecomposeP(camera).K(0, 0)), 3, 2.1);
        }
        const double rms = adjuster.getReport().rmsObservationsFinal;
        for (int i = 0; i < 3; ++i) adjuster.solve();
        // Solving three more times starts from the result. If that lowered the error by more than
        // a thousandth, the first call had not reached the least cost.
        EXPECT_GT(adjuster.getReport().rmsObservationsFinal, 0.999 * rms);
    }
    return reached;
}

TEST(BundleAdjusterLeastCostTest, IsReachedOrSaidNotToBe) {
    EXPECT_GE(countReached(5, 300), 5);
    // Two cameras that look the same way hardly tell their focal lengths.
    EXPECT_GE(countReached(2, 0.5), 9);

    // Gross mismatches are met best by cameras that see next to nothing, or nearly all around.
    testing::internal::CaptureStderr();
    EXPECT_GE(countReached(2, 300), 5);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST(BundleAdjusterLeastCostTest, PointsKeepTheirDistanceFromACameraThatOnlyTurns) {
    constexpr int kCameras = 4, kPoints = 60;
    // The cameras share one centre and differ in rotation alone, so the pixels say nothing about
    // the distance of a point. The large coordinates also demand that small changes are not lost
    // in rounding.
    const tnl_vector_3 centre(500123.4, 4000567.8, 1200);
    for (int scene = 0; scene < 10; ++scene) {
        std::vector<tnl_vector_3> points, after;
        for (int n = 0; n < kPoints; ++n) {
            points.push_back(centre + tnl_vector_3(0, 0, 1000) +
                             tnl_vector_3(300, 150, 50).cwiseProduct(tnl_vector_3::Random()));
        }
        BundleAdjuster adjuster;
        std::vector<tmv_camera> cameras;
        for (int i = 0; i < kCameras; ++i) {
            const tnl_vector_4 turn = tnl_vector_4(0, 0, 0, 1) + 0.02 * tnl_vector_4::Random();
            cameras.push_back(CameraUtils::ComposeP(intrinsics(1000),
                                                    R3x3FromQuaternion(turn.normalized()), centre));
        }
        adjuster.setCameras(cameras, std::vector(kCameras, kVariable));
        adjuster.setPoints(points, std::vector(kPoints, kVariable));
        for (int i = 0; i < kCameras * kPoints; ++i) {
            adjuster.addObservation(
                i / kPoints, i % kPoints,
                tmv_project(cameras[i / kPoints], points[i % kPoints]) + tnl_vector_2::Random(), 1,
                false);
        }
        ASSERT_TRUE(adjuster.solve());
        std::vector<bool> isInlier;
        adjuster.getPoints(after, isInlier);
        for (int n = 0; n < kPoints; ++n) {
            // Moving a point along its ray hardly changes the errors, so a solver could let it
            // drift. It must stay within 1 of its former distance of about 1000.
            EXPECT_NEAR((after[n] - centre).norm(), (points[n] - centre).norm(), 1);
        }
        EXPECT_LT(adjuster.getReport().rmsObservationsFinal, 1);
    }
}

/// Two cameras that look along z, and three points.
struct BundleAdjusterTest : testing::Test {
    BundleAdjusterTest() {
        adjuster.setCameras(cameras, {kVariable, kVariable});
        // The capture begins here and is read in the destructor, so each test of this fixture also
        // fails if it leaves anything on stderr.
        testing::internal::CaptureStderr();
    }
    ~BundleAdjusterTest() override { EXPECT_EQ(testing::internal::GetCapturedStderr(), ""); }

    std::vector<tmv_camera> cameras{
        CameraUtils::ComposeP(intrinsics(1000), tnl_matrix_3x3::Identity(), {0, 0, 0}),
        CameraUtils::ComposeP(intrinsics(1000), tnl_matrix_3x3::Identity(), {5, 0, 0})};
    std::vector<tnl_vector_3> points{{10, 0, 100}, {-10, 0, 100}, {0, 10, 100}};
    std::vector<tmv_camera> camerasAfter;
    std::vector<tnl_vector_3> pointsAfter;
    std::vector<bool> isInlier;
    BundleAdjuster adjuster;
};

TEST_F(BundleAdjusterTest, WhatTakesPartInNoTermStaysWhereItIs) {
    for (const auto lastPoint : {kFixed, kVariable}) {
        // Removes the cameras too, which therefore have to be set again before each round.
        adjuster.clear();
        adjuster.setCameras(cameras, {kVariable, kVariable});
        adjuster.setPoints(points, {kFixed, kFixed, lastPoint});
        // With a focal length of 1000 the points (±10, 0, 100) project to 320 ± 100. The pixels
        // lie at 320 ± 110, which a focal length of 1100 fits exactly.
        adjuster.addObservation(0, 0, {430, 180}, 1, false);
        adjuster.addObservation(0, 1, {210, 180}, 1, false);
        ASSERT_TRUE(adjuster.solve());
        adjuster.getCameras(camerasAfter);
        adjuster.getPoints(pointsAfter, isInlier);
        EXPECT_TRUE(CameraUtils::DecomposeP(camerasAfter[0]).K.isApprox(intrinsics(1100), 1e-6));
        // Camera 1 has no observation and point 2 is seen by no camera. Both must keep their
        // values even when they are variable, although nothing determines them.
        ASSERT_TRUE(camerasAfter[1].isApprox(cameras[1]));
        EXPECT_TRUE(pointsAfter[2].isApprox(points[2]));
        EXPECT_EQ(adjuster.getReport().inlierFraction, 1);
    }
    adjuster.clear();
    // An adjuster without cameras or points has nothing to solve, which counts as success.
    EXPECT_TRUE(adjuster.solve());
}

TEST_F(BundleAdjusterTest, FlagsThePointsThatItCannotFit) {
    adjuster.setCameras(cameras, {kFixed, kFixed});
    adjuster.setPoints(points, {kVariable, kVariable, kFixed});
    // The cameras are 5 apart along x, so a vertical difference cannot be explained by depth. A
    // variable point settles halfway and leaves errors of 2.9 or 3.1 in each picture, which puts
    // the limit for inliers between them.
    const double disparities[] = {5.8, 6.2, 50};
    for (int n = 0; n < 3; ++n) {
        adjuster.addObservation(0, n, tmv_project(cameras[0], points[n]), 1, false);
        adjuster.addObservation(
            1, n, tmv_project(cameras[1], points[n]) + tnl_vector_2(0, disparities[n]), 1, false);
    }
    ASSERT_TRUE(adjuster.solve());
    adjuster.getPoints(pointsAfter, isInlier);
    // The third point is fixed, so it keeps the full error of 50 in the second picture and is
    // still not flagged.
    EXPECT_THAT(isInlier, ElementsAre(true, false, true));
    EXPECT_NEAR(adjuster.getReport().maxObservationsFinal, 50, 1e-6);
}

TEST_F(BundleAdjusterTest, AnUnusableSolutionIsNotWrittenBack) {
    adjuster.setPoints(points, {kVariable, kVariable, kVariable});
    adjuster.addObservation(0, 0, {500, 100}, 1, false);
    // A pixel that is not a number spoils the whole cost, so the call must fail and leave even
    // point 0, whose observation is valid, exactly as it was.
    adjuster.addObservation(1, 1, {NAN, 100}, 1, false);
    EXPECT_FALSE(adjuster.solve());
    adjuster.getPoints(pointsAfter, isInlier);
    EXPECT_EQ(pointsAfter, points);

    adjuster.clear();
    adjuster.setCameras(cameras, {kVariable, kVariable});
    // The prior pulls the focal length below zero, where no camera makes sense. The result must be
    // rejected and the camera kept.
    adjuster.setFocalPriors({0}, {-1000}, {1}, false);
    EXPECT_FALSE(adjuster.solve());
    adjuster.getCameras(camerasAfter);
    EXPECT_TRUE(camerasAfter[0].isApprox(cameras[0]));
}

TEST_F(BundleAdjusterTest, ReportsBadInput) {
    test::RecordedFailures failures;
    adjuster.setPoints(points, {kFixed});
    // Valid points are needed for the calls below, because the call before had one flag for three
    // points and was refused.
    adjuster.setPoints(points, {kFixed, kFixed, kFixed});
    // The index -1 is expected to fail the check against the upper bound, and the 3 in the next
    // call is one past the last point.
    adjuster.addObservation(-1, 0, {0, 0}, 1, false);
    adjuster.addObservation(0, 3, {0, 0}, 1, false);
    adjuster.setHeightPriors({1}, {0}, {1}, false);
    EXPECT_FALSE(adjuster.solve());
    // The failures must be recorded in the order of the calls. The last one is about the height
    // prior, which refers to a fixed point while a prior needs a variable one.
    EXPECT_THAT(failures.expressions,
                ElementsAre("isFixed.size() == N", "camIdx < K_.size()", "ptIdx < X_.size()",
                            HasSubstr("isFixedPt_[ heightPriorPtIdx_[n] ] == kVariable")));
}

}  // namespace
}  // namespace quarnel::vision
