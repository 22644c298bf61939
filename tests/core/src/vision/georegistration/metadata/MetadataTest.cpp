/*
 * Checks the conversion between camera metadata and projection matrices, and the filter that
 * smooths records over time. The first group turns a Pose into a camera and compares it with a
 * footprint, with the Pose itself or with figures from plain geometry. The second pushes made-up
 * flights into a MetadataPrefilter in order of time, asks for moments between, at and beyond the
 * records, and compares the answers with the formula behind the flight. Since the errors put into
 * the records are known, the limits tell how much of them may be left.
 */
#include <gmock/gmock.h>

#include <numbers>

#include "core/src/vision/georegistration/metadata/GeodesyUtils.h"
#include "core/src/vision/georegistration/metadata/MetadataPrefilter.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "quarnel/gis/FourCorners.h"
#include "tests/core/src/gis/geodesy/Scene.h"
#include "tests/core/src/vision/georegistration/Records.h"
#include "tests/libs/checks/RecordedFailures.h"

namespace quarnel::vision {
namespace {

using gis::Geodesy;
using testing::ElementsAre;
using testing::HasSubstr;

struct GeodesyUtilsTest : testing::Test {
    GeodesyUtilsTest() { geodesy.initialize(gis::kGeoidFolder, &hills); }

    gis::Hills hills;
    Geodesy geodesy;
    GeodesyUtils utils{&geodesy};
    tnl_matrix_3x3 K;
    tmv_camera P;
};

TEST_F(GeodesyUtilsTest, CamerasAgreeWithFootprintsAndComeBackInEveryDatum) {
    for (const auto datum : {Geodesy::ELLIPSOID, Geodesy::GEOID, Geodesy::AGL}) {
        gis::CameraMetadata md = Pose{.azimuth = 200, .elevation = -40, .roll = -15}.record();
        md.setSensorVerticalDatum(datum);
        ASSERT_TRUE(utils.metadataToCamera(640, 360, md, K, P));

        gis::FourCorners footprint;
        gis::GeoCoordinate ground;
        ASSERT_TRUE(footprint.initialize(&geodesy));
        ASSERT_TRUE(footprint.update(md));
        // Takes a pixel away from the centre, so that a wrong roll or field of view would show as
        // well.
        ASSERT_TRUE(footprint.imageToGround(ground, {640, 360}, Point<double>(100, 300)));
        const auto X = geodesy.convertGeodeticToECEF(ground, footprint.getVerticalDatum());
        EXPECT_LT((tmv_project(K * P, toVector(X)) - tnl_vector_2(100, 300)).norm(), 0.1);

        md.clear();
        // Only the datum is left in the record, and the altitude must come back as 1500 in that
        // datum.
        md.setSensorVerticalDatum(datum);
        utils.cameraToMetadata(640, 360, K * P, md);
        const Pose back = Pose::of(md);
        EXPECT_NEAR(back.altitude, 1500, 1e-3);
        EXPECT_NEAR(back.latitude, 46.5, 1e-9);
        EXPECT_NEAR(back.azimuth, 200, 1e-7);
        EXPECT_NEAR(back.elevation, -40, 1e-7);
        EXPECT_NEAR(back.roll, -15, 1e-7);
        EXPECT_NEAR(back.horizontalFOV, 20, 1e-7);
    }
}

TEST_F(GeodesyUtilsTest, FocalLengthRestsOnTheWholeHalfWidth) {
    ASSERT_TRUE(utils.metadataToCamera(1281, 720, Pose{.horizontalFOV = 90}.record(), K, P));
    // The tangent of half of 90 degrees is 1, so that the focal length equals the half width. It
    // takes 1281 / 2 as 640, while the principal point keeps 640.5.
    EXPECT_NEAR(K(0, 0), 640, 1e-9);
    EXPECT_EQ(K(0, 2), 640.5);
}

TEST_F(GeodesyUtilsTest, DepressionIsThatOfTheHighestCorner) {
    const auto depression = [&](double elevation) {
        const Pose pose{.elevation = elevation, .horizontalFOV = 90, .verticalFOV = 90};
        return utils.getMinCornerDepression(400, 400, pose.record());
    };
    // With 90 degrees both ways, a corner lies along (1, 1, 1) from the axis. Looking straight
    // down, its depression is asin(1 / sqrt(3)) = 35.26 degrees; at -45 the whole upper edge is on
    // the horizon; at 0 the upper corners are as far above it.
    EXPECT_NEAR(depression(-90), 35.26439, 1e-5);
    EXPECT_NEAR(depression(-45), 0, 1e-6);
    EXPECT_NEAR(depression(0), -35.26439, 1e-5);
}

TEST_F(GeodesyUtilsTest, CovarianceIsReorderedConvertedAndMadeSymmetric) {
    // The first row belongs to a quantity that is no angle, the others to angles in radians. The
    // 1e-16 makes the matrix slightly asymmetric, as rounding does, and it must still be accepted.
    const tnl_matrix_4x4 covariance{
        {4, 0.1, 0, 0}, {0.1 + 1e-16, 1, 0.3, 0}, {0, 0.3, 2, 0}, {0, 0, 0, 3}};
    gis::CameraMetadata md;
    Matrix<double> stored;
    ASSERT_TRUE(GeodesyUtils::setAngleCovariance(covariance, md));
    ASSERT_TRUE(md.getCameraCovariance(stored));
    EXPECT_EQ(stored(3, 3), 4);
    // One angle is involved here, so that 0.1 is multiplied by 180 / pi once. Variances of angles
    // get the square, 3282.8. The second and third rows change places, to 5 and 4.
    EXPECT_NEAR(stored(3, 5), 5.72958, 1e-5);
    EXPECT_NEAR(stored(4, 4), 2 * 3282.8063, 1e-3);
    EXPECT_NEAR(stored(5, 5), 3282.8063, 1e-3);
}

struct PrefilterTest : testing::Test {
    // Lets the tests ask for times beyond the records; the last test turns this off.
    PrefilterTest() { filter.setClampRequests(true); }

    /// Ten records a second.
    template <class PoseAt>
    void fly(int from, int to, PoseAt poseAt) {
        for (int tenth = 10 * from; tenth < 10 * to; ++tenth) {
            Pose pose = poseAt(tenth / 10.0);
            pose.seconds = tenth / 10.0;
            filter.push(pose.record());
        }
    }
    Pose at(double seconds) {
        gis::CameraMetadata md;
        EXPECT_TRUE(filter.getSample(std::llround(seconds * 1e6), md));
        return Pose::of(md);
    }

    MetadataPrefilter filter;
};

TEST_F(PrefilterTest, SmoothsAcrossNorthAndTheAntimeridian) {
    // The sign changes with each record, so that altitude and azimuth jump by 6 m and 2 degrees
    // from one to the next, which smoothing must take out.
    fly(0, 10, [sign = 1](double t) mutable {
        sign = -sign;
        return Pose{.longitude = 179.995 + 0.001 * t,
                    .altitude = 1000 + 10 * t + 3 * sign,
                    .azimuth = 350 + 2 * t + sign,
                    .horizontalFOV = 20 + t * t};
    });
    const Pose pose = at(5.25);
    // The sum 179.995 + 0.00525 is 180.00025, which wraps to -179.99975. The azimuth passes 360
    // likewise and ends at 0.5.
    EXPECT_NEAR(pose.longitude, -179.99975, 1e-9);
    EXPECT_NEAR(pose.altitude, 1052.5, 0.1);
    EXPECT_NEAR(pose.azimuth, 0.5, 0.05);
    // The field of view is not smoothed but interpolated linearly: this is the mean of the records
    // of 5.2 and 5.3, 0.0025 above the curve itself.
    EXPECT_NEAR(pose.horizontalFOV, 20 + (5.2 * 5.2 + 5.3 * 5.3) / 2, 1e-9);
}

TEST_F(PrefilterTest, FliesStraightOnPastThePole) {
    constexpr double kSpeed = 250;
    const auto placeAt = [](double t) {
        // Passes the pole at a distance of 40 m at 15 s, where the longitude swings round by
        // nearly half a turn within moments.
        return Geodesy::convertENUtoEllipsoidGeodetic({90, 0, 0}, {kSpeed * (t - 15), 40, 1000});
    };
    fly(0, 30, [&](double t) {
        const gis::GeoCoordinate place = placeAt(t);
        return Pose{.latitude = place.getLatitude(),
                    .longitude = place.getLongitude(),
                    .altitude = place.getAltitude(),
                    .azimuth = place.getLongitude() + 45};
    });
    // Runs to 30.8 s, almost a second beyond the last record, where the flight must go straight
    // on.
    for (double t = 0; t < 31; t += 0.35) {
        const Pose pose = at(t);
        const gis::GeoCoordinate place(pose.latitude, pose.longitude, pose.altitude);
        EXPECT_LT(Geodesy::getEllipsoidDistance(place, placeAt(t)), 0.1) << t;
        EXPECT_NEAR(std::remainder(pose.azimuth - pose.longitude - 45, 360), 0, 0.1) << t;
    }
}

TEST_F(PrefilterTest, FollowsTurnsAndStops) {
    constexpr double kMetre = 1e-5;  // in degrees, nearly
    // Brakes from 9 m/s to a stop of 3 s, speeds up again, and turns back without one.
    const auto metresAt = [](double t) {
        // Each ramp changes the speed by 3 m/s a second from its time on, until another cancels
        // it. The 9 m/s are gone at 8 s, back at 14 s, and from 17 to 23 s they turn into -9 m/s,
        // passing zero at 20 s.
        const auto ramp = [t](double from) { return 1.5 * std::pow(std::max(t - from, 0.0), 2); };
        return 9 * t - ramp(5) + ramp(8) + ramp(11) - ramp(14) - ramp(17) + ramp(23);
    };
    fly(0, 30, [&](double t) { return Pose{.latitude = 46 + kMetre * metresAt(t)}; });
    for (double t = 2; t < 28; t += 0.35) {
        EXPECT_NEAR((at(t).latitude - 46) / kMetre, metresAt(t), 0.15) << t;
    }
}

TEST_F(PrefilterTest, FollowsACircleThroughRareRecordsAndALittleBeyondThem) {
    const auto poseAt = [](double t) {
        return Pose{.seconds = t,
                    .latitude = 1e-3 * std::sin(t / 10),
                    .longitude = 1e-3 * std::cos(t / 10),
                    .azimuth = 90 - 18 / std::numbers::pi * t};
    };
    for (int t = 0; t <= 40; t += 2) filter.push(poseAt(t).record());
    for (double t = 2; t < 40.5; t += 0.3) {
        // Straight lines between records 2 s apart would cut the circle by 5e-6 degrees, more than
        // the limit allows. From 38 s on there is no record on the far side to show the bend,
        // hence the wider limit.
        EXPECT_NEAR(at(t).latitude, poseAt(t).latitude, t < 38 ? 1e-6 : 1e-5) << t;
        EXPECT_NEAR(at(t).longitude, poseAt(t).longitude, t < 38 ? 1e-6 : 1e-5) << t;
        EXPECT_NEAR(std::remainder(at(t).azimuth - poseAt(t).azimuth, 360), 0, 0.01) << t;
        EXPECT_TRUE(filter.knowsLocation(std::llround(t * 1e6))) << t;
    }
    EXPECT_FALSE(filter.knowsLocation(40'600'000));
    filter.push(poseAt(50).record());
    for (const double t : {40.4, 45.0, 49.6}) {
        // A gap of 10 s is too long to bridge. The location counts as known only near its two
        // ends.
        EXPECT_EQ(filter.knowsLocation(std::llround(t * 1e6)), t != 45) << t;
    }
}

TEST_F(PrefilterTest, TurnsOnBeyondRecordsOnlyWhereTheyTellHowFast) {
    const auto panTo = [&](double seconds, double azimuth) {
        filter.push(Pose{.seconds = seconds, .azimuth = azimuth}.record());
    };
    for (int second = 0; second <= 5; ++second) panTo(second, 90 + 4 * second);
    // The last record says 110 at 5 s, and 4 degrees a second carry it to 114.
    EXPECT_NEAR(at(6).azimuth, 114, 0.1);
    panTo(10, 130);
    // The step from 110 to 130 took 5 s, too long to tell a speed from. The azimuth therefore
    // stays at 130 instead of going on to 138.
    EXPECT_NEAR(at(12).azimuth, 130, 0.1);
}

TEST_F(PrefilterTest, MovesARecordOnThatIsHeldUnderNewTimes) {
    for (int tenth = 0; tenth < 48; ++tenth) {
        // The integer division is meant: ten records in a row carry the values of the same whole
        // second.
        const double recorded = tenth / 10;
        gis::CameraMetadata md = Pose{.seconds = tenth / 10.0,
                                      .latitude = 46 + 1e-4 * recorded,
                                      .azimuth = 355 + 5 * recorded}
                                     .record();
        filter.push(md);
        filter.moveOn(md, 100'000 * tenth);
        // During the first second there is one value only, and so no speed to move it on with.
        if (tenth < 10) continue;
        EXPECT_NEAR(Pose::of(md).latitude, 46 + 1e-5 * tenth, 1e-9) << tenth;
        EXPECT_NEAR(std::remainder(Pose::of(md).azimuth - 355 - 0.5 * tenth, 360), 0, 1e-4);
    }
}

TEST_F(PrefilterTest, FliesOnBetweenLocationsThatAreHeldForASecond) {
    const auto poseAt = [](double t) {
        // Only latitude and longitude are held; altitude and azimuth change with each record. A
        // check for wholly repeated records would miss this.
        const double measured = std::floor(t);
        return Pose{.latitude = 46 + 1e-4 * measured,
                    .longitude = 7 + 5e-5 * measured,
                    .altitude = 500 + t,
                    .azimuth = 90 + 3 * t};
    };
    fly(0, 40, poseAt);
    for (double t = 8; t < 32; t += 0.7) {
        EXPECT_NEAR(at(t).latitude, 46 + 1e-4 * t, 1e-8) << t;
        EXPECT_NEAR(at(t).longitude, 7 + 5e-5 * t, 1e-8) << t;
    }
    Pose held = poseAt(39.9);
    held.seconds = 39.9;
    gis::CameraMetadata md = held.record();
    filter.moveOn(md, 40'000'000);
    // The record of 39.9 s holds the location of 39 s, so that moving it on to 40 s takes a full
    // second of flight, not a tenth.
    EXPECT_NEAR(Pose::of(md).latitude, 46 + 1e-4 * 40, 1e-8);
}

TEST_F(PrefilterTest, FliesOnBetweenRoundedLocations) {
    constexpr double kStep = 1e-4;
    const auto latitudeAt = [](double t) { return 46 + 0.3 * kStep * t; };
    fly(0, 40, [&](double t) {
        // At 0.3 steps a second the rounded latitude stays the same for some 33 records and is off
        // by up to half a step. The limit is a tenth of that.
        return Pose{.latitude = std::round(latitudeAt(t) / kStep) * kStep, .azimuth = 90 + t};
    });
    for (double t = 8; t < 32; t += 0.7) {
        EXPECT_NEAR(at(t).latitude, latitudeAt(t), 0.05 * kStep) << t;
    }
}

TEST_F(PrefilterTest, StandsStillBeyondRecordsThatRepeat) {
    fly(0, 10, [](double t) { return Pose{.latitude = 46 + 1e-4 * std::min(t, 9.0)}; });
    // The records from 9.0 to 9.9 s are equal. The earlier speed must not carry the place on, not
    // even by a rounding error.
    EXPECT_EQ(at(11).latitude, 46 + 1e-4 * 9);
}

TEST_F(PrefilterTest, ADamagedRecordHardlyCounts) {
    fly(0, 20, [](double t) {
        Pose pose{.latitude = 46 + 1e-4 * t, .azimuth = 90 + 5 * t};
        // The latitude is off by two seconds of flight, in one record only. The time 100 / 10.0 is
        // exactly 10, so that the comparison holds.
        if (t == 10) pose.latitude += 2e-4, pose.azimuth += 10;
        return pose;
    });
    for (const double t : {9.5, 9.9, 10.0, 10.05, 11.0}) {
        EXPECT_NEAR(at(t).latitude, 46 + 1e-4 * t, 1e-6) << t;
        EXPECT_NEAR(at(t).azimuth, 90 + 5 * t, 0.1) << t;
    }
}

TEST_F(PrefilterTest, DropsAHeldOutlierButFollowsARealJump) {
    fly(0, 30, [](double t) {
        // Five records in a row are wrong here, so that comparing a record with its neighbours
        // alone would not tell.
        if (t >= 5 && t < 5.5) return Pose{.latitude = 0};
        return Pose{.latitude = t < 10 ? 46 + 1e-4 * t : t < 20 ? 47 + 1e-4 * t : 48};
    });
    for (const double t : {5.2, 9.9}) EXPECT_NEAR(at(t).latitude, 46 + 1e-4 * t, 1e-9);
    for (const double t : {10.0, 15.0}) EXPECT_NEAR(at(t).latitude, 47 + 1e-4 * t, 1e-9);
    EXPECT_EQ(at(21).latitude, 48);
    // The angles refer to the local vertical, which turns with the latitude. No leap of the
    // location may leave a trace in them.
    for (double t = 0; t < 25; t += 0.1) {
        EXPECT_NEAR(at(t).elevation, -50, 1e-3) << t;
        EXPECT_NEAR(at(t).azimuth, 90, 1e-3) << t;
    }
}

TEST_F(PrefilterTest, StaysOnOneSideOfALeapBetweenRareRecords) {
    for (int i = 0; i < 10; ++i) {
        // The leap of some 9 km falls between 16 and 20 s. The tiny drift keeps the records from
        // being equal.
        filter.push(Pose{.seconds = 4.0 * i, .latitude = (i < 5 ? 46 : 46.08) + 1e-6 * i}.record());
    }
    // These times lie on both sides of the middle of the gap, and neither may fall between the two
    // places.
    for (const double t : {17.9, 18.1}) EXPECT_NEAR(at(t).latitude, 46, 1e-5) << t;
    EXPECT_NEAR(at(20).latitude, 46.08, 1e-5);
}

TEST_F(PrefilterTest, AHoverOutlastsTheDiscardingAndKeepsItsDatum) {
    for (const double seconds : {0, 50, 100}) {
        gis::CameraMetadata md = Pose{seconds}.record();
        md.setSensorVerticalDatum(Geodesy::ELLIPSOID);
        filter.push(md);
    }
    filter.discardBefore(70'000'000);
    gis::CameraMetadata md;
    // Of the records only that of 100 s is later than the time of discarding, yet 90 s must still
    // have an answer.
    ASSERT_TRUE(filter.getSample(90'000'000, md));
    EXPECT_EQ(Pose::of(md).latitude, 46.5);
    EXPECT_EQ(md.getSensorVerticalDatum(), Geodesy::ELLIPSOID);
}

TEST_F(PrefilterTest, AnAttitudeThatStoodStillDoesNotCreepTowardsTheNextTurn) {
    fly(0, 40, [](double t) {
        return Pose{.latitude = 46 + 1e-4 * t, .azimuth = 90 + 30 * std::max(t - 30, 0.0)};
    });
    // The turn starts at 30 s with 30 degrees a second. Smoothing over both directions of time
    // would bring part of it forward.
    for (const double t : {10, 20, 27}) EXPECT_NEAR(at(t).azimuth, 90, 1e-4) << t;
}

TEST_F(PrefilterTest, WithoutClampingAnswersOnlyWithinTheSamples) {
    test::RecordedFailures failures;
    gis::CameraMetadata md = Pose{}.record();
    filter.setClampRequests(false);
    EXPECT_FALSE(filter.getSample(0, md));
    // A refused request still writes to the record: it has a timestamp, but the location it came
    // with is gone.
    EXPECT_TRUE(md.isTimestampSet());
    EXPECT_FALSE(md.isCameraLocationSet());
    fly(1, 2, [](double t) { return Pose{.altitude = t, .azimuth = t}; });
    EXPECT_TRUE(filter.getSample(1'000'000, md));
    EXPECT_TRUE(filter.getSample(1'900'000, md));
    // Both ends belong to the range, and one microsecond outside is refused. Of the two refusals
    // only the early one reports a failure.
    EXPECT_FALSE(filter.getSample(999'999, md));
    EXPECT_FALSE(filter.getSample(1'900'001, md));
    EXPECT_THAT(failures.expressions, ElementsAre(HasSubstr("No samples"), HasSubstr("prior to")));
}

}  // namespace
}  // namespace quarnel::vision
