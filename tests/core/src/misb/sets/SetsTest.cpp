/*
 * Pins the exact bytes, accepted ranges and failure behaviour of the metadata sets with short hex
 * strings. Three helpers carry the traffic: `localSet` and `pack` wrap a hex value under the key
 * of the set being tested, and `encoded` turns a set back into hex. Tests either fill a set and
 * compare its bytes, or feed bytes to `update` and ask the getters. Many reuse one object from
 * step to step, so later expectations depend on what earlier lines left in it. The mutation loops
 * assert nothing about their results and fail only if the code crashes or throws.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "core/src/codecs/klv/Wire.h"
#include "quarnel/codecs/klv/Decoder.h"
#include "quarnel/misb/AnnotationMetadata.h"
#include "quarnel/misb/CoreIdentifier.h"
#include "quarnel/misb/GeopositioningMetadata.h"
#include "quarnel/misb/IQSet.h"
#include "quarnel/misb/ImageHorizonPixels.h"
#include "quarnel/misb/MotionImageryIdentifier.h"
#include "quarnel/misb/PointOfInterestData.h"
#include "quarnel/misb/PredatorESD.h"
#include "quarnel/misb/PredatorMetadata.h"
#include "quarnel/misb/RemoteVideoTerminalData.h"
#include "quarnel/misb/SecurityMetadata.h"
#include "quarnel/misb/StdDevCorrCoef.h"
#include "quarnel/misb/UASDatalinkMetadata.h"
#include "quarnel/misb/UserDataTimestamp.h"
#include "quarnel/misb/Utilities.h"
#include "tests/support/Mutator.h"

namespace quarnel::misb {
namespace {

using test::fromHex;
using test::toHex;
using Datalink = UASDatalinkMetadata;
using Geo = GeopositioningMetadata;

// The key comes from `Set`, so `update` of the same class recognises the carrier; spaces in `hex`
// only separate the items for the reader.
template <class Set>
klv::LocalSet localSet(std::string_view hex) {
    klv::Key key;
    Set::getDefaultLocalSetKey(key.data());
    klv::LocalSet set;
    set.set(key, fromHex(hex));
    return set;
}

template <class Pack>
klv::FixedLengthPack pack(const test::Bytes& value) {
    klv::Key key;
    Pack::getDefaultPackKey(key.data());
    klv::FixedLengthPack carrier;
    carrier.set(key, value);
    return carrier;
}

// A failed encoding yields a word that cannot be mistaken for hex, so tests can compare success
// and refusal in the same way. Sets that do not travel as a local set name their carrier
// explicitly.
template <class Carrier = klv::LocalSet, class Set>
std::string encoded(const Set& set) {
    Carrier carrier;
    return set.encode(carrier) ? toHex(carrier.getBytes()) : "refused";
}

TEST(UASDatalink, ReadsThePublishedValuesForAnyChunkingInEitherDirection) {
    const auto set = localSet<Datalink>("05 02 71C2 0D 04 5595B66D 0F 02 C221");
    test::Bytes stream;
    // Each packet follows a zero and the first three bytes of a key, a false start from which the
    // decoder must recover in both directions.
    for (int i = 0; i < 3; ++i) {
        bytes::ByteWriter(stream)
            .bytes(fromHex("00 06 0E 2B"))
            .bytes(klv::makePacket(set.getKey(), set.getBytes()));
    }
    for (const auto direction : {klv::Decoder::FORWARD, klv::Decoder::REVERSE}) {
        for (std::size_t chunk = 1; chunk <= stream.size(); ++chunk) {
            klv::Decoder decoder;
            decoder.setDirection(direction);
            int count = 0;
            for (std::size_t done = 0; done < stream.size(); done += chunk) {
                const std::size_t size = std::min(chunk, stream.size() - done);
                // In reverse the chunks are taken from the end of the stream, but the bytes inside
                // each keep their order. With 100 bytes and chunks of 30 the offsets are 70, 40,
                // 10 and 0, the last chunk having 10 bytes.
                const std::size_t at =
                    direction == klv::Decoder::FORWARD ? done : stream.size() - done - size;
                ASSERT_TRUE(decoder.read(&stream[at], static_cast<unsigned int>(size)));
                // One read may complete several packets, up to all three when the chunk is the
                // whole stream, so the decoder is drained before the next read.
                for (klv::LocalSet found; decoder.decode() != klv::Decoder::NONE; ++count) {
                    Datalink datalink;
                    double heading = 0, latitude = 0, altitude = 0;
                    ASSERT_TRUE(decoder.getLocalSet(found));
                    ASSERT_TRUE(datalink.update(found));
                    datalink.getPlatformHeadingAngle(heading);
                    datalink.getSensorLatitude(latitude);
                    datalink.getSensorTrueAltitude(altitude);
                    // Each tolerance is half a unit of the last digit given. The heading, for
                    // example, is 0x71C2 = 29122, and 29122 * 360 / 65535 = 159.97436.
                    EXPECT_NEAR(heading, 159.97436, 5e-6);
                    EXPECT_NEAR(latitude, 60.1768230, 5e-8);
                    EXPECT_NEAR(altitude, 14190.72, 5e-3);
                }
            }
            EXPECT_EQ(count, 3) << chunk;
        }
    }
}

TEST(UASDatalink, CodesLimitsAndReservedValues) {
    Datalink set;
    set.setChecksum(0x1234);
    // The checksum is computed while encoding, so the 0x1234 set by hand never appears.
    EXPECT_EQ(encoded(set), "01024c51");
    EXPECT_TRUE(set.setPlatformHeadingAngle(360));
    EXPECT_FALSE(set.setPlatformHeadingAngle(361));
    EXPECT_FALSE(set.setPlatformHeadingAngle(NAN));
    EXPECT_FALSE(set.setMissionID(""));
    EXPECT_FALSE(set.setTargetTrackGateWidth(512));
    EXPECT_FALSE(set.clear(95));
    EXPECT_FALSE(set.setOffsetCornerLatitude(static_cast<Datalink::CornerPointEnum>(4), 0));
    // Only the 360 remains: the refused calls neither stored anything nor disturbed it. Compared
    // with the empty set, four more in the length byte and the bytes 05 02 ff ff add 0x0604 modulo
    // 65536 to the checksum, so 4c51 becomes 5255.
    EXPECT_EQ(encoded(set), "0502ffff01025255");

    double value = 7;
    // Unlike the heading, these two items have codes for unusable values, so the setters accept
    // them and the getters answer with a status. The 7 shows that the output argument is left
    // alone in that case.
    EXPECT_TRUE(set.setPlatformPitchAngle(25));
    EXPECT_TRUE(set.setSensorLatitude(NAN));
    EXPECT_EQ(set.getPlatformPitchAngle(value), Datalink::OUT_OF_RANGE);
    EXPECT_EQ(set.getSensorLatitude(value), Datalink::ERROR_INDICATOR);
    EXPECT_EQ(value, 7);
    for (const double limit : {180.0, -180.0}) {
        Datalink received;
        set.setSensorRelativeElevationAngle(limit);
        received.update(localSet<Datalink>(encoded(set)));
        EXPECT_EQ(received.getSensorRelativeElevationAngle(value), Datalink::VALID);
        EXPECT_NEAR(value, limit, 1e-7);
    }
}

TEST(UASDatalink, MergesTheFirstWellFormedItemOfEachKnownTag) {
    Datalink set;
    // Of the two headings the first, 0001, wins. The security item, tag 0x30, has length zero and
    // must not count as a nested set.
    ASSERT_TRUE(set.update(localSet<Datalink>("05 02 0001 05 02 0002 42 01 00 78 01 00 30 00")));
    klv::LocalSet next = localSet<Datalink>("05 03 000003 41 01 08");
    klv::Key key = next.getKey();
    // The set is still accepted when this byte of the key differs. Its three-byte heading is
    // malformed and skipped, so 0001 stays, while the item 41 is merged in beside it.
    key[7] = 9;
    next.set(key, fromHex("05 03 000003 41 01 08"));
    EXPECT_TRUE(set.update(next));
    EXPECT_TRUE(encoded(set).starts_with("050200014101080102"));
    Buffer security;
    EXPECT_FALSE(set.getSecurityLocalMetadataSet(security));
    EXPECT_FALSE(set.update(localSet<IQSet>("")));

    IQSet quality;  // which replaces instead
    quality.setVideoQuality(5);
    EXPECT_TRUE(quality.update(localSet<IQSet>("02 01 C8")));
    // Had `update` merged here as well, the quality of 5 would still be in the output.
    EXPECT_EQ(encoded(quality), "0201c8");
}

TEST(UASDatalink, MinimumSetNeedsCaveatsOnlyWhenClassified) {
    Datalink set;
    // The values are mostly zero because presence is what is tested. The nested set after tag 0x30
    // has its length, 0x13, written out by hand: it counts the 19 bytes of the last line and must
    // change with them.
    set.update(localSet<Datalink>(
        "0208 0000000000000001 030141 05020000 5A0400000000 5B0400000000 0A0141 0B0141 0C0141"
        "0D0400000000 0E0400000000 0F020000 10020000 11020000 120400000000 130400000000"
        "140400000000 150400000000 16020000 170400000000 180400000000 19020000 410108"
        "3013 010101 020101 030141 0C0101 0D0141 16020001"));
    EXPECT_TRUE(set.hasMinimumMetadataSet(true));
    EXPECT_FALSE(set.hasMinimumMetadataSet(false));
    SecurityMetadata security;
    ASSERT_TRUE(set.getSecurityLocalMetadataSet(security));
    // Raising the classification is the only change, and the nested set has to be written back
    // before the outer one is asked again. The same items that sufficed before now fall short.
    security.setSecurityClassification(SecurityMetadata::SECRET);
    ASSERT_TRUE(set.setSecurityLocalMetadataSet(security));
    EXPECT_FALSE(set.hasMinimumMetadataSet(true));
}

TEST(UASDatalink, NestsTheHorizonAndTheCoreIdentifier) {
    ImageHorizonPixels horizon, horizonBack;
    EXPECT_FALSE(horizon.setStartCoordinates(101, 0));
    horizon.setStartCoordinates(0, 36);
    // A start point without an end point cannot be encoded.
    EXPECT_EQ(encoded<klv::FixedLengthPack>(horizon), "refused");
    horizon.setEndCoordinates(56, 0);
    horizon.setStartLocation(91, 180);
    CoreIdentifier core, coreBack;
    UUID id;
    id.set("00112233445566778899aabbccddeeff");
    core.setVersion(200);
    core.setSensorID(id, CoreIdentifier::PHYSICAL);
    core.setWindowID(id);

    Datalink set;
    ASSERT_TRUE(set.setImageHorizonPixelPack(horizon));
    ASSERT_TRUE(set.setMIISCoreIdentifier(core));
    // The horizon takes 12 bytes: 00 24 38 00 for the points (0, 36) and (56, 0), then 80000000
    // for the impossible latitude 91 and 7fffffff for longitude 180. The identifier takes 0x23 =
    // 35 bytes: version 200 as 81 48, since 1 * 128 + 72 = 200, one further byte, and two ids of
    // 16 bytes.
    EXPECT_TRUE(encoded(set).starts_with("510c00243800800000007fffffff5e23814864001122"));
    ASSERT_TRUE(set.getImageHorizonPixelPack(horizonBack));
    ASSERT_TRUE(set.getMIISCoreIdentifier(coreBack));
    double degrees = 0;
    EXPECT_EQ(horizonBack.getStartLatitude(degrees), ImageHorizonPixels::OUT_OF_RANGE);
    EXPECT_EQ(horizonBack.getEndLatitude(degrees), ImageHorizonPixels::NOT_SET);
    // A pack is four bytes of coordinates plus eight for a location, so 21 bytes fit no
    // combination.
    EXPECT_FALSE(horizonBack.update(pack<ImageHorizonPixels>(test::Bytes(21))));

    Buffer cutShort;
    // Only four bytes follow where a whole id is due. The failed `update` must leave the earlier
    // version and window id in place.
    codecs::appendBytes(cutShort, fromHex("01 18 00112233"));
    EXPECT_FALSE(coreBack.update(cutShort));
    EXPECT_EQ(coreBack.getWindowID(), id);
    EXPECT_EQ(coreBack.getVersion(), 200u);
}

TEST(Security, ReadsOnlyNamedValuesAndAllUmidLabels) {
    SecurityMetadata security;
    security.update(localSet<SecurityMetadata>("01 01 06 0C 01 0A 02 01 10"));
    // The values 06 and 0A have no name in their enumerations, so both items are dropped and only
    // the third survives.
    EXPECT_EQ(encoded(security), "020110");

    klv::Key key;
    SecurityMetadata::getDefaultUniversalSetKey(key.data());
    klv::UniversalSet set;
    // The first value is the text "top secret//" in lower case, which must still be recognised and
    // becomes 05 in local form. The 020110 from the previous step stays, because this set is
    // merged too.
    set.set(key, fromHex("060E2B34010101030208020100000000 0C 746f70207365637265742f2f"
                         "060E2B34010101010101012100000000 01 AB"));
    security.update(set);
    EXPECT_EQ(encoded(security), "0101050201100f01ab");
}

TEST(Predator, CarriesSecurityInEitherFormAndReadsEitherFloatWidth) {
    SecurityMetadata security;
    security.setSecurityClassification(SecurityMetadata::RESTRICTED);
    for (const bool asUniversalSet : {false, true}) {
        PredatorMetadata sent, received;
        SecurityMetadata back;
        klv::UniversalSet set;
        ASSERT_TRUE(sent.setSecurityMetadata(security, asUniversalSet));
        ASSERT_TRUE(sent.encode(set));
        // Added by hand to put a four-byte float on the wire. 41C40000 is exactly 24.5, so the
        // comparison below needs no tolerance.
        set.add(fromHex("060E2B34010101010701020103020000").data(), fromHex("41C40000"));
        ASSERT_TRUE(received.update(set));
        ASSERT_TRUE(received.getSecurityMetadata(back));
        EXPECT_EQ(encoded(back), "010102");
        double latitude = 0;
        received.getFrameCenterLatitude(latitude);
        EXPECT_EQ(latitude, 24.5);
    }
    EXPECT_EQ(PredatorMetadata::formatDateTime("20130405T060708"), "2013-04-05 06:07:08");
    EXPECT_EQ(PredatorMetadata::convert("20130405060708"), Timestamp(2013, 4, 5, 6, 7, 8, 0));
}

// Returns what `update` returns. False need not mean that the text was lost: an unfinished record
// or a date alone is kept for later calls.
bool feed(PredatorESD& esd, const std::string& text) {
    Buffer buffer;
    buffer.write(text);
    return esd.update(buffer);
}

TEST(PredatorESD, ParsesARecordSplitAtAnyByte) {
    // The literal is broken after `\x1B` because the A12 that follows would otherwise be read as
    // more digits of the escape. The record ends with the two 80 bytes, and the last "Tw" already
    // belongs to the next one.
    const std::string stream =
        "Tw1\x94\xAB"
        "Ta+3412345To-11812345Tw150Sr60Sp275Se-30Az360Sn1Lc889Vn07"
        "Mn\x1B"
        "A12Cl\x1BSCd20120531Ct101500Rg-1.5\x80\x80"
        "Tw";
    // Stopping before the last two characters leaves at least the final 80 byte for the second
    // call, so that call completes the record at each cut. The first cut feeds an empty string.
    for (std::size_t cut = 0; cut < stream.size() - 2; ++cut) {
        PredatorESD esd;
        feed(esd, stream.substr(0, cut));
        ASSERT_TRUE(feed(esd, stream.substr(cut))) << cut;
        double number = 0;
        unsigned int code = 0;
        std::string text;
        PredatorESD::SecurityClassificationEnum level{};
        // These two must have no value, yet the classification is still read: a value that is
        // refused does not cost the rest of the record.
        EXPECT_FALSE(esd.getSensorRelativeAzimuthAngle(number));
        EXPECT_FALSE(esd.getLaserPRFCode(code));
        EXPECT_TRUE(esd.getSecurityClassification(level));
        EXPECT_EQ(level, PredatorESD::CLASSIFICATION_S);

        PredatorMetadata set;
        set.update(esd);
        EXPECT_FALSE(set.getSlantRange(number));
        EXPECT_TRUE(set.getFrameCenterLongitude(number));
        // The digits 11812345 are 118 degrees, 12 minutes and 34.5 seconds, and the sign applies
        // to the whole sum.
        EXPECT_DOUBLE_EQ(number, -(118 + 12 / 60.0 + 34.5 / 3600));
        EXPECT_TRUE(set.getTargetWidth(number));
        EXPECT_EQ(number, 150 * 0.304801);
        EXPECT_TRUE(set.getAngleToNorth(number));
        EXPECT_EQ(number, 5);
        EXPECT_TRUE(set.getObliquityAngle(number));
        EXPECT_EQ(number, 210);
        EXPECT_TRUE(set.getCornerLatitude(number, PredatorMetadata::CORNER_POINT_1));
        EXPECT_EQ(number, -1.5);
        EXPECT_TRUE(set.getEpisodeNumber(text));
        EXPECT_EQ(text, "A12");
        EXPECT_TRUE(set.getStartDateTime(text));
        EXPECT_EQ(text, "20120531T101500");
    }
    PredatorESD esd;
    test::Mutator mutator(3);
    // One parser serves all rounds, so whatever a damaged record leaves behind also meets the next
    // one.
    for (int round = 0; round < 500; ++round) {
        const auto damaged = mutator.mutate(test::Bytes(stream.begin(), stream.end()));
        feed(esd, {damaged.begin(), damaged.end()});
    }
}

TEST(PredatorESD, AStrayControlByteTakesNothingFromTheNextBuffer) {
    PredatorESD esd;
    double width = 0;
    // The control byte ends its buffer. If the parser went on waiting for a partner, it would
    // swallow the T of "Tw150" and the width would be missing.
    feed(esd, "\x91");
    EXPECT_TRUE(feed(esd, "Tw150\x80\x80"));
    EXPECT_TRUE(esd.getTargetWidth(width));
}

TEST(MetadataSet, ClearsNestedValuesThroughTheBase) {
    RemoteVideoTerminalData set;
    // An empty set still encodes its CRC item, so the reference has to be taken from a fresh set
    // instead of being an empty string.
    const std::string empty = encoded(set);
    PointOfInterestData point;
    point.setLatitude(45);
    set.insertPointOfInterestData(point);
    // The call goes through a base reference, so the derived part, here the list of points, is
    // emptied only if `clear` dispatches to it.
    static_cast<MetadataSet&>(set).clear();
    EXPECT_EQ(encoded(set), empty);
}

TEST(PredatorESD, ATimeAloneFindsTheLastDate) {
    PredatorESD esd;
    Timestamp time;
    // A date without a time gives no complete result, hence false, but it is remembered for the
    // time that arrives in the next buffer.
    EXPECT_FALSE(feed(esd, "Cd20120531\x80\x80"));
    ASSERT_TRUE(feed(esd, "Ct101500\x80\x80"));
    ASSERT_TRUE(esd.getCollectionTimestamp(time));
    EXPECT_EQ(time, Timestamp(2012, 5, 31, 10, 15, 0, 0));

    // A time earlier than the previous one means that midnight has passed: 23:59:59 on 31 May
    // followed by 00:00:01 gives 1 June.
    ASSERT_TRUE(feed(esd, "Ct235959\x80\x80"));
    ASSERT_TRUE(feed(esd, "Ct000001\x80\x80"));
    ASSERT_TRUE(esd.getCollectionTimestamp(time));
    EXPECT_EQ(time, Timestamp(2012, 6, 1, 0, 0, 1, 0));
}

TEST(RemoteVideoTerminal, KeepsListsAndComputesItsCrc) {
    RemoteVideoTerminalData set, received;
    EXPECT_EQ(encoded(set), "01040d729aa7");
    PointOfInterestData point;
    point.setLatitude(45);
    set.insertPointOfInterestData(point);
    set.setAircraftMGRSEasting(0x1234567);
    // Latitude 45 is half of 90, so it becomes half of the largest signed 32-bit value, rounded
    // down to 3fffffff. The easting is three bytes wide and loses its top byte: 0x1234567 is sent
    // as 234567. The CRC item comes last.
    EXPECT_TRUE(encoded(set).starts_with("0c0602043fffffff10032345670104"));
    // List items are appended on `update`, not replaced, so receiving the same single point twice
    // leaves two, with indexes 0 and 1.
    for (int i = 0; i < 2; ++i) received.update(localSet<RemoteVideoTerminalData>(encoded(set)));
    EXPECT_EQ(received.getPointOfInterestDataCount(), 2u);
    EXPECT_TRUE(received.getPointOfInterestData(point, 1));
    EXPECT_FALSE(received.getPointOfInterestData(point, 2));

    PointOfInterestData::POITypeEnum type{};
    // 07 is no named type, so the getter reports failure instead of returning a value outside the
    // enumeration.
    point.update(localSet<PointOfInterestData>("05 01 07"));
    EXPECT_FALSE(point.getType(type));
}

TEST(Annotation, WritesOnlyWhatItsEventCarries) {
    AnnotationMetadata annotation;
    annotation.setID(1);
    annotation.setDescription("not for a move");
    annotation.setXViewportPosition(2);
    annotation.setYViewportPosition(3);
    annotation.setEventIndicator(AnnotationMetadata::KILL);
    klv::UniversalSet set;
    // With the same contents, the event alone decides whether the annotation can be encoded.
    EXPECT_FALSE(annotation.encode(set));
    annotation.setEventIndicator(AnnotationMetadata::MOVE);
    ASSERT_TRUE(annotation.encode(set));
    // Five values were set, but the description is left out for a move. The carrier is the one
    // from the refused attempt, so the count also shows that nothing from it remains.
    EXPECT_EQ(set.getNumberOfItems(), 4u);

    klv::DataItem order, lines, samples;
    unsigned short count = 0;
    ASSERT_TRUE(AnnotationMetadata::encode(order, lines, samples, 720, 1280));
    // Each getter checks which item it is given, so the sample count is not taken for a line
    // count.
    EXPECT_FALSE(AnnotationMetadata::getActiveLinesPerFrame(samples, count));
    EXPECT_TRUE(AnnotationMetadata::getActiveLinesPerFrame(lines, count));
    EXPECT_EQ(count, 720);
}

TEST(Geopositioning, APackBelongsToTheItemsBeforeIt) {
    Geo set;
    // The pack, tag 0x20, has size 2 and describes the last two rates before it, 0B and 0C; the
    // item 22 in between does not count. Its deviations are 1 and 2 and its only coefficient,
    // 6000, stands for 0.5, so the heading rate 0A gets nothing.
    const auto value = "0A024000 0B024000 0C024000 22020001 2009 02 2A 80 0100 0200 6000";
    ASSERT_TRUE(set.update(localSet<Geo>(value)));
    double number = 0;
    EXPECT_FALSE(set.getStandardDeviation(number, Geo::SENSOR_ABSOLUTE_HEADING_RATE));
    EXPECT_TRUE(set.getStandardDeviation(number, Geo::SENSOR_ABSOLUTE_ROLL_RATE));
    EXPECT_EQ(number, 2);
    EXPECT_TRUE(set.getCorrelationCoefficient(number, Geo::SENSOR_ABSOLUTE_ROLL_RATE,
                                              Geo::SENSOR_ABSOLUTE_PITCH_RATE));
    EXPECT_EQ(number, 0.5);
    // The two described items are written directly before their pack, ahead of the lower tag 0A,
    // because position is what ties them together.
    EXPECT_TRUE(encoded(set).starts_with("0b0240000c0240002009022a80010002006000"));

    set.setSkewnessAffineParameter(0);
    EXPECT_TRUE(set.setStandardDeviation(1, Geo::SKEWNESS_AFFINE_PARAMETER));
    // The third deviation makes a new pack of size 3 with all deviations as four-byte floats: 1, 2
    // and 1. The 80 marks just the first of the three pairs as present, so one coefficient
    // follows.
    EXPECT_NE(encoded(set).find("034a803f800000400000003f8000006000"), std::string::npos);
    // Without the pack the grouping is gone and 0A comes first again.
    set.clear(Geo::STD_DEV_CORR_COEF_PACK);
    EXPECT_TRUE(encoded(set).starts_with("0a024000"));

    test::Mutator mutator(9);
    for (int round = 0; round < 1000; ++round) {
        if (set.update(localSet<Geo>(toHex(mutator.mutate(fromHex(value)))))) encoded(set);
    }
}

TEST(Geopositioning, GivesNoNumberThatTheSenderCouldNotCode) {
    Geo set;
    ASSERT_TRUE(set.update(localSet<Geo>("0A02E000 0B02E100 0C024000 0704D0000000")));
    double number = 0;
    EXPECT_FALSE(set.getSensorAbsoluteHeadingRate(number));  // below the range
    EXPECT_FALSE(set.getSensorAbsolutePitchRate(number));    // above it
    EXPECT_TRUE(set.getSensorAbsoluteRollRate(number));
    // NaN has a code of its own and is handed over as a value, unlike the two range codes above,
    // for which the getters fail.
    EXPECT_TRUE(set.getSensorAbsoluteHeading(number));
    EXPECT_TRUE(std::isnan(number));
}

TEST(StdDevCorrCoef, WritesPresentPairsAndRefusesSizesBeyondItsBytes) {
    StdDevCorrCoef matrix;
    ASSERT_TRUE(matrix.set(3, 2, 2, true));
    ASSERT_TRUE(matrix.setCorrelationCoefficient(1.0, 2, 0));
    // The matrix is symmetric, so (2, 0) is the pair (0, 2), second in the order of presence bits,
    // hence 40. Three zero deviations follow, and then 8000 for the coefficient 1.
    EXPECT_EQ(encoded<klv::FixedLengthPack>(matrix), "032a400000000000008000");
    // The sizes use seven bits per byte: the first claims 65535 elements and the second
    // 4294967295, far more than the bytes can hold. The third marks two coefficients but brings
    // one, and the last stops after the size. Each failure leaves the matrix empty instead of
    // keeping the old contents.
    for (const char* value :
         {"83FF7F 07 0000", "8FFFFFFF7F 2A", "03 2A 60 000000000000 8000", "03"}) {
        EXPECT_FALSE(matrix.update(pack<StdDevCorrCoef>(fromHex(value)))) << value;
        EXPECT_EQ(matrix.getMatrixSize(), 0u);
    }

    ASSERT_TRUE(matrix.update(pack<StdDevCorrCoef>(fromHex("02 2A 80 00000000 E100"))));
    double coefficient = 0;
    EXPECT_FALSE(matrix.getCorrelationCoefficient(coefficient, 0, 1));  // above the range

    test::Bytes absentPairs = fromHex("A000 0F");  // a megabyte that would fill 59
    // A000 is a size of 4096, and one bit for each of its 8386560 pairs makes 1048320 zero bytes.
    // The presence bits are thus complete, and the pack must still be refused.
    absentPairs.resize(absentPairs.size() + 4096 * 4095 / 2 / 8);
    EXPECT_FALSE(matrix.update(pack<StdDevCorrCoef>(absentPairs)));
}

TEST(Utilities, MapsSpecialValuesAndComputesTheCatalogueCrc) {
    test::Bytes wire(2);
    double value = 0;
    Utilities::imapbFwd(wire.data(), 2, -INFINITY, 1, 0, 0);
    EXPECT_EQ(toHex(wire), "e800");
    EXPECT_TRUE(Utilities::imapbRev(value, wire.data(), 2, 1, 0, 0));
    EXPECT_EQ(value, -INFINITY);
    // The mapping is scale * (value + 1) for these arguments: 16384 * 1.5 = 24576, which is
    // 0x6000.
    Utilities::imapbFwd(wire.data(), 2, 0.5, 0x1p14, -1, 0);
    EXPECT_EQ(toHex(wire), "6000");
    Buffer digits;
    digits.write("123456789");
    // The length of 100 exceeds the nine bytes in the buffer, so the sum must stop at the buffer's
    // end.
    EXPECT_EQ(Utilities::generateCRC16CCITT(digits, 100), 0xE5CC);
}

TEST(UserDataTimestamp, TravelsInAnSeiMessage) {
    codecs::h264::SEIMessage message;
    ASSERT_TRUE(UserDataTimestamp(1234567890123456, 0x9F).encode(message));
    Buffer payload;
    message.getPayload(payload);
    test::Bytes wire = codecs::storedBytes(payload);
    // The first 16 bytes identify the message. Then come the status byte and the time 0004 62d5
    // 3c8a bac0, with an ff between each two pairs of bytes.
    EXPECT_EQ(toHex(wire).substr(32), "9f0004ff62d5ff3c8affbac0");
    UserDataTimestamp received;
    ASSERT_TRUE(received.update(message));
    EXPECT_EQ(received.getMicroseconds(), 1234567890123456u);
    EXPECT_TRUE(received.getGPSFlag());
    // Byte 22 is the second of the three ff separators; a wrong one invalidates the whole message,
    // even though the time itself is intact.
    wire[22] = 0xFE;
    message.set(5, wire.data(), 28);
    EXPECT_FALSE(received.update(message));
}

TEST(UserDataTimestamp, IsFoundBehindCaptions) {
    Buffer data;
    const test::Bytes captions = fromHex("47413934 03 C1 FF FC942C FF 000001");
    data.write(captions.data(), captions.size());
    // Appends to the captions, so the timestamp has to be found behind other data. The cut copy
    // lacks only its last byte and must be refused.
    UserDataTimestamp(1234567890123456, 0x9F).encode(data);
    Buffer cut;
    data.peek(cut, data.getLength() - 1);
    UserDataTimestamp received;
    EXPECT_FALSE(received.update(cut));
    ASSERT_TRUE(received.update(data));
    EXPECT_EQ(received.getMicroseconds(), 1234567890123456u);
}

TEST(MotionImageryIdentifier, JoinsAndSplitsItsEightyCharacters) {
    MotionImageryIdentifier identifier;
    UUID id, back;
    id.set("00112233445566778899aabbccddeeff");
    const Timestamp time(2001, 9, 9, 1, 46, 40, 0);
    std::string text;
    EXPECT_FALSE(identifier.encode(text));
    identifier.setAcquisitionStartDateTime(time);
    identifier.setAcquisitionEndDateTime(time);
    identifier.setMotionImageryStreamID(id);
    identifier.setPlatformType("UAV");
    identifier.setProductionDateTime(time);
    ASSERT_TRUE(identifier.encode(text));
    // The fields are 14 characters for each of start and end, 32 for the id, 12 for the platform
    // padded with underscores, and 8 for the production time in hexadecimal seconds since 1970:
    // 3B9ACA00 is 1000000000, which is 01:46:40 on 9 September 2001.
    EXPECT_EQ(text,
              "200109090146402001090901464000112233445566778899AABBCCDDEEFFUAV_________3B9ACA00");

    // Emptied first, so that the values read below can come only from the text.
    identifier.clear();
    Timestamp produced;
    ASSERT_TRUE(identifier.update(text));
    ASSERT_TRUE(identifier.getProductionDateTime(produced));
    EXPECT_EQ(produced, time);
    EXPECT_TRUE(identifier.getMotionImageryStreamID(back));
    EXPECT_EQ(back, id);
    // Index 30 lies inside the id, which covers 28 to 59, and g is no hexadecimal digit.
    text[30] = 'g';
    EXPECT_FALSE(identifier.update(text));
}

}  // namespace
}  // namespace quarnel::misb
