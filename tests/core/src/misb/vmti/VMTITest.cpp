/*
 * Pins down how the VMTI types treat exact bytes, mostly in three steps: receive() decodes a hex
 * string into an object, the object is queried or changed, and wireOf() encodes it for comparison
 * with the expected hex. The cases cover number mapping, packs that end early, broken series,
 * refused values, and masks and chips that convert to and from images. Much of the behaviour is in
 * what remains after a failure: some objects keep their earlier content, others keep the part
 * before the error, and others are emptied.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "core/src/misb/items/Format.h"
#include "quarnel/image/Mask.h"
#include "quarnel/misb/UASDatalinkMetadata.h"
#include "quarnel/misb/vmti/VMTIData.h"
#include "quarnel/misb/vmti/VMTIFixedPoint.h"
#include "quarnel/misb/vmti/VTrack.h"
#include "tests/support/Files.h"

namespace quarnel::misb {
namespace {

using test::fromHex;

// Picks the wrapper that a type is decoded from and encoded to. Targets and kinematic packs have
// no key and use FixedLengthPack; the remaining types here are sets with tagged items.
template <class T>
using CarrierOf =
    std::conditional_t<std::derived_from<T, TargetPack> || std::derived_from<T, KinematicPack>,
                       klv::FixedLengthPack, klv::LocalSet>;

template <class T>
bool receive(T& set, std::string_view hex) {
    return items::decodeNested<CarrierOf<T>>(fromHex(hex), set);
}

/// Nothing when `encode` fails.
template <class T, class... Options>
std::optional<test::Bytes> wireOf(const T& set, Options... options) {
    // The options go on to encode(). For VMTIData and VTrack, true means embedded and leaves out
    // the checksum; VChip takes an image quality.
    return items::encodeNested<CarrierOf<T>>(set, options...);
}

// The lowest value gets the lowest code and the highest value the highest, so zero may fall
// between two codes. In one byte it lies at 127.5 of 255 steps and goes to the upper one, which is
// 0x00 in signed form. In three signed bytes -45 is a quarter of the way up: 0x800000 + 0x400000 =
// 0xC00000.
TEST(VMTIFixedPoint, MapsTheRangeOntoAllCodes) {
    const struct {
        double value;
        unsigned int length;
        bool isSigned;
        const char* wire;
    } kCases[] = {{90, 4, false, "FFFFFFFF"}, {-90, 4, false, "00000000"},
                  {0, 4, false, "80000000"},  {-90, 1, true, "80"},
                  {90, 1, true, "7F"},        {0, 1, true, "00"},
                  {-90, 4, true, "80000000"}, {-45, 3, true, "C00000"}};
    for (const auto& [value, length, isSigned, wire] : kCases) {
        Buffer buffer;
        double back = 0;
        ASSERT_TRUE(VMTIFixedPoint::toFixedPoint(buffer, value, -90, 90, length, isSigned));
        EXPECT_EQ(codecs::storedBytes(buffer), fromHex(wire));
        ASSERT_TRUE(VMTIFixedPoint::toFloatingPoint(back, buffer, -90, 90, length, isSigned));
        // Allows about one code step: 180 / 256 = 0.7 degrees for a single byte.
        EXPECT_NEAR(back, value, 180 / std::pow(256, length));
    }
    // The 7 is a marker. It must survive a value above the range, a NaN and a length of five
    // bytes, which is more than an int holds.
    int code = 7;
    EXPECT_FALSE(VMTIFixedPoint::toSignedFixedPoint(code, 1.0000001, -1, 1, 2));
    EXPECT_FALSE(VMTIFixedPoint::toSignedFixedPoint(code, NAN, -1, 1, 2));
    EXPECT_FALSE(VMTIFixedPoint::toSignedFixedPoint(code, 0, -1, 1, 5));
    EXPECT_EQ(code, 7);
}

// A location may stop after any field: at 0, 4 or 8 bytes, then every two bytes up to 22. A wrong
// length within that limit is refused and leaves the height unset, even at 21 bytes. At 23 bytes
// the pack is refused before anything changes, so the old height of 3 is still there.
TEST(KinematicPack, EndsAfterAnyWholeField) {
    for (unsigned int length = 0; length <= 23; ++length) {
        Location location(1, 2, 3);
        const bool isWhole = length <= 22 && length % (length < 8 ? 4 : 2) == 0;
        EXPECT_EQ(location.update(test::Bytes(length)), isWhole) << length;
        EXPECT_EQ(location.isSet(Location::HEIGHT), length == 23 || (isWhole && length >= 10));
    }
    Buffer buffer;
    buffer.write(std::string(30, 'x'));
    // A refusal must not use up the buffer. The location that follows can still take its 22 of the
    // 30 bytes, and 8 remain.
    EXPECT_FALSE(Velocity().update(buffer));
    EXPECT_TRUE(Location().update(buffer));
    EXPECT_EQ(buffer.getLength(), 8u);
}

TEST(KinematicPack, WritesOnlyLeadingWholeGroups) {
    Velocity velocity;
    // The result is false because 1000 is above the limit of 900, yet x and z are stored. With y
    // missing the first group is incomplete and nothing can be written.
    EXPECT_FALSE(velocity.setXYZ(0, 1000, 900));
    EXPECT_FALSE(wireOf(velocity));
    ASSERT_TRUE(velocity.setY(-900));
    // Once y is set, the group is whole: 0 is the middle code 8000, -900 the lowest and 900 the
    // highest.
    EXPECT_EQ(wireOf(velocity), fromHex("8000 0000 FFFF"));
    // The fields have no tags, so the correlations cannot be sent while the deviations before them
    // are missing.
    ASSERT_TRUE(velocity.setRhos(0, 0, 0));
    EXPECT_FALSE(wireOf(velocity));
}

TEST(KinematicPack, SetsSendWhatAnIncompleteLocationHasAndTargetsFail) {
    const std::list<Location> places{Location(1, 2, Location::NOT_SET),
                                     Location(-90, -180, -900, /*sigmaLatitude*/ 1)};
    // The series is 12 bytes long. The first place lacks its height, so it has no whole group and
    // is sent with length 0. The second sends its 10 bytes of position and drops the lone
    // deviation. Empty entries still count, hence the 2 in item 8 of the tracker.
    const std::string series = "0C  00  0A 00000000 00000000 0000";
    VTracker tracker;
    VTrack track;
    VTarget target;
    ASSERT_TRUE(tracker.setLocus(places));
    ASSERT_TRUE(track.setTrackBoundingBox(places));
    ASSERT_TRUE(target.setTargetIDNumber(1));
    ASSERT_TRUE(target.setTargetBoundary(places));
    EXPECT_EQ(wireOf(tracker), fromHex("08 01 02  09" + series));
    EXPECT_EQ(wireOf(track, true), fromHex("07" + series));
    // A target is stricter than the two sets and refuses to encode at all.
    EXPECT_FALSE(wireOf(target));
}

// Standing alone, an empty set still has its checksum in item 1. Embedded, it encodes successfully
// to no bytes, which differs from the empty result that stands for failure.
TEST(SeriesSet, EmptySetsHoldOnlyTheirChecksum) {
    EXPECT_EQ(wireOf(VMTIData(), false), fromHex("01 02 5153"));
    EXPECT_EQ(wireOf(VTrack(), false), fromHex("01 02 694B"));
    EXPECT_EQ(wireOf(VMTIData(), true), test::Bytes());
}

// The first entry is a whole target with number 5, and the second has a broken length: 820100
// announces 256 bytes that are not there, 830001 lacks one of its three length bytes, and 85 lacks
// all five.
TEST(SeriesSet, KeepsWhatPrecedesAnIllFormedEntry) {
    for (const char* series : {"65 05 0105 820100", "65 05 0105 830001", "65 03 0105 85"}) {
        VMTIData data;
        VTarget target;
        EXPECT_FALSE(receive(data, std::string("04 01 09") + series));
        EXPECT_EQ(data.getNumberOfVTargets(), 1u);
        EXPECT_FALSE(data.getVTarget(target, 1));
        ASSERT_TRUE(data.getVTarget(target, 0));
        ASSERT_TRUE(data.addVTarget(target));
        // The broken rest is not passed on; the series holds the good target and the one just
        // added.
        EXPECT_EQ(wireOf(data, true), fromHex("04 01 09  65 04 0105 0105"));
        // A set without the right key is refused, but the targets are dropped as well. VTracker
        // and VObject keep their content in that case.
        EXPECT_FALSE(data.update(klv::LocalSet()));
        EXPECT_EQ(data.getNumberOfVTargets(), 0u);
    }
}

TEST(VMTIData, ReadsAnyWidthUpToTheLimitAndWritesTheShortest) {
    VMTIData data;
    // Item 2 is padded to eight bytes and comes back as 0100. Item 4 has no bytes and reads as 0.
    // Item 7 is one byte wider than its limit of three, so it is skipped even though its value of
    // 1 would fit.
    ASSERT_TRUE(receive(data, "02 08 0000000000000100  04 00  07 04 00000001  08 03 000005"));
    EXPECT_EQ(wireOf(data, true), fromHex("02 02 0100  04 01 00  08 01 05"));
    // A width of 0 is refused, as is 1 << 24, the first number that three bytes cannot hold.
    EXPECT_FALSE(data.setFrameWidth(0));
    EXPECT_FALSE(data.setFrameWidth(1 << 24));
    EXPECT_FALSE(data.setVMTISensorVerticalFOV(180.0001));
    EXPECT_FALSE(data.setVMTISystemName(std::string(128, 'x')));
    std::string name;
    EXPECT_TRUE(data.setVMTISystemName("x"));
    EXPECT_TRUE(data.setVMTISystemName(""));
    EXPECT_FALSE(data.getVMTISystemName(name));
}

TEST(VMTIData, DeliversNoNumberForTheSpecialCodesOfLaterEditions) {
    // Out of range above and below, and not a number, beside 45 degrees north and 110 west.
    const char* const kWire =
        "04 01 06  0B 02 E100  65 1C 1B 05  0A 03 E00000  0B 03 3A6667  0C 02 D000"
        "  11 0A 43800000 11800000 D000";
    VMTIData data;
    VTarget target;
    Location location;
    double value = 7;
    // The ordinary codes are steps of a power of two above the minimum. The latitude 43800000 is
    // 135 * 2^23, and -90 + 135 = 45. The longitude 11800000 is 70 * 2^22, and -180 + 70 = -110.
    ASSERT_TRUE(receive(data, kWire));
    EXPECT_FALSE(data.getVMTISensorHorizontalFOV(value));
    ASSERT_TRUE(data.getVTarget(target, 0));
    EXPECT_EQ(target.getTargetLocationLatitudeOffset(value), VTarget::ERROR_INDICATOR);
    EXPECT_FALSE(target.getTargetElevation(value));
    ASSERT_TRUE(target.getTargetLocation(location));
    EXPECT_FALSE(location.getHeight(value));
    // None of the getters above may touch its argument when it has no number to deliver.
    EXPECT_EQ(value, 7);
    EXPECT_EQ(target.getTargetLocationLongitudeOffset(value), VTarget::VALID);
    EXPECT_NEAR(value, 10, 1e-5);
    EXPECT_TRUE(location.getLatitude(value));
    EXPECT_NEAR(value, 45, 1e-6);
    EXPECT_TRUE(location.getLongitude(value));
    EXPECT_NEAR(value, -110, 1e-6);
    // The field of view and the elevation are left out, while the latitude offset keeps its error
    // state and is written as D00000. The entry shrinks by the four bytes of the elevation, from
    // 1B to 17. The height code stays as part of the location.
    EXPECT_EQ(wireOf(data, true), fromHex("04 01 06  65 18 17 05  0A 03 D00000  0B 03 3A6667"
                                          "  11 0A 43800000 11800000 D000"));
}

TEST(VMTIData, TravelsInsideTheUASDatalinkSet) {
    VMTIData data;
    VTarget target;
    ASSERT_TRUE(target.setTargetIDNumber(5));
    ASSERT_TRUE(data.addVTarget(target));
    ASSERT_TRUE(data.setFrameWidth(640));
    for (const bool isEmbedded : {true, false}) {
        UASDatalinkMetadata sent, received;
        VMTIData found;
        klv::LocalSet set;
        EXPECT_FALSE(received.getVMTILocalDataSet(found));
        ASSERT_TRUE(sent.setVMTILocalDataSet(data, isEmbedded));
        ASSERT_TRUE(sent.encode(set));
        ASSERT_TRUE(received.update(set));
        ASSERT_TRUE(received.getVMTILocalDataSet(found));
        unsigned short checksum = 0;
        // Only the form that is not embedded brings a checksum along.
        EXPECT_EQ(found.getChecksum(checksum), !isEmbedded);
        EXPECT_EQ(wireOf(found, true), fromHex("08 02 0280  65 02 0105"));
    }
}

// In the target number, seven bits per byte count and the top bit says that more follow, so 81 is
// cut short. 87FFFF7F is 0xFFFFFF, the largest accepted, and 88808000 is one more. 9080808005
// would wrap round to 5 in 32 bits and must be refused.
TEST(TargetPack, TellsWellFormedValuesFromOthers) {
    // What a value is written back as; null when it is refused.
    const std::pair<const char*, const char*> kCases[] = {
        {"", nullptr},
        {"81", nullptr},
        {"87FFFF7F", "87FFFF7F"},
        {"88808000", nullptr},
        {"9080808005", nullptr},
        {"05 04 02 0001", nullptr},
        {"05 08 02 0001", nullptr},
        {"05 09 00 FF", "05 09 01 00"},
        {"05 32 03 010203  00 01 07  04 01 09", "05 04 01 09"},
        {"05 04 85 0000000001 09", nullptr},
        {"05 12 00  15 01 07  65 00", "05 15 02 0700  65 00"},
        {"05 12 02 04 00000000", nullptr},
    };
    // Unknown items such as 32 are skipped. Item 15 with one byte reads as the pair 7 and 0. An
    // empty boundary disappears, but an empty mask stays. In the last case the entry claims four
    // bytes; they exist in the pack but lie beyond the item's own length of 2, so reading must
    // stop there.
    for (const auto& [received, written] : kCases) {
        VTarget target;
        EXPECT_EQ(receive(target, received), written != nullptr) << received;
        if (!written) continue;
        EXPECT_EQ(wireOf(target), fromHex(written));
    }
    VTrackItem item;
    EXPECT_FALSE(receive(item, "05 0E 02 04 00000000"));
    // Item 68 is the tracker of a VTarget and unknown to a VTrackItem, so it is dropped. The empty
    // velocity in item 0F is kept.
    EXPECT_TRUE(receive(item, "05 68 01 00  0F 00"));
    EXPECT_EQ(wireOf(item), fromHex("05 0F 00"));
}

TEST(TargetPack, EncodesOnlyIdentifiersThatCanBeRead) {
    VTarget target;
    VTrackItem item;
    EXPECT_FALSE(wireOf(target));
    // The setter takes the number and the fault appears on encoding, so a caller must check the
    // result of encode() or addVTarget().
    ASSERT_TRUE(target.setTargetIDNumber(1 << 24));
    ASSERT_TRUE(item.setTargetIDNumber(1 << 24));
    EXPECT_FALSE(wireOf(target));
    EXPECT_FALSE(wireOf(item));
    EXPECT_FALSE(VMTIData().addVTarget(target));
}

TEST(VTarget, KeepsTheErrorCodeOfOffsetsApart) {
    VTarget target;
    double degrees = 7;
    // The lowest signed code, 800000, is the error sign and not an offset of -19.2 degrees.
    ASSERT_TRUE(receive(target, "05 0A 03 800000"));
    EXPECT_EQ(target.getTargetLocationLatitudeOffset(degrees), VTarget::ERROR_INDICATOR);
    EXPECT_EQ(degrees, 7);
    EXPECT_FALSE(target.setTargetLocationLatitudeOffset(-19.21));
    EXPECT_FALSE(target.setTargetLocationLatitudeOffset(NAN));
    ASSERT_TRUE(target.setTargetLocationLatitudeOffset(-1e-9));
    ASSERT_TRUE(target.setTargetElevation(0));
    // An offset of -1e-9 is far below one step of about 2.3e-6 and becomes code 0 in a single
    // byte. Elevation runs from -900 to 19000, so 0 is 900 / 19900 * 65535 = 2964, or 0B94.
    EXPECT_EQ(wireOf(target), fromHex("05 0A 01 00  0C 02 0B94"));
}

TEST(VTracker, SkipsIllFormedItemsAndCountsItsOwnLocus) {
    VTracker tracker;
    // Items 1, 5 and 0A have impossible lengths and are skipped without failing the set. Item 8
    // claims five points although the locus has two.
    ASSERT_TRUE(receive(
        tracker, "01 09 000000000000000001  02 01 07  05 01 17  08 01 05  09 02 0000  0A 01 00"));
    EXPECT_FALSE(tracker.update(klv::LocalSet()));
    EXPECT_FALSE(tracker.setConfidence(101));
    EXPECT_FALSE(tracker.setDetectionStatus(VTracker::UNKNOWN));
    auto status = VTracker::ACTIVE;
    EXPECT_TRUE(tracker.getDetectionStatus(status));
    // The raw 7 has no enumerator and reads as UNKNOWN, yet it is written back unchanged.
    EXPECT_EQ(status, VTracker::UNKNOWN);
    // The count is taken from the locus, so the 5 that was received becomes 2.
    EXPECT_EQ(wireOf(tracker), fromHex("02 01 07  08 01 02  09 02 0000"));
    // Clearing the locus removes its count too.
    ASSERT_TRUE(tracker.setLocus({}));
    EXPECT_EQ(wireOf(tracker), fromHex("02 01 07"));
}

TEST(VObject, IsReplacedOnlyByASetOfItsOwnKey) {
    VObject object;
    klv::LocalSet set;
    ASSERT_TRUE(object.setClassName("b"));
    ASSERT_TRUE(object.encode(set));
    ASSERT_TRUE(object.setOntologyURI("a"));
    EXPECT_FALSE(object.update(klv::LocalSet()));
    EXPECT_EQ(wireOf(object), fromHex("01 01 61  02 01 62"));
    // The update replaces the whole object: the ontology set in between is gone.
    EXPECT_TRUE(object.update(set));
    EXPECT_EQ(wireOf(object), fromHex("02 01 62"));
}

TEST(VMask, ReadsAndWritesPixelNumbers) {
    VMask mask;
    // The empty entry reads as pixel 0. The nine-byte entry keeps its lower eight bytes, which
    // give 0102. The run in item 2 has a truncated length, so that item is dropped.
    ASSERT_TRUE(receive(mask, "01 0B 00 09FF0000000000000102  02 03 0105 89"));
    EXPECT_EQ(wireOf(mask), fromHex("01 05 0100 020102"));
    // A polygon needs at least three points. A pixel number of 2^48 is accepted by the setter but
    // cannot be encoded.
    EXPECT_FALSE(mask.setPolygon({1, 2}));
    ASSERT_TRUE(mask.setPolygon({1, 2, 1ull << 48}));
    EXPECT_FALSE(wireOf(mask));
}

// Pixels are numbered from 1, row by row. In a frame 100 wide, pixel 150 has index 149 and so lies
// at column 49 of row 1. The run from 100 to 101 wraps into the next row, so its bounds span the
// full width.
TEST(VMask, ConvertsToAndFromRasters) {
    const Size frame(100, 50);
    const struct {
        VMask::Runs runs;
        Rectangle bounds;
    } kCases[] = {
        {{{150, 10}}, {49, 1, Size(10, 1)}},
        {{{100, 2}}, {0, 0, Size(100, 2)}},
        {{{205, 3}, {4998, 3}}, {4, 2, Size(96, 48)}},
    };
    for (const auto& [runs, bounds] : kCases) {
        VMask mask, traced;
        vision::Mask whole, part;
        Rectangle region;
        VMask::Runs found;
        ASSERT_TRUE(mask.setBitMask(runs));
        ASSERT_TRUE(whole.setSize(frame));
        ASSERT_TRUE(mask.getBitMask(whole));
        EXPECT_TRUE(traced.setBitMask(whole));
        EXPECT_TRUE(traced.getBitMask(found));
        EXPECT_EQ(found, runs);
        ASSERT_TRUE(mask.getBitMask(part, region, frame));
        ASSERT_EQ(region, bounds);
        for (unsigned int y = 0; y < part.getHeight(); ++y) {
            for (unsigned int x = 0; x < part.getWidth(); ++x) {
                ASSERT_EQ(part.getValue(x, y),
                          whole.getValue(x + region.getX(), y + region.getY()));
            }
        }
    }
}

TEST(VMask, RefusesRunsThatLeaveTheFrame) {
    // Pixel 0 does not exist, and the second pixel of the run at 5000 is past the end. In the last
    // two, start plus length wraps round to 2, so a check on the plain sum would let them through.
    const VMask::Run kOutliers[] = {{0, 1}, {5000, 2}, {3, ~0ull}, {~0ull, 3}};
    for (const VMask::Run& outlier : kOutliers) {
        VMask mask;
        vision::Mask raster;
        Rectangle region;
        ASSERT_TRUE(mask.setBitMask({{1, 1}, outlier}));
        ASSERT_TRUE(raster.setSize(100, 50));
        EXPECT_FALSE(mask.getBitMask(raster));
        // The valid first run is drawn before the refusal, but the bad run draws nothing, not even
        // its pixel 5000.
        EXPECT_TRUE(raster.getValue(0, 0));
        EXPECT_FALSE(raster.getValue(99, 49));
        EXPECT_FALSE(mask.getBitMaskROI(region, raster.getSize()));
    }
}

TEST(VChip, ConvertsItsPictureOnDemand) {
    Image picture, found;
    ASSERT_TRUE(picture.setParameters(Size(16, 8), Image::GREYSCALE, Image::TOP_LEFT));
    picture.clear();
    picture.setGrey(3, 2, 200);
    VChip sent, received;
    klv::LocalSet set;
    ASSERT_TRUE(sent.setImage(picture));
    EXPECT_FALSE(sent.encode(set, Image::QUALITY_BEST)) << "it has no type";
    sent.setImageType("png");
    ASSERT_TRUE(sent.encode(set, Image::QUALITY_BEST));
    ASSERT_TRUE(received.update(set));

    // With the type gone, the picture must be recognised from the file itself.
    received.clear(VChip::IMAGE_TYPE);
    unsigned char grey = 0;
    ASSERT_TRUE(received.getImage(found));
    found.getGrey(3, 2, grey);
    EXPECT_EQ(grey, 200);

    // Changing the type makes the next encode() convert the picture, and the new file replaces the
    // stored one. It is the last item, so it equals the tail of the set.
    received.setImageType(VChip::JPEG);
    Buffer file;
    ASSERT_TRUE(received.encode(set, Image::QUALITY_LOW));
    ASSERT_TRUE(received.getEncodedImage(file));
    EXPECT_TRUE(
        std::ranges::equal(codecs::storedBytes(file), set.getBytes().last(file.getLength())));
    EXPECT_TRUE(found.readJPEG(file, file.getLength()));
    // JPEG at low quality changes grey values, so only the size is compared.
    EXPECT_EQ(found.getSize(), picture.getSize());
}

TEST(VChip, PassesOnAFileThatItCannotDecode) {
    VChip chip;
    Image image;
    const char* const kWire = "02 01 75  01 04 4A504547  03 02 FFD8";  // its type is "JPEG"
    ASSERT_TRUE(receive(chip, kWire));
    EXPECT_FALSE(chip.getImage(image));
    EXPECT_FALSE(chip.setImage(image));
    // The bytes are no complete picture and cannot be converted. Encoding therefore keeps the
    // received type next to the received file, rather than label the old bytes as PNG.
    chip.setImageType(VChip::PNG);
    EXPECT_EQ(wireOf(chip, Image::QUALITY_BEST), fromHex(kWire));
    ASSERT_TRUE(receive(chip, "03 00"));
    EXPECT_FALSE(wireOf(chip, Image::QUALITY_BEST));
}

}  // namespace
}  // namespace quarnel::misb
