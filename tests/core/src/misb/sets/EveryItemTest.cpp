/*
 * Fills one metadata set per test through its own setters and has the shared checker confirm that
 * the items survive KLV encoding. For an item, a test hands the checker the item number, the
 * setter, the getter and a value. Setters that need a further argument, as the corner points do,
 * are called directly on the checker's set, and their result is reported with a reader. The items
 * must come first, because the closing verify call names only the encoding to check, local or
 * universal, and works on what the checker has gathered. Many values carry their item number, so a
 * mixed-up pair shows itself.
 */
#include "quarnel/misb/AncillaryTextMetadata.h"
#include "quarnel/misb/AnnotationMetadata.h"
#include "quarnel/misb/AreaOfInterestData.h"
#include "quarnel/misb/GeopositioningMetadata.h"
#include "quarnel/misb/IQSet.h"
#include "quarnel/misb/PointOfInterestData.h"
#include "quarnel/misb/PredatorMetadata.h"
#include "quarnel/misb/RemoteVideoTerminalData.h"
#include "quarnel/misb/SecurityMetadata.h"
#include "quarnel/misb/UASDatalinkMetadata.h"
#include "tests/core/src/misb/sets/ItemCheck.h"

namespace quarnel::misb {
namespace {

// Items 26 to 33 and 82 to 89 are absent from the straight list because they hold the four corner
// points, which the loop near the end fills in.
TEST(EveryItem, UASDatalink) {
    using Set = UASDatalinkMetadata;
    // The checker holds the set under test as check.set. Each test makes its own, so values from
    // one test cannot reach another.
    ItemCheck<Set> check;
    // Timestamps in this test are 1234567890123456 plus the item number: 458 at the end for item
    // 2, 528 for item 72. They need more than 32 bits, so a truncated one cannot compare equal.
    check.item(2, &Set::setUNIXTimestamp, &Set::getUNIXTimestamp, 1234567890123458);
    check.item(3, &Set::setMissionID, &Set::getMissionID, "item 3");
    check.item(4, &Set::setPlatformTailNumber, &Set::getPlatformTailNumber, "item 4");
    check.item(5, &Set::setPlatformHeadingAngle, &Set::getPlatformHeadingAngle, 47.22);
    check.item(6, &Set::setPlatformPitchAngle, &Set::getPlatformPitchAngle, 7.495);
    check.item(7, &Set::setPlatformRollAngle, &Set::getPlatformRollAngle, -15.64);
    // The airspeeds and the ground speed are 150 plus the item number: 158, 159, and 206 for item
    // 56.
    check.item(8, &Set::setPlatformTrueAirspeed, &Set::getPlatformTrueAirspeed, 158);
    check.item(9, &Set::setPlatformIndicatedAirspeed, &Set::getPlatformIndicatedAirspeed, 159);
    check.item(10, &Set::setPlatformDesignation, &Set::getPlatformDesignation, "item 10");
    check.item(11, &Set::setImageSourceSensor, &Set::getImageSourceSensor, "item 11");
    check.item(12, &Set::setImageCoordinateSystem, &Set::getImageCoordinateSystem, "item 12");
    check.item(13, &Set::setSensorLatitude, &Set::getSensorLatitude, -75.42);
    check.item(14, &Set::setSensorLongitude, &Set::getSensorLongitude, 49.4);
    check.item(15, &Set::setSensorTrueAltitude, &Set::getSensorTrueAltitude, 4940);
    check.item(16, &Set::setSensorHorizontalFieldOfView, &Set::getSensorHorizontalFieldOfView,
               152.9);
    check.item(17, &Set::setSensorVerticalFieldOfView, &Set::getSensorVerticalFieldOfView, 91.07);
    check.item(18, &Set::setSensorRelativeAzimuthAngle, &Set::getSensorRelativeAzimuthAngle, 58.37);
    check.item(19, &Set::setSensorRelativeElevationAngle, &Set::getSensorRelativeElevationAngle,
               78.62);
    check.item(20, &Set::setSensorRelativeRollAngle, &Set::getSensorRelativeRollAngle, 134.9);
    check.item(21, &Set::setSlantRange, &Set::getSlantRange, 4.654e+06);
    check.item(22, &Set::setTargetWidth, &Set::getTargetWidth, 5871);
    check.item(23, &Set::setFrameCenterLatitude, &Set::getFrameCenterLatitude, -46.21);
    check.item(24, &Set::setFrameCenterLongitude, &Set::getFrameCenterLongitude, 107.8);
    check.item(25, &Set::setFrameCenterElevation, &Set::getFrameCenterElevation, 8170);
    // One-byte numbers are 100 plus the item number. From 128 up they also catch a signed reading:
    // 134 taken as a signed byte would be -122.
    check.item(34, &Set::setIcingDetected, &Set::getIcingDetected, 134);
    check.item(35, &Set::setWindDirection, &Set::getWindDirection, 222.5);
    check.item(36, &Set::setWindSpeed, &Set::getWindSpeed, 27.43);
    check.item(37, &Set::setStaticPressure, &Set::getStaticPressure, 4153);
    check.item(38, &Set::setDensityAltitude, &Set::getDensityAltitude, 8787);
    // A negative whole number, so the sign has to survive as well as the magnitude.
    check.item(39, &Set::setOutsideAirTemperature, &Set::getOutsideAirTemperature, -40);
    check.item(40, &Set::setTargetLocationLatitude, &Set::getTargetLocationLatitude, 35.86);
    check.item(41, &Set::setTargetLocationLongitude, &Set::getTargetLocationLongitude, -52.04);
    check.item(42, &Set::setTargetLocationElevation, &Set::getTargetLocationElevation, 1.724e+04);
    // The two gate sizes are 400 plus twice the item number, 486 and 488, so both are even and
    // they still differ from each other.
    check.item(43, &Set::setTargetTrackGateWidth, &Set::getTargetTrackGateWidth, 486);
    check.item(44, &Set::setTargetTrackGateHeight, &Set::getTargetTrackGateHeight, 488);
    check.item(45, &Set::setTargetErrorEstimateCE90, &Set::getTargetErrorEstimateCE90, 3196);
    check.item(46, &Set::setTargetErrorEstimateLE90, &Set::getTargetErrorEstimateLE90, 1788);
    check.item(47, &Set::setGenericFlagData, &Set::getGenericFlagData, 147);
    // Nested sets and packs go through bytes rather than item, because their content is opaque
    // here. The payload is plain text and not a valid nested set: read as tag and length, "it"
    // would mean tag 105 with 116 bytes to follow, where five remain. The test therefore relies on
    // nobody parsing it.
    check.bytes(48, &Set::setSecurityLocalMetadataSet, &Set::getSecurityLocalMetadataSet,
                "item 48");
    check.item(49, &Set::setDifferentialPressure, &Set::getDifferentialPressure, 1526);
    check.item(50, &Set::setPlatformAngleOfAttack, &Set::getPlatformAngleOfAttack, 14.46);
    check.item(51, &Set::setPlatformVerticalSpeed, &Set::getPlatformVerticalSpeed, 6.394);
    check.item(52, &Set::setPlatformSideslipAngle, &Set::getPlatformSideslipAngle, -13.04);
    check.item(53, &Set::setAirfieldBarometricPressure, &Set::getAirfieldBarometricPressure, 3651);
    check.item(54, &Set::setAirfieldElevation, &Set::getAirfieldElevation, 6790);
    check.item(55, &Set::setRelativeHumidity, &Set::getRelativeHumidity, 94.27);
    check.item(56, &Set::setPlatformGroundSpeed, &Set::getPlatformGroundSpeed, 206);
    check.item(57, &Set::setGroundRange, &Set::getGroundRange, 1.276e+06);
    check.item(58, &Set::setPlatformFuelRemaining, &Set::getPlatformFuelRemaining, 8114);
    check.item(59, &Set::setPlatformCallSign, &Set::getPlatformCallSign, "item 59");
    // Two-byte numbers are 40000 plus the item number. That fits 16 unsigned bits but not 16
    // signed ones, where 40060 would come back as -25476.
    check.item(60, &Set::setWeaponLoad, &Set::getWeaponLoad, 40060);
    check.item(61, &Set::setWeaponFired, &Set::getWeaponFired, 161);
    check.item(62, &Set::setLaserPRFCode, &Set::getLaserPRFCode, 40062);
    check.item(63, &Set::setSensorFieldOfViewName, &Set::getSensorFieldOfViewName, 163);
    check.item(64, &Set::setPlatformMagneticHeading, &Set::getPlatformMagneticHeading, 197.6);
    check.item(65, &Set::setUASLDSVersionNumber, &Set::getUASLDSVersionNumber, 165);
    check.item(67, &Set::setAlternatePlatformLatitude, &Set::getAlternatePlatformLatitude, -14.86);
    check.item(68, &Set::setAlternatePlatformLongitude, &Set::getAlternatePlatformLongitude,
               -153.5);
    check.item(69, &Set::setAlternatePlatformAltitude, &Set::getAlternatePlatformAltitude,
               1.164e+04);
    check.item(70, &Set::setAlternatePlatformName, &Set::getAlternatePlatformName, "item 70");
    check.item(71, &Set::setAlternatePlatformHeading, &Set::getAlternatePlatformHeading, 303.3);
    check.item(72, &Set::setEventStartTimeUTC, &Set::getEventStartTimeUTC, 1234567890123528);
    check.bytes(73, &Set::setRVTLocalDataSet, &Set::getRVTLocalDataSet, "item 73");
    check.bytes(74, &Set::setVMTILocalDataSet, &Set::getVMTILocalDataSet, "item 74");
    check.item(75, &Set::setSensorEllipsoidHeight, &Set::getSensorEllipsoidHeight, 6409);
    check.item(76, &Set::setAlternatePlatformEllipsoidHeight,
               &Set::getAlternatePlatformEllipsoidHeight, 1.748e+04);
    check.item(77, &Set::setOperationalMode, &Set::getOperationalMode, 177);
    check.item(78, &Set::setFrameCenterHeightAboveEllipsoid,
               &Set::getFrameCenterHeightAboveEllipsoid, 3796);
    check.item(79, &Set::setSensorNorthVelocity, &Set::getSensorNorthVelocity, 191.1);
    check.item(80, &Set::setSensorEastVelocity, &Set::getSensorEastVelocity, -33.72);
    check.bytes(81, &Set::setImageHorizonPixelPack, &Set::getImageHorizonPixelPack, "item 81");
    // Items 90 to 93 are the full variants of 6, 7, 50 and 52. Each has a value different from its
    // counterpart, for instance 19.94 against 7.495 for pitch, so a setter or getter wired to the
    // other variant is noticed.
    check.item(90, &Set::setPlatformPitchAngleFull, &Set::getPlatformPitchAngleFull, 19.94);
    check.item(91, &Set::setPlatformRollAngleFull, &Set::getPlatformRollAngleFull, -41.94);
    check.item(92, &Set::setPlatformAngleOfAttackFull, &Set::getPlatformAngleOfAttackFull, 58.18);
    check.item(93, &Set::setPlatformSideslipAngleFull, &Set::getPlatformSideslipAngleFull, -7.4);
    check.bytes(94, &Set::setMIISCoreIdentifier, &Set::getMIISCoreIdentifier, "item 94");
    // The corner accessors take a corner as an extra argument, so they do not fit the setter and
    // getter pairs used above and are handled here, one corner per pass.
    for (unsigned int n = 0; n < 4; ++n) {
        // Relies on the four corners having the enumerator values 0 to 3, in the order in which
        // their items are numbered.
        const auto corner = static_cast<Set::CornerPointEnum>(n);
        // The accessors are auto parameters so that one lambda serves every corner pair. Each one
        // must name a single function, since auto cannot deduce a type from an overloaded name.
        const auto item = [&](unsigned int first, auto setter, auto getter, double value) {
            // Latitude and longitude alternate from corner to corner, hence the step of two. With
            // first = 26 the items are 26, 28, 30 and 32, and with first = 27 they are 29 to 33 in
            // odd steps after 27. The setter runs while the arguments are evaluated, so the set
            // already holds the value when number starts.
            check.number(first + 2 * n, (check.set.*setter)(corner, value), value,
                         [=](const Set& set, double& read) {
                             // In this class the corner comes first and the getter returns a
                             // status, so success has to be compared with VALID. The reader
                             // captures getter and corner by value, which keeps it usable after
                             // this pass of the loop has ended.
                             return (set.*getter)(corner, read) == Set::VALID;
                         });
        };
        // Using n + 1 keeps the first corner's offset away from zero. Latitudes run 0.01, 0.02,
        // 0.03, 0.04 and longitudes -0.015 down to -0.06.
        item(26, &Set::setOffsetCornerLatitude, &Set::getOffsetCornerLatitude, 0.01 * (n + 1));
        item(27, &Set::setOffsetCornerLongitude, &Set::getOffsetCornerLongitude, -0.015 * (n + 1));
        // Adding the unsigned n to a double converts n first, so the negative start is fine:
        // -33.3, -32.3, -31.3, -30.3.
        item(82, &Set::setCornerLatitudeFull, &Set::getCornerLatitudeFull, -33.3 + n);
        item(83, &Set::setCornerLongitudeFull, &Set::getCornerLongitudeFull, 151.1 + n);
    }
    // Must stay last: an item set below this line would not be in the set when it is checked.
    check.verify<klv::LocalSet>();
}

TEST(EveryItem, Geopositioning) {
    using Set = GeopositioningMetadata;
    ItemCheck<Set> check;
    check.item(1, &Set::setSensorECEFPositionX, &Set::getSensorECEFPositionX, 2.125e+08);
    check.item(2, &Set::setSensorECEFPositionY, &Set::getSensorECEFPositionY, -4.751e+08);
    check.item(3, &Set::setSensorECEFPositionZ, &Set::getSensorECEFPositionZ, 6.374e+08);
    check.item(4, &Set::setSensorECEFVelocityX, &Set::getSensorECEFVelocityX, -1254);
    check.item(5, &Set::setSensorECEFVelocityY, &Set::getSensorECEFVelocityY, -1.844e+04);
    check.item(6, &Set::setSensorECEFVelocityZ, &Set::getSensorECEFVelocityZ, 9369);
    check.item(7, &Set::setSensorAbsoluteHeading, &Set::getSensorAbsoluteHeading, 0.6872);
    check.item(8, &Set::setSensorAbsolutePitch, &Set::getSensorAbsolutePitch, 0.7997);
    check.item(9, &Set::setSensorAbsoluteRoll, &Set::getSensorAbsoluteRoll, 0.1122);
    check.item(10, &Set::setSensorAbsoluteHeadingRate, &Set::getSensorAbsoluteHeadingRate, -0.5754);
    check.item(11, &Set::setSensorAbsolutePitchRate, &Set::getSensorAbsolutePitchRate, 0.5371);
    check.item(12, &Set::setSensorAbsoluteRollRate, &Set::getSensorAbsoluteRollRate, -0.1505);
    check.item(13, &Set::setBoresightOffsetDeltaX, &Set::getBoresightOffsetDeltaX, -251.4);
    check.item(14, &Set::setBoresightOffsetDeltaY, &Set::getBoresightOffsetDeltaY, 82.34);
    check.item(15, &Set::setBoresightOffsetDeltaZ, &Set::getBoresightOffsetDeltaZ, -123.9);
    check.item(16, &Set::setBoresightDeltaAngle1, &Set::getBoresightDeltaAngle1, 0.1748);
    check.item(17, &Set::setBoresightDeltaAngle2, &Set::getBoresightDeltaAngle2, 0.00296);
    check.item(18, &Set::setBoresightDeltaAngle3, &Set::getBoresightDeltaAngle3, -0.1689);
    check.item(19, &Set::setFocalPlaneLinePrincipalPointOffset,
               &Set::getFocalPlaneLinePrincipalPointOffset, 10.92);
    check.item(20, &Set::setFocalPlaneSamplePrincipalPointOffset,
               &Set::getFocalPlaneSamplePrincipalPointOffset, -6.269);
    check.item(21, &Set::setCalibratedEffectiveFocalLength, &Set::getCalibratedEffectiveFocalLength,
               9308);
    // From here to item 31, and again for 39 to 42, the value is the item number plus 0.25. A
    // quarter is exact in binary, so these values lose nothing even when held as a float.
    check.item(22, &Set::setRadialDistortionConstantParameter,
               &Set::getRadialDistortionConstantParameter, 22.25);
    check.item(23, &Set::setRadialDistortionFirstParameter, &Set::getRadialDistortionFirstParameter,
               23.25);
    check.item(24, &Set::setRadialDistortionSecondParameter,
               &Set::getRadialDistortionSecondParameter, 24.25);
    check.item(25, &Set::setRadialDistortionThirdParameter, &Set::getRadialDistortionThirdParameter,
               25.25);
    check.item(26, &Set::setTangentialDecenteringFirstParameter,
               &Set::getTangentialDecenteringFirstParameter, 26.25);
    check.item(27, &Set::setTangentialDecenteringSecondParameter,
               &Set::getTangentialDecenteringSecondParameter, 27.25);
    check.item(28, &Set::setTangentialDecenteringThirdParameter,
               &Set::getTangentialDecenteringThirdParameter, 28.25);
    check.item(29, &Set::setDifferentialScaleAffineParameter,
               &Set::getDifferentialScaleAffineParameter, 29.25);
    check.item(30, &Set::setSkewnessAffineParameter, &Set::getSkewnessAffineParameter, 30.25);
    check.item(31, &Set::setSlantRange, &Set::getSlantRange, 31.25);
    // Passed as raw bytes with arbitrary text, so only the transport of the content is exercised,
    // not its structure.
    check.bytes(33, &Set::setGeneralizedTransformation, &Set::getGeneralizedTransformation,
                "opaque");
    check.item(34, &Set::setImageRows, &Set::getImageRows, 40034);
    check.item(35, &Set::setImageColumns, &Set::getImageColumns, 40035);
    check.item(36, &Set::setPixelSizeX, &Set::getPixelSizeX, 0.0275);
    check.item(37, &Set::setPixelSizeY, &Set::getPixelSizeY, 0.08307);
    check.item(38, &Set::setSlantRangePedigree, &Set::getSlantRangePedigree, 138);
    check.item(39, &Set::setMeasuredLineCoordinateForRange, &Set::getMeasuredLineCoordinateForRange,
               39.25);
    check.item(40, &Set::setMeasuredSampleCoordinateForRange,
               &Set::getMeasuredSampleCoordinateForRange, 40.25);
    check.item(41, &Set::setLRFDivergence, &Set::getLRFDivergence, 41.25);
    check.item(42, &Set::setRadialDistortionValidRange, &Set::getRadialDistortionValidRange, 42.25);
    check.item(43, &Set::setPOSIXMicroseconds, &Set::getPOSIXMicroseconds, 1234567890123499);
    check.item(44, &Set::setDocumentVersion, &Set::getDocumentVersion, 144);
    check.verify<klv::LocalSet>();
}

// Item numbers belong to the set, not to the accessor name. The true airspeed is item 3 here but 8
// in the datalink set, and the version number is 8 here but 65 there.
TEST(EveryItem, RemoteVideoTerminal) {
    using Set = RemoteVideoTerminalData;
    ItemCheck<Set> check;
    check.item(2, &Set::setUserDefinedTimestamp, &Set::getUserDefinedTimestamp, 1234567890123458);
    check.item(3, &Set::setPlatformTrueAirspeed, &Set::getPlatformTrueAirspeed, 40003);
    check.item(4, &Set::setPlatformIndicatedAirspeed, &Set::getPlatformIndicatedAirspeed, 40004);
    check.item(5, &Set::setTelemetryAccuracyIndicator, &Set::getTelemetryAccuracyIndicator, 105);
    check.item(6, &Set::setFragCircleRadius, &Set::getFragCircleRadius, 40006);
    // Four-byte numbers are 3000000000 plus the item number. This is above 2147483647, the largest
    // signed 32-bit value, yet still fits 32 unsigned bits.
    check.item(7, &Set::setFrameCode, &Set::getFrameCode, 3000000007);
    check.item(8, &Set::setUASLDSVersionNumber, &Set::getUASLDSVersionNumber, 108);
    check.item(9, &Set::setVideoDatarate, &Set::getVideoDatarate, 3000000009);
    check.item(10, &Set::setDigitalVideoFileFormat, &Set::getDigitalVideoFileFormat, "S10");
    // MGRS zones end at 60, so 114 is no real zone, and neither is 118 below. The test depends on
    // the setter accepting the number without a range check.
    check.item(14, &Set::setAircraftMGRSZone, &Set::getAircraftMGRSZone, 114);
    // Three characters, the length of a band letter plus a two-letter grid square. The content
    // marks the item and is not a real grid reference.
    check.item(15, &Set::setAircraftMGRSLatitudeBandAndGridSquare,
               &Set::getAircraftMGRSLatitudeBandAndGridSquare, "S15");
    // Eastings and northings are 9000000 plus the item number, which needs more than 16 bits but
    // stays below 16777216, the limit for three bytes.
    check.item(16, &Set::setAircraftMGRSEasting, &Set::getAircraftMGRSEasting, 9000016);
    check.item(17, &Set::setAircraftMGRSNorthing, &Set::getAircraftMGRSNorthing, 9000017);
    // Items 18 to 21 repeat the shape of 14 to 17 for the frame center. The differing values tell
    // the two groups apart if an accessor is wired to the wrong one.
    check.item(18, &Set::setFrameCenterMGRSZone, &Set::getFrameCenterMGRSZone, 118);
    check.item(19, &Set::setFrameCenterMGRSLatitudeBandAndGridSquare,
               &Set::getFrameCenterMGRSLatitudeBandAndGridSquare, "S19");
    check.item(20, &Set::setFrameCenterMGRSEasting, &Set::getFrameCenterMGRSEasting, 9000020);
    check.item(21, &Set::setFrameCenterMGRSNorthing, &Set::getFrameCenterMGRSNorthing, 9000021);
    check.verify<klv::LocalSet>();
}

TEST(EveryItem, PointOfInterest) {
    using Set = PointOfInterestData;
    ItemCheck<Set> check;
    // 513 is 0x0201, two different bytes, so a swapped byte order would show up as 258.
    check.item(1, &Set::setNumber, &Set::getNumber, 513);
    check.item(2, &Set::setLatitude, &Set::getLatitude, -45.5);
    check.item(3, &Set::setLongitude, &Set::getLongitude, 100.25);
    check.item(4, &Set::setAltitude, &Set::getAltitude, 1234.5);
    check.item(5, &Set::setType, &Set::getType, Set::TARGET);
    check.item(6, &Set::setText, &Set::getText, "text");
    check.item(7, &Set::setSourceIcon, &Set::getSourceIcon, "icon");
    check.item(8, &Set::setSourceID, &Set::getSourceID, "source");
    // Exactly 16 characters, counting the space and the full stop. Keep that length when changing
    // the text.
    check.item(9, &Set::setLabel, &Set::getLabel, "sixteen letters.");
    check.item(10, &Set::setOperationID, &Set::getOperationID, "operation");
    check.verify<klv::LocalSet>();
}

// Close to the point of interest, but numbered differently in the middle: the type is 6 and the
// text 7 here, against 5 and 6 there. Items 8 to 10 agree.
TEST(EveryItem, AreaOfInterest) {
    using Set = AreaOfInterestData;
    ItemCheck<Set> check;
    check.item(1, &Set::setNumber, &Set::getNumber, 513);
    // The corners form a consistent box one degree on each side: the upper left at 45.5, -100.25
    // lies north and west of the lower right at 44.5, -99.25.
    check.item(2, &Set::setUpperLeftLatitude, &Set::getUpperLeftLatitude, 45.5);
    check.item(3, &Set::setUpperLeftLongitude, &Set::getUpperLeftLongitude, -100.25);
    check.item(4, &Set::setLowerRightLatitude, &Set::getLowerRightLatitude, 44.5);
    check.item(5, &Set::setLowerRightLongitude, &Set::getLowerRightLongitude, -99.25);
    check.item(6, &Set::setType, &Set::getType, Set::HOSTILE);
    check.item(7, &Set::setText, &Set::getText, "text");
    check.item(8, &Set::setSourceID, &Set::getSourceID, "source");
    check.item(9, &Set::setLabel, &Set::getLabel, "sixteen letters.");
    check.item(10, &Set::setOperationID, &Set::getOperationID, "operation");
    check.verify<klv::LocalSet>();
}

TEST(EveryItem, Quality) {
    using Set = IQSet;
    ItemCheck<Set> check;
    check.item(1, &Set::setMostRecentFrameTime, &Set::getMostRecentFrameTime, 1234567890123457);
    check.item(2, &Set::setVideoInterpretability, &Set::getVideoInterpretability, 14);
    check.item(3, &Set::setVideoQuality, &Set::getVideoQuality, 99);
    check.item(4, &Set::setIQMethodID, &Set::getIQMethodID, 3);
    // Too large for one byte: cut to eight bits, 600 would become 88.
    check.item(5, &Set::setRatingDuration, &Set::getRatingDuration, 600);
    check.item(6, &Set::setCreationTime, &Set::getCreationTime, 1234567890123462);
    check.verify<klv::LocalSet>();
}

TEST(EveryItem, AncillaryText) {
    using Set = AncillaryTextMetadata;
    ItemCheck<Set> check;
    check.item(1, &Set::setAuthor, &Set::getAuthor, "author");
    check.item(2, &Set::setPOSIXMicroseconds, &Set::getPOSIXMicroseconds, 1234567890123458);
    check.item(3, &Set::setMessageBody, &Set::getMessageBody, "body");
    check.item(4, &Set::setChatRoomName, &Set::getChatRoomName, "room");
    check.item(5, &Set::setMessageCreationTime, &Set::getMessageCreationTime, 1234567890123461);
    check.verify<klv::LocalSet>();
    // Checks the same filled set a second time, now in universal form, so both encodings are held
    // to the same values.
    check.verify<klv::UniversalSet>();
}

TEST(EveryItem, Annotation) {
    using Set = AnnotationMetadata;
    ItemCheck<Set> check;
    // Needs more than 16 bits: cut to two bytes, 70000 would become 4464.
    check.item(1, &Set::setID, &Set::getID, 70000);
    check.item(2, &Set::setEventIndicator, &Set::getEventIndicator, Set::NEW);
    check.item(3, &Set::setMIMEMediaType, &Set::getMIMEMediaType, "image/png");
    // The data is not really a PNG image, although item 3 says so. The test relies on the two
    // items being independent of each other.
    check.bytes(4, &Set::setMIMEData, &Set::getMIMEData, "picture");
    check.item(5, &Set::setModificationHistory, &Set::getModificationHistory, "history");
    // The viewport positions cover both a negative number and one too large for a byte.
    check.item(6, &Set::setXViewportPosition, &Set::getXViewportPosition, -20);
    check.item(7, &Set::setYViewportPosition, &Set::getYViewportPosition, 300);
    check.item(8, &Set::setAnnotationSource, &Set::getAnnotationSource, 8);
    check.item(9, &Set::setDescription, &Set::getDescription, "description");
    check.item(10, &Set::setZOrder, &Set::getZOrder, 300);
    // Universal sets identify items by 16-byte keys, so the small numbers above cannot be the keys
    // themselves; they only tell the items apart for the checker.
    check.verify<klv::UniversalSet>();
}

TEST(EveryItem, Security) {
    using Set = SecurityMetadata;
    ItemCheck<Set> check;
    // Items 1, 2 and 12 are set from enumerators. Changing one of them means changing its text in
    // the universal check at the end of this test too.
    check.item(1, &Set::setSecurityClassification, &Set::getSecurityClassification, Set::SECRET);
    check.item(2, &Set::setCountryCodingMethod, &Set::getCountryCodingMethod,
               Set::COUNTRY_GENC_NUMERIC);
    // The texts all have ten characters and differ only in the item number, so a mix-up is visible
    // in the content alone, not in the length.
    check.item(3, &Set::setClassifyingCountry, &Set::getClassifyingCountry, "value 0003");
    check.item(4, &Set::setSecurityInformation, &Set::getSecurityInformation, "value 0004");
    check.item(5, &Set::setCaveats, &Set::getCaveats, "value 0005");
    check.item(6, &Set::setReleasingInstructions, &Set::getReleasingInstructions, "value 0006");
    check.item(7, &Set::setClassifiedBy, &Set::getClassifiedBy, "value 0007");
    check.item(8, &Set::setDerivedFrom, &Set::getDerivedFrom, "value 0008");
    check.item(9, &Set::setClassificationReason, &Set::getClassificationReason, "value 0009");
    check.item(10, &Set::setDeclassificationDate, &Set::getDeclassificationDate, "value 0010");
    check.item(11, &Set::setClassificationAndMarkingSystem, &Set::getClassificationAndMarkingSystem,
               "value 0011");
    check.item(12, &Set::setObjectCountryCodingMethod, &Set::getObjectCountryCodingMethod,
               Set::OBJECT_GENC_ADMINSUB);
    // The object country codes travel as raw bytes, unlike the classifying country in item 3,
    // which is ordinary text.
    check.bytes(13, &Set::setObjectCountryCodes, &Set::getObjectCountryCodes, "value 0013");
    check.item(14, &Set::setClassificationComments, &Set::getClassificationComments, "value 0014");
    check.bytes(15, &Set::setUMIDVideo, &Set::getUMIDVideo, "value 0015");
    check.bytes(16, &Set::setUMIDAudio, &Set::getUMIDAudio, "value 0016");
    check.bytes(17, &Set::setUMIDData, &Set::getUMIDData, "value 0017");
    check.bytes(18, &Set::setUMIDSystem, &Set::getUMIDSystem, "value 0018");
    check.item(19, &Set::setStreamID, &Set::getStreamID, 7);
    // 258 is 0x0102, so reversed bytes would read as 513.
    check.item(20, &Set::setTransportStreamID, &Set::getTransportStreamID, 258);
    check.bytes(21, &Set::setItemDesignatorID, &Set::getItemDesignatorID, "value 0021");
    check.item(22, &Set::setVersion, &Set::getVersion, 12);
    check.item(23, &Set::setCountryCodingMethodVersionDate, &Set::getCountryCodingMethodVersionDate,
               "value 0023");
    check.item(24, &Set::setObjectCountryCodingMethodVersionDate,
               &Set::getObjectCountryCodingMethodVersionDate, "value 0024");
    check.verify<klv::LocalSet>();
    // The map gives the expected text by item number for the three enumerated items, which the
    // universal form spells out. SECRET, for example, is expected as "SECRET//" with its trailing
    // slashes.
    check.verify<klv::UniversalSet>({{1, "SECRET//"}, {2, "GENC NUMERIC"}, {12, "GENC ADMINSUB"}});
}

TEST(EveryItem, Predator) {
    using Set = PredatorMetadata;
    ItemCheck<Set> check;
    // Latitudes and longitudes here carry nine decimals, more than a float can hold: 1.123456789
    // would come back as about 1.1234568. Elevations and angles use the item number plus 0.25,
    // which a float holds exactly.
    check.item(1, &Set::setFrameCenterLatitude, &Set::getFrameCenterLatitude, 1.123456789);
    check.item(2, &Set::setFrameCenterLongitude, &Set::getFrameCenterLongitude, 2.123456789);
    check.item(3, &Set::setFrameCenterElevation, &Set::getFrameCenterElevation, 3.25);
    check.item(4, &Set::setImageCoordinateSystem, &Set::getImageCoordinateSystem, "item 4");
    check.item(5, &Set::setTargetWidth, &Set::getTargetWidth, 5.25);
    // Date and time as 15 characters of text. The seconds match the item number, 06 here and 07 in
    // the next item, so the two cannot be confused.
    check.item(6, &Set::setStartDateTime, &Set::getStartDateTime, "20130405T060706");
    check.item(7, &Set::setEventStartDateTime, &Set::getEventStartDateTime, "20130405T060707");
    check.item(8, &Set::setUserDefinedTimeStamp, &Set::getUserDefinedTimeStamp, 1234567890123456);
    check.item(17, &Set::setSlantRange, &Set::getSlantRange, 17.25);
    check.item(18, &Set::setSensorRollAngle, &Set::getSensorRollAngle, 18.25);
    check.item(19, &Set::setAngleToNorth, &Set::getAngleToNorth, 19.25);
    check.item(20, &Set::setObliquityAngle, &Set::getObliquityAngle, 20.25);
    check.item(21, &Set::setPlatformRollAngle, &Set::getPlatformRollAngle, 21.25);
    check.item(22, &Set::setPlatformPitchAngle, &Set::getPlatformPitchAngle, 22.25);
    check.item(23, &Set::setPlatformHeadingAngle, &Set::getPlatformHeadingAngle, 23.25);
    check.item(24, &Set::setHorizontalFieldOfView, &Set::getHorizontalFieldOfView, 24.25);
    check.item(25, &Set::setVerticalFieldOfView, &Set::getVerticalFieldOfView, 25.25);
    check.item(26, &Set::setDeviceAltitude, &Set::getDeviceAltitude, 26.25);
    check.item(27, &Set::setDeviceLatitude, &Set::getDeviceLatitude, 27.123456789);
    check.item(28, &Set::setDeviceLongitude, &Set::getDeviceLongitude, 28.123456789);
    check.item(29, &Set::setImageSourceDevice, &Set::getImageSourceDevice, "item 29");
    check.item(30, &Set::setEpisodeNumber, &Set::getEpisodeNumber, "item 30");
    check.item(31, &Set::setDeviceDesignation, &Set::getDeviceDesignation, "item 31");
    // Fills items 9 to 16, the gap between the time stamp and the slant range.
    for (unsigned int n = 0; n < 4; ++n) {
        const auto corner = static_cast<Set::CornerPointEnum>(n);
        const auto item = [&](unsigned int first, auto setter, auto getter, double value) {
            // Each coordinate has a block of four consecutive items, so the step is one: latitudes
            // take 9 to 12 and longitudes 13 to 16. The accessors also differ from the datalink
            // set: the corner is the last argument, and the getter's result is passed on as it is,
            // with no status to compare.
            check.number(first + n, (check.set.*setter)(value, corner), value,
                         [=](const Set& set, double& read) { return (set.*getter)(read, corner); });
        };
        item(9, &Set::setCornerLatitude, &Set::getCornerLatitude, -33.3 + n);
        item(13, &Set::setCornerLongitude, &Set::getCornerLongitude, 151.1 + n);
    }
    check.verify<klv::UniversalSet>();
}

}  // namespace
}  // namespace quarnel::misb
