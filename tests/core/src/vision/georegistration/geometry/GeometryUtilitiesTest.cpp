/*
 * Checks how GeometryUtilities finds a ground point and its covariance from one camera or from
 * several, and how it fits a map from image to ground. The fixture owns the geodesy, the hills and
 * two outputs, `point` and `covariance`, which the calls overwrite and the expectations then read.
 * Spreads are compared with reference results that functions in simulation.py give for the same
 * inputs. As the outputs are shared, a value needed after a further call has to be copied first.
 */
#include "quarnel/vision/GeometryUtilities.h"

#include <gtest/gtest.h>

#include <Eigen/Geometry>

#include "tests/core/src/gis/geodesy/Scene.h"
#include "tests/support/Files.h"
#include "tests/support/numerics/Reference.h"

namespace quarnel::vision {
namespace {

using gis::GeoCoordinate;
using gis::Geodesy;
using Utilities = GeometryUtilities;

// Ends in a colon so that a test can append the function to run, such as "intersect".
const std::string kSimulation =
    test::sourcePath("tests/core/src/vision/georegistration/geometry/simulation.py:");
const Size kSize(640, 480);

/// Latitude, longitude and height; both fields of view; azimuth, elevation and roll.
using Pose = Eigen::RowVector<double, 8>;

// Leaves the covariance unset, which single-view intersection refuses, so tests that want a result
// set one themselves.
gis::CameraMetadata cameraOf(const Pose& pose) {
    gis::CameraMetadata camera;
    camera.setCameraLocation({pose[0], pose[1], pose[2]});
    camera.setFOVHorizontal(pose[3]);
    camera.setFOVVertical(pose[4]);
    camera.setCameraAzimuthAngle(pose[5]);
    camera.setCameraElevationAngle(pose[6]);
    camera.setCameraRollAngle(pose[7]);
    return camera;
}

// Declares the storage row-major without looking at its real order. That is harmless for the
// symmetric matrices passed here; an unsymmetric one would come out right or transposed depending
// on how tnl_matrix is stored.
Matrix<double> toMatrix(const tnl_matrix& values) {
    Matrix<double> matrix;
    matrix.setRealValues(values.data(), values.rows(), values.cols(), matrix.ROW_MAJOR);
    return matrix;
}

struct Geometry : testing::Test {
    // Reads the altitude as a height above the geoid, so a height on another datum has to be
    // converted first.
    tnl_vector_3 earthCentred(const GeoCoordinate& at) const {
        const Point<double> ecef = geodesy.convertGeodeticToECEF(at, Geodesy::GEOID);
        return {ecef.getX(), ecef.getY(), ecef.getZ()};
    }

    // Copies the camera matrix entry by entry into an Eigen matrix, applies it to the point with a
    // 1 appended, and divides by the third component to get pixels.
    static tnl_vector_2 project(const Matrix<double>& camera, const tnl_vector_3& at) {
        const auto dense = tnl_matrix_3x4::NullaryExpr([&](int r, int c) { return camera(r, c); });
        return (tnl_matrix_3x4(dense) * at.homogeneous()).hnormalized();
    }

    /// The covariances agree to 15% of the deviations' products.
    void expectLike(const std::vector<tnl_matrix>& simulated) const {
        // The reference holds the mean position first and the covariance second. The position may
        // be off by a tenth of the deviations' norm, so the tolerance grows with the spread.
        const tnl_vector_3 deviations = simulated.at(1).diagonal().cwiseSqrt();
        EXPECT_LT((earthCentred(point) - simulated[0]).norm(), 0.1 * deviations.norm());
        // One index runs over the nine entries: i = 5 is row 1, column 2. Reading the reference by
        // the same linear index works for either storage order because a covariance is symmetric.
        for (int i = 0; i < 9; ++i) {
            EXPECT_NEAR(covariance(i / 3, i % 3), simulated[1](i),
                        0.15 * deviations[i / 3] * deviations[i % 3]);
        }
    }

    bool intersect(const gis::CameraMetadata& camera,
                   Utilities::Method method = Utilities::UNSCENTED_TRANSFORM) {
        // The region starts at (520, 60) and measures 12 by 20, so its centre is (526, 70), the
        // pixel that the tests give to the reference and compare projections with. They have to
        // change together.
        return Utilities::singleViewDEMIntersect(point, covariance, camera, 100, &geodesy, kSize,
                                                 {520, 60, Size(12, 20)}, method);
    }

    Geodesy geodesy;
    gis::Hills hills;
    GeoCoordinate point;
    Matrix<double> covariance;
};

TEST_F(Geometry, IntersectionSpreadsAsASimulationDoes) {
    // The first seven variances become the camera's covariance. The last two match the region in
    // intersect() with a quarter of a side as deviation: (12 / 4)^2 = 9 and (20 / 4)^2 = 25.
    tnl_matrix spread =
        tnl_vector{{25, 64, 36, 0.09, 0.04, 0.01, 0.25, 100, 9, 25}}.asDiagonal().toDenseMatrix();
    // Both mirrored entries are set to keep the matrix symmetric. The correlation is 0.015 / (0.2
    // * 0.1) = 0.75, below 1 as a valid covariance needs.
    spread(4, 5) = spread(5, 4) = 0.015;
    for (const Pose& pose :
         {Pose(45, 7, 2000, 20, 15, 130, -40, 10), Pose(-30, -100, 900, 120, 105, 0, -88, -60)}) {
        const auto simulated =
            test::reference(kSimulation + "intersect", {pose, spread, tnl_vector_2(526, 70)});
        gis::CameraMetadata camera = cameraOf(pose);
        ASSERT_TRUE(camera.setCameraCovariance(toMatrix(spread.topLeftCorner(7, 7))));
        for (const auto method : {Utilities::MONTE_CARLO, Utilities::UNSCENTED_TRANSFORM}) {
            ASSERT_TRUE(intersect(camera, method));
            expectLike(simulated);
            // Copied because the next call overwrites `covariance`. The comparison is exact, so
            // even the Monte Carlo method has to give the same result when repeated.
            const Matrix<double> first = covariance;
            EXPECT_TRUE(intersect(camera, method));
            EXPECT_EQ(covariance(0, 1), first(0, 1));
        }
    }
}

TEST_F(Geometry, HeightsFollowTheRecordsDatum) {
    geodesy.initialize(gis::kGeoidFolder, &hills);
    gis::CameraMetadata camera = cameraOf(Pose(45, 7, 2000, 20, 15, 130, -50, 10));
    // A covariance of zeros counts as set, so the call succeeds where a camera without one is
    // refused.
    camera.setCameraCovariance(toMatrix(tnl_matrix::Zero(7, 7)));
    ASSERT_TRUE(intersect(camera));
    const tnl_vector_3 expected = earthCentred(point);
    EXPECT_NEAR(point.getAltitude(), hills.at(point.getLatitude(), point.getLongitude()), 0.5);

    for (const auto datum : {Geodesy::ELLIPSOID, Geodesy::AGL}) {
        const GeoCoordinate location(45, 7, 2000);
        // The same place is expressed on another datum and the record is told which. Both have to
        // change together, or the camera would stand at another height and miss the earlier point
        // by more than the centimetre allowed.
        camera.setCameraLocation(geodesy.convertHeight(location, Geodesy::GEOID, datum));
        camera.setSensorVerticalDatum(datum);
        ASSERT_TRUE(intersect(camera));
        EXPECT_LT((earthCentred(point) - expected).norm(), 0.01);
        Matrix<double> matrix;
        ASSERT_TRUE(Utilities::getCameraMatrixFromMetadata(matrix, camera, &geodesy, kSize));
        EXPECT_LT((project(matrix, expected) - tnl_vector_2(526, 70)).norm(), 0.2);
    }
}

TEST_F(Geometry, IntersectionRefusesWhatItCannotUse) {
    gis::CameraMetadata camera = cameraOf(Pose(45, 7, 2000, 20, 15, 130, -40, 10));
    EXPECT_FALSE(intersect(camera)) << "no covariance";
    tnl_matrix spread = tnl_matrix::Identity(7, 7);
    // With unit variances a covariance of 2 gives an eigenvalue of 1 - 2 = -1.
    spread(0, 1) = spread(1, 0) = 2;
    camera.setCameraCovariance(toMatrix(spread));
    testing::internal::CaptureStderr();
    EXPECT_FALSE(intersect(camera)) << "not positive definite";
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    // A variance of 400 is a deviation of 20, against a camera that looks 40 degrees down. One
    // sample that misses the ground fails the call.
    camera.setCameraCovariance(toMatrix(400 * tnl_matrix::Identity(7, 7)));
    EXPECT_FALSE(intersect(camera)) << "a sample looks at the sky";
}

TEST_F(Geometry, TriangulationSpreadsAsASimulationDoes) {
    const tnl_matrix poses{{44.99, 7, 1300, 20, 15, 2, -44, 5},
                           {45, 7.014, 1300, 20, 15, 268, -47, 0},
                           {45.007, 6.99, 1300, 20, 15, 131, -43, -20}};
    const tnl_vector_3 target = earthCentred({45, 7, 200});
    std::vector<Matrix<double>> cameras(3);
    std::vector<Rectangle> regions;
    tnl_matrix pixels(3, 2);
    for (int i = 0; i < 3; ++i) {
        ASSERT_TRUE(Utilities::getCameraMatrixFromMetadata(cameras[i], cameraOf(poses.row(i)),
                                                           &geodesy, kSize));
        // Rounding shifts the rays slightly, so they no longer meet in one point; the half metre
        // allowed below absorbs that.
        pixels.row(i) = project(cameras[i], target).array().round();
        regions.emplace_back(pixels(i, 0) - 4, pixels(i, 1) - 4, Size(8, 8));
    }
    const tnl_vector variances = tnl_vector{{9, 4, 16, 4e-6, 1e-6, 9e-6, 1e-4}}.replicate(3, 1);
    tnl_matrix spread = variances.asDiagonal();
    // With seven variances per camera, index 7 is the first quantity of the second camera. The
    // entry ties it to that of the first with correlation 6 / 9.
    spread(0, 7) = spread(7, 0) = 6;
    const auto triangulate = [&] {
        return Utilities::multipleViewTriangulate(point, covariance, cameras, toMatrix(spread),
                                                  &geodesy, kSize, regions);
    };
    ASSERT_TRUE(triangulate());
    EXPECT_LT((earthCentred(point) - target).norm(), 0.5);
    expectLike(
        test::reference(kSimulation + "triangulate", {poses, spread, pixels, tnl_matrix{{2}}}));

    // A zero matrix has the right shape but projects nothing, the identity has the wrong shape,
    // and after the pop two cameras face three regions.
    cameras[1].setToZeros(3, 4);
    EXPECT_FALSE(triangulate());
    cameras[1].setToIdentity(3);
    EXPECT_FALSE(triangulate());
    cameras.pop_back();
    EXPECT_FALSE(triangulate());
}

TEST_F(Geometry, FitsTheFootprintToTiePoints) {
    // From 179.999 the footprint crosses the 180th meridian: its lower right corner lies at
    // 179.999 + 0.0064 / 1.24, about 180.004.
    for (const double longitude : {7.0, 179.999}) {
        // Both coordinates share the divisor w, which makes this an exact homography that four
        // pairs determine.
        const auto groundAt = [&](double x, double y) {
            const double w = 1 + y / 2000;
            return GeoCoordinate(45 - (y + x / 9) * 1e-5 / w, longitude + x * 1e-5 / w);
        };
        std::vector<Point<double>> pixels{{10, 20}, {600, 40}, {580, 400}, {50, 450}};
        std::vector<GeoCoordinate> ground;
        for (const auto& pixel : pixels) ground.push_back(groundAt(pixel.getX(), pixel.getY()));
        geodesy.setDigitalElevationModel(&hills);
        Homography map;
        gis::CameraMetadata camera;
        const auto fit = [&](const Size& size) {
            return Utilities::estimateImageToGroundHomography(map, camera, pixels, ground, &geodesy,
                                                              size);
        };
        EXPECT_TRUE(fit(Size()));
        EXPECT_FALSE(camera.isImageCenterSet());
        EXPECT_NEAR((map * Point<double>(0, 0)).getX(), longitude, 1e-9);
        ASSERT_TRUE(fit(kSize));
        ASSERT_TRUE(camera.areFourCornersSet(true));
        camera.getImageLowerRight(point);
        EXPECT_NEAR(point.getLatitude(), groundAt(640, 480).getLatitude(), 1e-9);
        EXPECT_NEAR(point.getLongitude(), groundAt(640, 480).getLongitude(), 1e-9);
        EXPECT_EQ(point.getAltitude(), hills.at(point.getLatitude(), point.getLongitude()));

        // These pixels lie on the line y = 2x, which leaves the homography undetermined. Later,
        // three pairs give six equations for eight unknowns.
        pixels = {{0, 0}, {1, 2}, {2, 4}, {5, 10}};
        EXPECT_FALSE(fit(kSize));
        pixels.pop_back();
        ground.pop_back();
        EXPECT_FALSE(fit(kSize));
    }
}

}  // namespace
}  // namespace quarnel::vision
