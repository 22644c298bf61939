/*
 * Sends one camera through the UAS Datalink and Predator metadata sets, from one set to the other,
 * and through the geopositioning set, and checks that angles, positions, times and security come
 * back. The same sets are also turned into Cursor on Target events and written as XML. makeCamera
 * supplies the common sample, placed so that longitudes must wrap at 180 degrees, and read fetches
 * a value and checks the getter's status in one step. The last test converts a set while another
 * thread updates it.
 */
#include <gmock/gmock.h>

#include <sstream>
#include <thread>
#include <utility>

#include "quarnel/codecs/cot/Encoder.h"
#include "quarnel/codecs/cot/Event.h"
#include "quarnel/gis/CameraMetadata.h"
#include "quarnel/gis/EGM.h"
#include "quarnel/gis/FourCorners.h"
#include "quarnel/misb/GeopositioningMetadata.h"
#include "quarnel/misb/PredatorMetadata.h"
#include "quarnel/misb/SecurityMetadata.h"
#include "quarnel/misb/UASDatalinkMetadata.h"
#include "tests/support/Process.h"

namespace quarnel::misb {
namespace {

using Camera = gis::CameraMetadata;
using Datalink = UASDatalinkMetadata;
using testing::HasSubstr;

// Getters return either a bool or a status enumeration, and 1 cast to either type means success. A
// failure is recorded, yet the value is still returned, so the test goes on.
template <class Owner, class Result, class T>
T read(const Owner& owner, Result (Owner::*getter)(T&) const) {
    T value{};
    EXPECT_EQ((owner.*getter)(value), static_cast<Result>(1));
    return value;
}

/// Looks down at the date line, with its upper right corner beyond it.
Camera makeCamera() {
    Camera camera;
    // Microseconds since 1970, that is 2009-02-13 23:31:30.123456. The expected stale time of the
    // events depends on it.
    camera.setTimestamp(1234567890123456);
    camera.setName("EO");
    camera.setFOVHorizontal(40);
    camera.setFOVVertical(30);
    camera.setCameraLocation({-16.5, 179.99, 3000});
    camera.setCameraAzimuthAngle(300);
    camera.setCameraElevationAngle(-60);
    camera.setCameraRollAngle(-10);
    camera.setImageCenter({-16.49, 179.98, 20});
    // This corner lies 0.03 degrees east of the centre, across the date line. It has no altitude,
    // so whoever reads it back expects the 20 of the centre.
    camera.setImageUpperRight({-16.48, -179.99});
    return camera;
}

// Compares plain differences without wrapping at 360, so it suits only azimuths that stay clear of
// north.
void expectSameAngles(const Camera& a, const Camera& b, double tolerance) {
    for (const auto getter : {&Camera::getCameraAzimuthAngle, &Camera::getCameraElevationAngle,
                              &Camera::getCameraRollAngle}) {
        EXPECT_NEAR(read(a, getter), read(b, getter), tolerance);
    }
}

// Works for either set, provided that it was filled from makeCamera. The longitude shows that the
// corner stayed on its side of the date line.
template <class Set>
void expectSameCamera(const Set& set) {
    Camera camera;
    ASSERT_TRUE(set.convert(camera));
    expectSameAngles(camera, makeCamera(), 1e-4);
    const auto corner = read(camera, &Camera::getImageUpperRight);
    EXPECT_NEAR(read(corner, &gis::GeoCoordinate::getLongitude), -179.99, 1e-5);
    EXPECT_NEAR(read(corner, &gis::GeoCoordinate::getAltitude), 20, 0.2);
}

TEST(Conversions, ACameraAtTheDateLineSurvivesEitherSet) {
    // The second round has a heading of 75, a pitch of 7.5 and a roll of -15, so the camera's
    // angles must be converted to the tilted platform and back without loss.
    for (const double heading : {0.0, 75.0}) {
        Datalink datalink;
        datalink.setPlatformHeadingAngle(heading);
        datalink.setPlatformPitchAngleFull(heading / 10);
        datalink.setPlatformRollAngle(-heading / 5);
        ASSERT_TRUE(datalink.update(makeCamera()));
        expectSameCamera(datalink);
    }
    PredatorMetadata predator;
    ASSERT_TRUE(predator.update(makeCamera()));
    // The set counts this angle a quarter turn ahead of the azimuth: 300 + 90 = 390, which is 30.
    EXPECT_EQ(read(predator, &PredatorMetadata::getAngleToNorth), 30);
    expectSameCamera(predator);
}

TEST(Conversions, TheSetsExchangeCornersTimesAndSecurity) {
    Datalink datalink, back;
    SecurityMetadata security, securityBack;
    security.setSecurityClassification(SecurityMetadata::SECRET);
    datalink.update(makeCamera());
    datalink.setSecurityLocalMetadataSet(security);
    // Exactly one day after the start of 1970, which makes the expected text easy to check.
    datalink.setEventStartTimeUTC(86'400'000'000);

    PredatorMetadata predator;
    ASSERT_TRUE(datalink.convert(predator));
    ASSERT_TRUE(predator.convert(back));
    EXPECT_EQ(read(predator, &PredatorMetadata::getEventStartDateTime), "19700102T000000");
    EXPECT_EQ(read(back, &Datalink::getEventStartTimeUTC), 86'400'000'000u);
    double offset = 0;
    // From 179.98 to -179.99 the offset is 0.03 and not -359.97. The second corner point is the
    // upper right one.
    EXPECT_EQ(back.getOffsetCornerLongitude(Datalink::CORNER_POINT_2, offset), Datalink::VALID);
    EXPECT_NEAR(offset, 0.03, 3e-6);
    ASSERT_TRUE(back.getSecurityLocalMetadataSet(securityBack));
    EXPECT_EQ(read(securityBack, &SecurityMetadata::getSecurityClassification),
              SecurityMetadata::SECRET);
}

TEST(Conversions, TheStartOfAnEventIsReadInAnyOfItsForms) {
    constexpr unsigned char kEventStart[] = {0x06, 0x0E, 0x2B, 0x34, 0x01, 0x01, 0x01, 0x01,
                                             0x07, 0x02, 0x01, 0x02, 0x07, 0x01, 0x00, 0x00};
    for (const std::string text : {"20120531T101500", "20120531101500", "20120531T101500Z",
                                   "2012-05-31T10:15:00Z", "2012-05-31 10:15:00", "unknown"}) {
        PredatorMetadata predator;
        klv::UniversalSet set;
        ASSERT_TRUE(predator.encode(set));
        // The text goes in as a raw item under its key, past the setters, so that update itself
        // has to cope with each spelling.
        set.add(kEventStart, reinterpret_cast<const unsigned char*>(text.data()),
                static_cast<unsigned int>(text.size()));
        ASSERT_TRUE(predator.update(set));
        Camera camera;
        // Stays 0 when the text cannot be read. The conversion still succeeds then, and only the
        // timestamp is absent.
        unsigned long long time = 0;
        ASSERT_TRUE(predator.convert(camera)) << text;
        EXPECT_EQ(camera.getTimestamp(time), text != "unknown") << text;
        EXPECT_EQ(time, text == "unknown" ? 0 : 1'338'459'300'000'000) << text;
    }
}

TEST(Conversions, PredatorPanAndTiltGiveTheSameCameraAsItsOwnAngles) {
    PredatorMetadata predator;
    predator.setPlatformHeadingAngle(-160);  // 200, as some recorders write it
    predator.setPlatformPitchAngle(8);
    predator.setPlatformRollAngle(-25);
    predator.setAngleToNorth(45);
    predator.setObliquityAngle(215);
    Datalink datalink;
    Camera direct, indirect;
    ASSERT_TRUE(predator.convert(direct));
    // The second way passes through the platform attitude and the relative sensor angles of the
    // other set, so both computations of the line of sight have to agree.
    ASSERT_TRUE(predator.convert(datalink));
    ASSERT_TRUE(datalink.convert(indirect));
    expectSameAngles(direct, indirect, 0.006);  // one step of the heading
}

// Needs a set that already holds a time and a position. Without a geoid, as here, heights are not
// compared, only the XML text.
template <class Set>
std::string platformEventOf(const Set& set) {
    codecs::cot::Event event;
    Buffer xml;
    std::string text;
    EXPECT_TRUE(set.encode(event, Set::PLATFORM, "a-f-A", nullptr));
    EXPECT_TRUE(codecs::cot::Encoder().encode(event, xml));
    xml.read(text, xml.getLength());
    return text;
}

TEST(Conversions, PredatorAnglesAreReadInEitherConvention) {
    // Both conventions describe the azimuth 124.5 and the elevation -37.5. One adds a quarter turn
    // to the first angle and counts the second from the opposite side: 214.5 - 90 = 124.5 and 180
    // - 217.5 = -37.5. The mixed rows take one angle from each.
    for (const auto& [angleToNorth, obliquity, isMixed] : {std::tuple{214.5F, 217.5F, false},
                                                           {124.5F, -37.5F, false},
                                                           {124.5F, 217.5F, true},
                                                           {214.5F, -37.5F, true}}) {
        PredatorMetadata predator;
        predator.update(makeCamera());
        if (isMixed) {  // only the frame centre tells
            // Seen from the camera at (-16.5, 179.99), this point lies 0.01 degrees south and
            // 0.015 degrees east, a bearing of about 125 degrees, which fits only the reading with
            // 124.5.
            predator.setFrameCenterLatitude(-16.51);
            predator.setFrameCenterLongitude(-179.995);
        }
        predator.setAngleToNorth(angleToNorth);
        predator.setObliquityAngle(obliquity);
        Camera camera;
        ASSERT_TRUE(predator.convert(camera));
        EXPECT_NEAR(read(camera, &Camera::getCameraAzimuthAngle), 124.5, 1e-4);
        EXPECT_NEAR(read(camera, &Camera::getCameraElevationAngle), -37.5, 1e-4);

        // The closing quote is left out on purpose, so that further decimals do not matter.
        EXPECT_THAT(platformEventOf(predator), HasSubstr("azimuth=\"124.5"));

        // Without the second angle there is no pair to interpret, and the first is taken as it
        // stands.
        predator.clear(PredatorMetadata::OBLIQUITY_ANGLE);
        predator.setAngleToNorth(45);
        EXPECT_THAT(platformEventOf(predator), HasSubstr("azimuth=\"45"));
    }
}

TEST(Conversions, ADatalinkEventHasTheAzimuthOfAMountThatLooksStraightDown) {
    Datalink datalink;
    datalink.setUNIXTimestamp(1);
    datalink.setSensorLatitude(1);
    datalink.setSensorLongitude(1);
    datalink.setSensorTrueAltitude(1000);
    datalink.setPlatformHeadingAngle(300);
    datalink.setSensorRelativeAzimuthAngle(90);
    // Looking straight down, the line of sight has no azimuth of its own, and a pitch of one
    // degree would throw it from ahead to behind. The event therefore states the mount's azimuth:
    // 300 + 90 = 390, which is 30.
    datalink.setSensorRelativeElevationAngle(-90);
    for (const double pitch : {-1.0, 1.0}) {
        datalink.setPlatformPitchAngle(pitch);
        EXPECT_THAT(platformEventOf(datalink), HasSubstr("azimuth=\"30"));
    }
}

TEST(Conversions, AFarObliqueViewFromABankedPlatformSurvivesBothSets) {
    Camera camera = makeCamera();
    camera.setCameraElevationAngle(-25);
    camera.setImageUpperRight({-16.2, -179.7, 20});  // 0.3 degrees away
    // Only 0.01 degrees from the centre, so a near and a far corner have to survive in the same
    // set.
    camera.setImageLowerRight({-16.5, 179.98, 20});
    // In the second round only the heading is known, and the camera's angles must come back just
    // as exactly.
    for (const bool isAttitudeKnown : {true, false}) {
        Datalink datalink, back;
        datalink.setPlatformHeadingAngle(40);
        if (isAttitudeKnown) {
            datalink.setPlatformPitchAngle(25);  // out of the short item's range
            datalink.setPlatformPitchAngleFull(25);
            datalink.setPlatformRollAngleFull(-60);
        }
        ASSERT_TRUE(datalink.update(camera));
        PredatorMetadata predator;
        ASSERT_TRUE(datalink.convert(predator));
        ASSERT_TRUE(predator.convert(back));
        // The second set has been through the Predator form, so a loss in either direction shows
        // here.
        for (const Datalink* set : {&datalink, &back}) {
            Camera received;
            ASSERT_TRUE(set->convert(received));
            expectSameAngles(received, camera, 1e-4);
            for (const auto getter : {&Camera::getImageUpperRight, &Camera::getImageLowerRight}) {
                EXPECT_LT(gis::Geodesy::getEllipsoidDistance(read(received, getter),
                                                             read(camera, getter)),
                          0.5);
            }
        }
    }
}

TEST(Conversions, AHeightThatASetCannotTellIsRefused) {
    Camera camera = makeCamera();
    double altitude = 0;
    for (const auto datum : {gis::Geodesy::AGL, gis::Geodesy::ELLIPSOID}) {
        Datalink datalink;
        PredatorMetadata predator;
        camera.setSensorVerticalDatum(datum);
        // A height above ground cannot become an absolute one, so it is refused. A height above
        // the ellipsoid is accepted, but must not appear as the true altitude.
        EXPECT_EQ(datalink.update(camera), datum == gis::Geodesy::ELLIPSOID);
        EXPECT_FALSE(datalink.getSensorTrueAltitude(altitude));
        // This set refuses both datums, and the refused update leaves no altitude behind.
        EXPECT_FALSE(predator.update(camera));
        EXPECT_FALSE(predator.getDeviceAltitude(altitude));
    }
}

TEST(Conversions, TheFootprintIsWrittenBack) {
    Datalink datalink;
    Camera camera = makeCamera();
    camera.setCameraElevationAngle(-90);
    datalink.update(camera);
    gis::FourCorners footprint;
    // The footprint has to be initialized before use, though a null argument is enough for that.
    EXPECT_FALSE(datalink.calculateFourCorners(footprint, true));
    footprint.initialize(nullptr);
    ASSERT_TRUE(datalink.calculateFourCorners(footprint, true));
    // The camera looks straight down, so the centre moves from the 179.98 of makeCamera to the
    // camera's own longitude, which proves that the result was written.
    EXPECT_NEAR(read(datalink, &Datalink::getFrameCenterLongitude), 179.99, 1e-6);
    EXPECT_TRUE(datalink.fourCornersSet());

    // From high up it is wider than offsets can tell. The heights keep the camera's datum.
    camera.setCameraLocation({-16.5, 179.99, 19'000});
    camera.setSensorVerticalDatum(gis::Geodesy::ELLIPSOID);
    // Half of this angle seen from 19 km reaches 19 * tan 55 = 27 km, about a quarter of a degree.
    camera.setFOVHorizontal(110);
    // Without this, values from the first footprint could satisfy the checks below.
    datalink.clear();
    datalink.update(camera);
    ASSERT_TRUE(datalink.calculateFourCorners(footprint, true));
    double elevation = 0;
    // With an ellipsoid datum the centre's height goes to the ellipsoid item, and the elevation
    // item must stay empty.
    EXPECT_FALSE(datalink.getFrameCenterElevation(elevation));
    EXPECT_NEAR(read(datalink, &Datalink::getFrameCenterHeightAboveEllipsoid), 0, 0.5);
    Camera written;
    ASSERT_TRUE(datalink.convert(written));
    gis::GeoCoordinate corner;
    ASSERT_TRUE(footprint.getLocation(corner, gis::FourCorners::UPPER_LEFT));
    EXPECT_LT(gis::Geodesy::getEllipsoidDistance(read(written, &Camera::getImageUpperLeft), corner),
              0.5);
}

// Puts the geoid 30 metres below the ellipsoid everywhere, so that 3000 above sea level becomes
// 2970 above the ellipsoid.
struct FlatGeoid : gis::EGM {
    bool getHeight(double& height, double, double, bool) override {
        height = -30;
        return true;
    }
};

template <class Set>
void expectEvents(const std::string& flowTag) {
    Set set;
    FlatGeoid geoid;
    codecs::cot::Event platform, target;
    // An empty set has no position or time to report and must refuse.
    EXPECT_FALSE(set.encode(platform, Set::PLATFORM, "a-f-A", &geoid));
    set.update(makeCamera());
    ASSERT_TRUE(set.encode(platform, Set::PLATFORM, "a-f-A", &geoid));
    // No geoid is passed here, so the altitude of 20 is expected unchanged.
    ASSERT_TRUE(set.encode(target, Set::SENSOR_POINT_OF_INTEREST, "a-f-A", nullptr));
    EXPECT_NEAR(read(platform, &codecs::cot::Event::getHeightAboveEllipsoid), 2970, 0.2);
    EXPECT_NEAR(read(target, &codecs::cot::Event::getHeightAboveEllipsoid), 20, 0.2);
    EXPECT_EQ(read(target, &codecs::cot::Event::getUID), "__EO");
    // One second after the camera's timestamp, with the microseconds 123456 written as
    // nanoseconds.
    EXPECT_EQ(read(target, &codecs::cot::Event::getStaleTime),
              Timestamp(2009, 2, 13, 23, 31, 31, 123456000));

    Buffer buffer;
    std::string xml;
    ASSERT_TRUE(codecs::cot::Encoder().encode(platform, buffer));
    // Appended to the same buffer, so each substring below may come from either event.
    ASSERT_TRUE(codecs::cot::Encoder().encode(target, buffer));
    buffer.read(xml, buffer.getLength());
    EXPECT_THAT(xml, testing::AllOf(HasSubstr(flowTag), HasSubstr("model=\"EO\""),
                                    HasSubstr("relation=\"p-p\"")));
}

TEST(Conversions, BothSetsMakeCursorOnTargetEvents) {
    expectEvents<Datalink>("EG0601.1CoT");
    expectEvents<PredatorMetadata>("EG0104.5CoT");
}

TEST(Conversions, EventsTakeTheHeightsThatAreStatedAboveTheEllipsoid) {
    Datalink set;
    set.update(makeCamera());
    // These heights differ from the 3000 and 20 that the camera gave, so the check shows which
    // ones the event prefers.
    set.setSensorEllipsoidHeight(2950);
    set.setFrameCenterHeightAboveEllipsoid(-30);
    for (const auto& [type, height] :
         {std::pair{Datalink::PLATFORM, 2950}, {Datalink::SENSOR_POINT_OF_INTEREST, -30}}) {
        codecs::cot::Event event;
        ASSERT_TRUE(set.encode(event, type, "a-f-A", nullptr));
        EXPECT_NEAR(read(event, &codecs::cot::Event::getHeightAboveEllipsoid), height, 0.2);
    }
}

TEST(Geopositioning, AgreesWithCartConvertAndRefusesAFlippedBit) {
    const gis::Geodesy geodesy;
    Camera camera = makeCamera(), back;
    Matrix<double> covariance;
    covariance.setDimensions(7, 7);
    covariance.clear();
    // Deviations of 10 and 1 with a covariance of 5, which is a correlation of 0.5. The matrix
    // must stay symmetric.
    covariance(0, 0) = 100;
    covariance(3, 3) = 1;
    covariance(0, 3) = covariance(3, 0) = 5;
    camera.setCameraCovariance(covariance);

    GeopositioningMetadata sent, received;
    klv::LocalSet set;
    // With square pixels this picture would make the vertical angle about 23 degrees; the 30
    // checked below must survive all the same.
    ASSERT_TRUE(sent.update(camera, {1280, 720}, &geodesy));
    ASSERT_TRUE(sent.encode(set));
    ASSERT_TRUE(received.update(set));
    ASSERT_TRUE(received.convert(back, &geodesy));

    double x = 0, y = 0, z = 0;
    // An independent tool computes the Cartesian position, against which both the stored one and
    // the one converted back are measured.
    std::istringstream(test::run({"CartConvert"}, "-16.5 179.99 3000")) >> x >> y >> z;
    const Point<double> stored(read(received, &GeopositioningMetadata::getSensorECEFPositionX),
                               read(received, &GeopositioningMetadata::getSensorECEFPositionY),
                               read(received, &GeopositioningMetadata::getSensorECEFPositionZ));
    const auto converted =
        gis::Geodesy::convertEllipsoidGeodeticToECEF(read(back, &Camera::getCameraLocation));
    EXPECT_LT((stored - Point(x, y, z)).getLength(), 0.01);
    EXPECT_LT((converted - Point(x, y, z)).getLength(), 0.01);
    expectSameAngles(back, camera, 1e-6);
    EXPECT_NEAR(read(back, &Camera::getFOVVertical), 30, 0.02);

    // The focal length's deviation, 0.37 mm, travels in steps of 1/64 mm.
    ASSERT_TRUE(back.getCameraCovariance(covariance));
    // One step is 0.0156 / 0.37 = 4.2 percent of the deviation, hence 0.043. The covariance scales
    // with it and gets the same relative margin.
    EXPECT_NEAR(std::sqrt(covariance(3, 3)), 1, 0.043);
    EXPECT_NEAR(covariance(0, 3), 5, 5 * 0.043);

    std::vector<std::uint8_t> flipped(set.getBytes().begin(), set.getBytes().end());
    flipped[4] ^= 0x10;
    // The key stays the same, so only the contents can give the damage away.
    set.set(set.getKey(), flipped);
    EXPECT_FALSE(received.update(set));
    // A refused update also drops the values of the earlier, good one.
    EXPECT_FALSE(received.getSensorECEFPositionX(x));
}

TEST(PredatorConversions, TakeOneSampleWhileAnotherThreadUpdates) {
    PredatorMetadata set;
    codecs::klv::UniversalSet samples[2];
    // Both angles are equal within a sample, 10 and 10 or 20 and 20, so a reader that sees two
    // different ones has caught a mixture.
    for (const int index : {0, 1}) {
        set.setHorizontalFieldOfView(10 + 10 * index);
        set.setVerticalFieldOfView(10 + 10 * index);
        ASSERT_TRUE(set.encode(samples[index]));
    }
    // Declared after the set and the samples, so it is destroyed first: the destructor asks it to
    // stop and joins it, even when an assertion leaves the test early.
    const std::jthread writer([&](std::stop_token stop) {
        for (unsigned int i = 0; !stop.stop_requested(); ++i) set.update(samples[i % 2]);
    });
    // Goes on until the writer has been seen at work often, which on a busy machine takes longer.
    int changes = 0;
    double last = 0;
    for (int round = 0; round < 5000 || (changes < 1000 && round < 100'000); ++round) {
        Camera camera;
        Datalink datalink;
        double horizontal = 0, vertical = 0;
        ASSERT_TRUE(set.convert(camera));
        ASSERT_TRUE(camera.getFOVHorizontal(horizontal));
        ASSERT_TRUE(camera.getFOVVertical(vertical));
        ASSERT_EQ(horizontal, vertical);
        ASSERT_TRUE(set.convert(datalink));
        ASSERT_TRUE(datalink.getSensorHorizontalFieldOfView(horizontal));
        ASSERT_TRUE(datalink.getSensorVerticalFieldOfView(vertical));
        ASSERT_EQ(horizontal, vertical);
        // Counts how often the sample differs from that of the round before, which shows that the
        // writer really ran in between.
        changes += std::exchange(last, horizontal) != horizontal;
    }
}

}  // namespace
}  // namespace quarnel::misb
