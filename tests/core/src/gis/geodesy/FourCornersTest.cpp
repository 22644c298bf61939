/*
 * Checks where the edges and centre of a camera image meet the ground, and how camera metadata is
 * repaired from such points. Pose describes a camera and finds the true ground points by its own
 * slow ray march, which shares no code with the class under test. The Footprint fixture links
 * hills, geodesy and footprint; tests swap the terrain, the geoid or the mode, call update, and
 * only then query positions, ranges or edges. Several tests feed the ground points of one update
 * back as metadata for the next.
 */
#include "quarnel/gis/FourCorners.h"

#include <gtest/gtest.h>

#include <Eigen/Geometry>
#include <GeographicLib/LocalCartesian.hpp>
#include <thread>

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/fixed/QuarnelCompatVNL.h"
#include "tests/core/src/gis/geodesy/Scene.h"

namespace quarnel::gis {
namespace {

using enum FourCorners::PositionEnum;
using Eigen::Vector3d;

// Axes 0, 1 and 2 are x, y and z. In the north-east-down frame a positive turn about y raises the
// view, and one about z turns it clockwise seen from above.
Eigen::AngleAxisd turn(double degrees, int axis) {
    return {toRadians(degrees), Vector3d::Unit(axis)};
}

/// A camera with fields of view of 20 by 14 degrees.
struct Pose {
    // In degrees. An elevation of -90 looks straight down.
    double azimuth, elevation, roll;
    GeoCoordinate location{45, 7, 2500};

    // Sets no ground points and no vertical datums; tests add those that they need.
    CameraMetadata metadata() const {
        CameraMetadata camera;
        camera.setCameraLocation(location);
        camera.setCameraAzimuthAngle(azimuth);
        camera.setCameraElevationAngle(elevation);
        camera.setCameraRollAngle(roll);
        camera.setFOVHorizontal(20);
        camera.setFOVVertical(14);
        return camera;
    }

    /// Walks down the ray through a point of the image until it meets the hills.
    GeoCoordinate march(double right, double down) const {
        // `right` and `down` run from -1 to 1 across the image, whose half angles are 10 and 7
        // degrees. Beyond 1 the ray passes outside the picture.
        const Vector3d inCamera(1, right * std::tan(toRadians(10)), down * std::tan(toRadians(7)));
        // The order matters: roll acts first, about the viewing axis, then elevation, then
        // azimuth.
        const Vector3d ned =
            turn(azimuth, 2) * turn(elevation, 1) * turn(roll, 0) * inCamera.normalized();
        const GeographicLib::LocalCartesian frame(location.getLatitude(), location.getLongitude(),
                                                  location.getAltitude());
        double latitude = 0, longitude = 0, height = 0;
        // A step of half the height above the ground cannot jump through a slope of less than 60
        // degrees, since the surface is at least height * cos(slope) away. The ray has to meet the
        // hills, as there is no limit on the range.
        for (double range = 0, gap = 1; gap > 1e-3; range += gap / 2) {
            // The local frame wants east, north and up, hence the swap and the sign.
            frame.Reverse(ned.y() * range, ned.x() * range, -ned.z() * range, latitude, longitude,
                          height);
            gap = height - Hills::at(latitude, longitude);
        }
        return {latitude, longitude, height};
    }
};

class Footprint : public testing::Test {
protected:
    Footprint() {
        geodesy.setDigitalElevationModel(&hills);
        footprint.initialize(&geodesy);
    }

    // A position that was not found counts as infinitely far off, so a limit on the miss also
    // checks that it is valid.
    double missOf(FourCorners::PositionEnum position, const GeoCoordinate& truth) const {
        GeoCoordinate found;
        return footprint.getLocation(found, position) ? Geodesy::getEllipsoidDistance(found, truth)
                                                      : INFINITY;
    }

    /// The metadata of `pose` with its ground points, and without some fields.
    CameraMetadata observed(const Pose& pose, const std::vector<CameraMetadata::FieldEnum>& lost) {
        // `get` writes the positions of the last update into the metadata. The checks are EXPECT
        // because ASSERT cannot be used in a function that returns a value.
        CameraMetadata metadata = pose.metadata();
        EXPECT_TRUE(footprint.update(metadata));
        EXPECT_TRUE(footprint.get(metadata));
        for (const auto field : lost) metadata.clear(field);
        return metadata;
    }

    static void expectPose(const CameraMetadata& metadata, const Pose& pose) {
        // NaN stays if a field is missing and then fails the comparison. Angles are compared as
        // plain numbers, so 0 and 360 count as different.
        double azimuth = NAN, elevation = NAN, roll = NAN;
        metadata.getCameraAzimuthAngle(azimuth);
        metadata.getCameraElevationAngle(elevation);
        metadata.getCameraRollAngle(roll);
        EXPECT_NEAR(azimuth, pose.azimuth, 0.05);
        EXPECT_NEAR(elevation, pose.elevation, 0.05);
        EXPECT_NEAR(roll, pose.roll, 0.05);
    }

    // The geodesy points to the hills and the footprint to the geodesy. This order of declaration
    // destroys the users first.
    Hills hills;
    Geodesy geodesy;
    FourCorners footprint;
};

TEST_F(Footprint, AgreesWithARayMarch) {
    for (const double longitude : {7.0, 179.995}) {
        for (int step = 0; step <= 60; ++step) {
            // Azimuths go round several times, far beyond 360. Elevations run from -30 to straight
            // down, and rolls from -9 to 9 in steps of 3.
            const Pose pose{step * 47.0, -30.0 - step, step % 7 * 3.0 - 9, {45, longitude, 2500}};
            // The hills have a cliff at the antimeridian, which rays must only pass over.
            if (longitude > 7 && pose.elevation < -50) break;
            SCOPED_TRACE(step);
            ASSERT_TRUE(footprint.update(pose.metadata()));
            EXPECT_LT(missOf(CENTER, pose.march(0, 0)), 0.5);
            EXPECT_LT(missOf(UPPER_LEFT, pose.march(-1, -1)), 0.5);
            EXPECT_LT(missOf(UPPER_RIGHT, pose.march(1, -1)), 0.5);
            EXPECT_LT(missOf(LOWER_RIGHT, pose.march(1, 1)), 0.5);
            EXPECT_LT(missOf(LOWER_LEFT, pose.march(-1, 1)), 0.5);

            GeoCoordinate ground;
            // Pixel 160 of 640 is 160 / 320 - 1 = -0.5 and pixel 360 of 480 is 360 / 240 - 1 =
            // 0.5, the arguments of the march below.
            ASSERT_TRUE(footprint.imageToGround(ground, {640, 480}, Point<double>(160, 360)));
            EXPECT_LT(Geodesy::getEllipsoidDistance(ground, pose.march(-0.5, 0.5)), 0.5);
            EXPECT_TRUE(footprint.contains(ground));
            EXPECT_FALSE(footprint.contains(pose.march(1.5, 0)));
            double top = 0;
            ASSERT_TRUE(footprint.getEdgeLength(top, FourCorners::TOP));
            EXPECT_NEAR(top, Geodesy::getEllipsoidDistance(pose.march(-1, -1), pose.march(1, -1)),
                        1);
        }
    }
}

/// Parallel ridges a kilometre apart, whose sides rise at 60 degrees.
struct Ridges : Hills {
    bool getElevation(double& elevation, double latitude, double, bool) override {
        constexpr double kRidgesInDegree = 111.1;
        // At 45 N the product is 4999.5, so the phase is one half and the camera is over a valley
        // floor. From there the ground climbs 866 m within 500 m.
        const double phase = latitude * kRidgesInDegree - std::floor(latitude * kRidgesInDegree);
        elevation = 500 * std::sqrt(3) * 2 * std::abs(phase - 0.5);
        return true;
    }
};

TEST_F(Footprint, EndsAtTheFirstSlopeInTheWay) {
    Ridges ridges;
    geodesy.setDigitalElevationModel(&ridges);
    // The last ray looks up at a ridge from a valley.
    for (const double down : {9, 13, 17, 21, 25, 33, 41, 53, 69, 85, -20}) {
        const Pose pose{180, -down, 0, {45, 7, down > 0 ? 2500.0 : 600.0}};
        double found = 0, range = 0;
        ASSERT_TRUE(footprint.update(pose.metadata()));
        ASSERT_TRUE(footprint.getSlantRange(found, CENTER));
        // Walks south in steps of a metre to the first point underground. The loop then adds one
        // more, so `range` ends up to 2 m behind the true hit, which the tolerance of 3 covers.
        for (double ground = 0, height = 1; height > ground; ++range) {
            const Point<double> ray(-range * std::cos(toRadians(down)), 0,
                                    range * std::sin(toRadians(down)));
            const GeoCoordinate point = Geodesy::convertNEDtoEllipsoidGeodetic(pose.location, ray);
            ridges.getElevation(ground, point.getLatitude(), 0, false);
            height = point.getAltitude();
        }
        EXPECT_NEAR(found, range, 3) << down;
    }
}

TEST_F(Footprint, ReportsWhatCannotBeSeen) {
    // update fails without a geodesy and for a camera at only 100 m. Views that miss the ground,
    // or have no usable angles, are accepted but leave their positions invalid.
    EXPECT_FALSE(FourCorners().update(Pose{0, -90, 0}.metadata()));
    EXPECT_FALSE(footprint.update(Pose{0, -90, 0, {45, 7, 100}}.metadata()));
    for (const Pose& pose : {Pose{0, 0, 0}, Pose{0, -2, 0}, Pose{NAN, NAN, 0}}) {
        ASSERT_TRUE(footprint.update(pose.metadata()));
        EXPECT_FALSE(footprint.isValid(CENTER));
        EXPECT_FALSE(footprint.isValid(FourCorners::TOP));
    }

    CameraMetadata metadata = observed({0, -8, 10}, {});
    EXPECT_FALSE(footprint.areAllPositionsValid());
    double horizontal = 0, vertical = 0, left = 0, right = 0;
    // The centre looks down by only 8 degrees, so no narrower view brings the whole image to 9.
    // For 5 degrees it can, and the higher of the two upper corners then lies exactly there.
    EXPECT_FALSE(footprint.calculateFieldOfViewContraction(horizontal, vertical, 9));
    ASSERT_TRUE(footprint.calculateFieldOfViewContraction(horizontal, vertical, 5));
    metadata.setFOVHorizontal(horizontal);
    metadata.setFOVVertical(vertical);
    ASSERT_TRUE(footprint.update(metadata));
    ASSERT_TRUE(footprint.getLookdownAngle(left, UPPER_LEFT));
    ASSERT_TRUE(footprint.getLookdownAngle(right, UPPER_RIGHT));
    EXPECT_NEAR(std::min(left, right), 5, 1e-3);
}

TEST_F(Footprint, HasAnInsideAlsoOverThePolesAndTheDateLine) {
    // Initializing with null lets the footprint work without a geodesy, whereas one that was never
    // initialized refuses to update.
    footprint.initialize(nullptr);
    // At 89.9999 degrees the pole is 11 m from the camera's foot, while the corners are hundreds
    // of metres away, so their longitudes spread widely.
    for (const double latitude : {-90.0, -89.999, -70.0, 0.0, 61.0, 89.9999}) {
        const Pose pose{130, -80, 0, {latitude, 180, 2500}};
        CameraMetadata metadata = pose.metadata();
        bool clockwise = false;
        GeoCoordinate center;
        ASSERT_TRUE(footprint.update(metadata));
        ASSERT_TRUE(footprint.getLocation(center, CENTER));
        EXPECT_TRUE(footprint.contains(center)) << latitude;
        EXPECT_TRUE(footprint.isConvex(clockwise) && clockwise) << latitude;
        const double elsewhere = latitude > 0 ? latitude - 1 : latitude + 1;
        // A point one degree nearer the equator, then the antipode of the camera, which a
        // projection without a check of the hemisphere could fold into the footprint.
        EXPECT_FALSE(footprint.contains({elsewhere, 180})) << latitude;
        EXPECT_FALSE(footprint.contains({-latitude, 0})) << latitude;

        footprint.get(metadata);
        metadata.clear(CameraMetadata::FOV_HORIZONTAL);
        metadata.clear(CameraMetadata::FOV_VERTICAL);
        // All four corners are known, so the field of view comes out as 20 degrees although the
        // aspect ratio passed is 1.
        ASSERT_TRUE(footprint.repairFoVs(metadata, 1, false)) << latitude;
        double angle = 0;
        metadata.getFOVHorizontal(angle);
        EXPECT_NEAR(angle, 20, 1e-3) << latitude;
    }
    // Two degrees wide across the date line. Comparing bare longitudes would put 0 degrees inside
    // and 180 outside.
    const std::vector<GeoCoordinate> corners{{1, 179}, {1, -179}, {-1, -179}, {-1, 179}};
    EXPECT_TRUE(FourCorners::contains(corners, {0, 180}));
    EXPECT_FALSE(FourCorners::contains(corners, {0, 0}));
}

TEST_F(Footprint, FollowsTheFrameCenterOrTheCorners) {
    const Pose pose{120, -50, 4};
    CameraMetadata metadata = observed(pose, {});
    // This azimuth is wrong on purpose. With the frame center as guide, the bearing follows from
    // the camera and the image centre, and the false upper left corner is not used until the
    // corners themselves are asked for.
    metadata.setCameraAzimuthAngle(0);
    metadata.setImageUpperLeft({1, 2, 3});
    footprint.setMode(FourCorners::FRAME_CENTER);
    ASSERT_TRUE(footprint.update(metadata));
    EXPECT_LT(missOf(UPPER_LEFT, pose.march(-1, -1)), 0.5);
    footprint.setMode(FourCorners::METADATA_CORNERS);
    ASSERT_TRUE(footprint.update(metadata));
    EXPECT_EQ(missOf(UPPER_LEFT, {1, 2, 3}), 0);

    // Without terrain the ground is level with the centre.
    footprint.initialize(nullptr);
    footprint.setMode(FourCorners::FRAME_CENTER);
    metadata.setImageCenter({45.01, 7, 800});
    double altitude = 0;
    ASSERT_TRUE(footprint.update(metadata));
    ASSERT_TRUE(footprint.getAltitude(altitude, LOWER_LEFT));
    EXPECT_NEAR(altitude, 800, 0.1);
}

/// An elevation model without a tile for the place.
struct Elsewhere : Hills {
    bool getElevation(double&, double, double, bool) override { return false; }
};

TEST_F(Footprint, SeesTheGroundFromLowOverACoastBelowTheEllipsoid) {
    Elsewhere elsewhere;
    // The cast gives both list elements one type; a bare nullptr would not compile here. Having no
    // terrain model and having one that knows no height must lead to the same result.
    for (DigitalElevationModel* terrain : {static_cast<Elsewhere*>(nullptr), &elsewhere}) {
        geodesy.initialize(kGeoidFolder, terrain);
        for (const double ground : {0.0, 180.0}) {
            // Heights count from the geoid, here 26 m below the ellipsoid. Over ground at 0 the
            // camera is thus at -6 m on the ellipsoid, and ground taken at ellipsoid height would
            // be above it.
            CameraMetadata metadata = Pose{0, -90, 0, {25.76, -80.13, ground + 20}}.metadata();
            metadata.setImageCenter({25.76, -80.13, ground});
            footprint.setMode(FourCorners::FRAME_CENTER);
            double top = 0;
            ASSERT_TRUE(footprint.update(metadata));
            ASSERT_TRUE(footprint.getEdgeLength(top, FourCorners::TOP));
            EXPECT_NEAR(top, 2 * 20 * std::tan(toRadians(10)), 0.1) << ground;
        }
    }
}

TEST_F(Footprint, SeesStatedGroundFromACameraInAnotherDatum) {
    // The geoid is 26 m below the ellipsoid, and the ground lies at 180 m.
    geodesy.initialize(kGeoidFolder, nullptr);
    // The camera is 30 m above the ground: 210 m over the geoid, or about 184 m over the
    // ellipsoid. Subtracting the stated 180 without a conversion would leave a range of 4 m.
    const double ellipsoidHeight =
        geodesy.getEllipsoidHeight({25.76, -80.13, 180 + 30}, Geodesy::GEOID);
    CameraMetadata metadata = Pose{0, -90, 0, {25.76, -80.13, ellipsoidHeight}}.metadata();
    metadata.setSensorVerticalDatum(Geodesy::ELLIPSOID);
    metadata.setImageCenter({25.76, -80.13, 180});
    const double width = 2 * 30 * std::tan(toRadians(10));

    // The corners of the second round are those that the first one found.
    for (const auto mode : {FourCorners::FRAME_CENTER, FourCorners::METADATA_CORNERS}) {
        footprint.setMode(mode);
        ASSERT_TRUE(footprint.update(metadata));
        double range = 0, top = 0;
        GeoCoordinate middle;
        ASSERT_TRUE(footprint.getSlantRange(range, CENTER));
        ASSERT_TRUE(footprint.getEdgeLength(top, FourCorners::TOP));
        ASSERT_TRUE(footprint.imageToGround(middle, {2, 2}, quarnel::Point<double>(1, 1)));
        EXPECT_NEAR(range, 30, 0.1);
        EXPECT_NEAR(top, width, 0.1);
        EXPECT_NEAR(middle.getAltitude(), ellipsoidHeight - 30, 0.1);
        // Stores the corners for the second round. The update from 5000 m then replaces the
        // footprint's state, so that round cannot pass on leftovers of the first.
        footprint.get(metadata);
        footprint.update(Pose{0, -90, 0, {25.76, -80.13, 5000}}.metadata());
    }
}

TEST_F(Footprint, NamesTheDatumOfTheHeightsThatItTakesFromTheMetadata) {
    footprint.initialize(nullptr);
    CameraMetadata metadata = observed({0, -90, 0}, {});
    EXPECT_EQ(footprint.getVerticalDatum(), Geodesy::ELLIPSOID);
    // There is no geodesy to convert heights with, so they remain as given and the footprint has
    // to report their datum in place of its own.
    metadata.setSensorVerticalDatum(Geodesy::GEOID);
    metadata.setImageCenter({45, 7, 800});
    for (const auto mode : {FourCorners::FRAME_CENTER, FourCorners::METADATA_CORNERS}) {
        footprint.setMode(mode);
        ASSERT_TRUE(footprint.update(metadata));
        EXPECT_EQ(footprint.getVerticalDatum(), Geodesy::GEOID) << mode;
    }
}

TEST_F(Footprint, ReachesAsFarAsItIsTold) {
    footprint.initialize(nullptr);
    const CameraMetadata metadata = Pose{0, -10, 0, {45, 7, 12'000}}.metadata();
    // The update succeeds even though the ground, some 71 km away, is beyond the initial limit;
    // only the position is invalid. A new limit takes effect with the next update.
    ASSERT_TRUE(footprint.update(metadata));
    EXPECT_FALSE(footprint.isValid(CENTER));
    footprint.setMaximumSlantRange(500'000);
    double range = 0;
    ASSERT_TRUE(footprint.update(metadata));
    ASSERT_TRUE(footprint.getSlantRange(range, CENTER));
    EXPECT_NEAR(range, 71'300, 100);  // 2 km more than over a flat Earth
}

TEST_F(Footprint, MeasuresSmallThingsInTheImage) {
    footprint.initialize(nullptr);
    CameraMetadata metadata = Pose{0, -29, 0, {45, 7, 120}}.metadata();
    metadata.setFOVHorizontal(1);
    metadata.setFOVVertical(0.75);
    ASSERT_TRUE(footprint.update(metadata));
    const double range = 120 / std::sin(toRadians(29));
    const double pixel = 2 * std::tan(toRadians(0.5)) / 640;  // radians
    for (int y = 200; y < 260; y += 5) {
        GeoCoordinate top, bottom;
        ASSERT_TRUE(footprint.imageToGround(top, {640, 480}, quarnel::Point<double>(320, y)));
        ASSERT_TRUE(
            footprint.imageToGround(bottom, {640, 480}, quarnel::Point<double>(320, y + 20)));
        // Twenty pixels span about 13 cm across the ray at 248 m. The ground is tilted against the
        // ray, which stretches this to 28 cm. Two percent of that is under 6 mm, so positions must
        // not be rounded coarsely.
        const double length = 20 * pixel * range / std::sin(toRadians(29));
        EXPECT_NEAR(Geodesy::getEllipsoidDistance(top, bottom), length, 0.02 * length);
    }
}

TEST_F(Footprint, KeepsItsBearingStraightDown) {
    footprint.setMode(FourCorners::FRAME_CENTER);
    for (const Pose& pose : {Pose{30, -90, 0}, Pose{120, -89.5, -70}, Pose{120, -90.5, 10}}) {
        CameraMetadata metadata = pose.metadata();
        // The stated centre is a centimetre or two from the point below the camera, so a bearing
        // taken from it would be noise and the azimuth angle has to decide. A tilt of half a
        // degree moves the true centre by up to 22 m, hence the tolerance of 25.
        metadata.setImageCenter({45.0000001, 7.0000002, Hills::at(45, 7)});
        ASSERT_TRUE(footprint.update(metadata));
        EXPECT_LT(missOf(UPPER_LEFT, pose.march(-1, -1)), 25) << pose.elevation;
    }
}

TEST_F(Footprint, ReadsEachAltitudeInItsDatum) {
    geodesy.initialize(kGeoidFolder, &hills);
    double range = 0, angle = 0;
    // This overload takes radians, and its 90 degrees look down where Pose writes -90. The
    // camera's height is on the ellipsoid, the hills stand on the geoid, and the geoid is 54.201 m
    // higher here.
    ASSERT_TRUE(footprint.update(toRadians(45), toRadians(7), 2500, 0, 0, 0, 0, toRadians(90), 0,
                                 0.3, 0.2, Geodesy::ELLIPSOID));
    ASSERT_TRUE(footprint.getSlantRange(range, CENTER));
    EXPECT_NEAR(range, 2500 - 54.201 - Hills::at(45, 7), 0.1);
    ASSERT_TRUE(footprint.calculateLookdownAngleFromFrameCenter(
        angle, range, {45, 7, 1000}, {45, 7, 0}, Geodesy::ELLIPSOID, Geodesy::GEOID));
    // The camera's 1000 m are on the ellipsoid and the centre's 0 m on the geoid, which is 54.201
    // m on the ellipsoid.
    EXPECT_NEAR(range, 1000 - 54.201, 0.01);
}

TEST_F(Footprint, RepairsAnglesAndFieldsOfView) {
    using enum CameraMetadata::FieldEnum;
    // About 1.44. Cases that pass 1 instead have enough ground points left to do without the
    // ratio, so a wrong one must do no harm.
    const double aspect = std::tan(toRadians(10)) / std::tan(toRadians(7));
    const Pose pose{200, -40, -12};
    const std::pair<double, std::vector<CameraMetadata::FieldEnum>> cases[] = {
        {1, {FOV_HORIZONTAL}},
        {aspect, {}},
        {1, {FOV_HORIZONTAL, IMAGE_CENTER}},
        {1, {FOV_HORIZONTAL, IMAGE_UPPER_LEFT, IMAGE_UPPER_RIGHT}},
        {1, {FOV_HORIZONTAL, IMAGE_UPPER_LEFT, IMAGE_LOWER_LEFT}},
        {aspect, {FOV_HORIZONTAL, IMAGE_UPPER_LEFT, IMAGE_LOWER_LEFT, IMAGE_CENTER}},
        {aspect, {FOV_HORIZONTAL, IMAGE_UPPER_LEFT, IMAGE_LOWER_LEFT, IMAGE_UPPER_RIGHT}},
    };
    // A copy, because `lost` is extended with the fields that every case lacks.
    for (auto [givenAspect, lost] : cases) {
        SCOPED_TRACE(testing::PrintToString(lost));
        lost.insert(lost.end(), {FOV_VERTICAL, CAMERA_AZIMUTH_ANGLE, CAMERA_ELEVATION_ANGLE,
                                 CAMERA_ROLL_ANGLE});
        CameraMetadata metadata = observed(pose, lost);
        ASSERT_TRUE(footprint.repairMetadata(metadata, givenAspect, false));
        expectPose(metadata, pose);
        double horizontal = 0, vertical = 0;
        ASSERT_TRUE(metadata.getFOVHorizontal(horizontal));
        ASSERT_TRUE(metadata.getFOVVertical(vertical));
        EXPECT_NEAR(horizontal, 20, 0.05);
        EXPECT_NEAR(vertical, 14, 0.05);
    }

    CameraMetadata bowTie = observed(pose, {FOV_HORIZONTAL, FOV_VERTICAL});
    // With the upper corners exchanged, two sides of the footprint cross. No camera sees such a
    // shape, so the repair must refuse it.
    bowTie.setImageUpperLeft(pose.march(1, -1));
    bowTie.setImageUpperRight(pose.march(-1, -1));
    EXPECT_FALSE(footprint.repairFoVs(bowTie, 1, false));
}

TEST_F(Footprint, RepairsFromGroundPointsInAnotherDatumOrWithoutHeights) {
    using enum CameraMetadata::FieldEnum;
    geodesy.initialize(kGeoidFolder, &hills);
    const Pose pose{200, -40, -12};
    CameraMetadata metadata = observed(pose, {FOV_HORIZONTAL, FOV_VERTICAL, CAMERA_AZIMUTH_ANGLE,
                                              CAMERA_ELEVATION_ANGLE, CAMERA_ROLL_ANGLE});
    metadata.clear(FRAME_CENTER_VERTICAL_DATUM);  // the geoid, then
    metadata.setSensorVerticalDatum(Geodesy::ELLIPSOID);
    // The same place as before: 2500 m over the geoid are 2554.201 m over the ellipsoid. The
    // angles come out right only if camera and ground points are brought to one datum first.
    metadata.setCameraLocation({45, 7, 2500 + 54.201});
    ASSERT_TRUE(footprint.repairMetadata(metadata, 1, false));
    expectPose(metadata, pose);

    GeoCoordinate center, corner;
    metadata.getImageCenter(center);
    // Now the centre has no height. It is taken from the terrain below it, and the corner that the
    // repair writes is level with that centre.
    metadata.setImageCenter({center.getLatitude(), center.getLongitude()});
    metadata.clear(CAMERA_ROLL_ANGLE);
    ASSERT_TRUE(footprint.repairMetadata(metadata, 1, true));
    ASSERT_TRUE(metadata.getImageLowerLeft(corner));
    EXPECT_EQ(corner.getAltitude(), Hills::at(center.getLatitude(), center.getLongitude()));
}

TEST_F(Footprint, ThreadsShareOneGeodesy) {
    geodesy.initialize(kGeoidFolder, &hills);
    const auto fly = [this](double longitude) {
        // Each thread updates its own copy, but all copies use the same geodesy and hills. The two
        // longitudes lie in different UTM zones, so a mix-up between the threads would show.
        FourCorners own = footprint;
        for (int frame = 0; frame < 50; ++frame) {
            const GeoCoordinate camera(45 + frame * 1e-3, longitude, 2500);
            GeoCoordinate center;
            ASSERT_TRUE(own.update(Pose{0, -90, 0, camera}.metadata()));
            ASSERT_TRUE(own.getLocation(center, CENTER));
            EXPECT_NEAR(center.getAltitude(), Hills::at(camera.getLatitude(), longitude), 0.1);
            // Looking straight down, centre and camera share their horizontal position, so the
            // direct conversion and the one by way of UTM must name the same grid square.
            EXPECT_EQ(Geodesy::convertGeodeticToMGRS(center).get(),
                      Geodesy::convertUTMtoMGRS(Geodesy::convertGeodeticToUTM(camera)).get());
        }
    };
    const std::jthread other(fly, -100.3);
    fly(7.1);
}

TEST_F(Footprint, CameraMetadataComposesRotations) {
    CameraMetadata metadata = Pose{-360, 190, 540}.metadata();
    // The elevation of 190 is stored as 190 - 360 = -170 and the roll of 540 as 540 - 720 = -180.
    expectPose(metadata, {360, -170, -180});
    // 30 degrees relative to a heading of 90 give an azimuth of 120. Half a field of view to the
    // side adds 10, and half of one upwards adds 7.
    metadata.setCameraRotationFromRelativeAngles(30, 0, 0, 90, 0, 0);
    ASSERT_TRUE(metadata.shiftFieldOfView(0.5, 0));
    ASSERT_TRUE(metadata.shiftFieldOfView(0, 0.5));
    expectPose(metadata, {130, 7, 0});

    Vector3d relative;
    metadata.setCameraRotationFromRelativeAngles(30, -40, -10, 250, 5, -8);
    ASSERT_TRUE(
        metadata.getCameraRelativeAngles(relative[0], relative[1], relative[2], 250, 5, -8));
    // The angles survive the way there and back, except that the roll of -10 returns as 350.
    EXPECT_TRUE(relative.isApprox(Vector3d(30, -40, 350)));

    Matrix<double> covariance;
    covariance.setToIdentity(7);
    EXPECT_TRUE(metadata.setCameraCovariance(covariance));
    // One element without its mirror image makes the matrix asymmetric, and it is refused.
    covariance(2, 5) = 1;
    EXPECT_FALSE(metadata.setCameraCovariance(covariance));
}

TEST(CameraMetadata, GuessesTheShapeOfAPictureFromItsSize) {
    // Some sizes have pixels that are not square: 720 by 480 is 1.5 in pixels but shown as 4:3,
    // and 1440 by 1080 as 16:9. The 1088 rows count like 1080.
    const std::pair<Size, double> cases[] = {
        {{720, 480}, 4.0 / 3},   {{352, 288}, 4.0 / 3},    {{1440, 1080}, 16.0 / 9},
        {{1280, 720}, 16.0 / 9}, {{1920, 1088}, 16.0 / 9}, {{640, 360}, 16.0 / 9},
        {{640, 512}, 1.25},      {{3840, 2160}, 16.0 / 9}, {{1024, 576}, 16.0 / 9}};
    for (const auto& [size, ratio] : cases) {
        EXPECT_NEAR(CameraMetadata::guessDisplayAspectRatio(size), ratio, 1e-9) << size.getWidth();
    }
}

TEST_F(Footprint, FixedMatricesProjectTheGroundToItsPixel) {
    const Pose pose{75, -55, 20};
    tnl_matrix_3x3 intrinsic;
    tnl_matrix_3x4 extrinsic;
    ASSERT_TRUE(
        getCameraMatricesFixed(&geodesy, {640, 480}, pose.metadata(), intrinsic, extrinsic));
    const Point<double> ecef = Geodesy::convertEllipsoidGeodeticToECEF(pose.march(-0.5, 0.5));
    const Vector3d pixel =
        intrinsic * extrinsic * Eigen::Vector4d(ecef.getX(), ecef.getY(), ecef.getZ(), 1);
    // The point found by the march at (-0.5, 0.5) has to return to pixel (160, 360) after division
    // by the third coordinate.
    EXPECT_LT((pixel.hnormalized() - Eigen::Vector2d(160, 360)).norm(), 1e-3);

    Vector3d angles;
    // The rotation is built from turns about z, x and y with negative signs. Decomposing it
    // returns those angles in this order, in radians and with positive signs.
    decomposeRotationFixed(angles[0], angles[1], angles[2],
                           (turn(-30, 1) * turn(-20, 0) * turn(-10, 2)).toRotationMatrix());
    EXPECT_TRUE(angles.isApprox(Vector3d(10, 20, 30) * toRadians(1)));
}

}  // namespace
}  // namespace quarnel::gis
