/*
 * Checks the VMTI sets item by item: first the plain values of five types, then two deeply nested
 * messages. ItemCheck gathers a tag, its setter, its getter and a value, and verify() names the
 * carrier that the type travels in. The nested tests encode a message, have a separate Python
 * reader take the packet apart, and compare its findings by path with the values that went in. The
 * same message then goes to expectRebuilt(), which decodes it, assembles it again and repeats that
 * with damaged bytes. The functions describe() and expectDescription() form a pair: a value
 * changed in one must change in the other.
 */
#include "quarnel/misb/vmti/VMTIData.h"
#include "quarnel/misb/vmti/VTrack.h"
#include "tests/core/src/misb/sets/ItemCheck.h"

namespace quarnel::misb {
namespace {

// The number in front of an accessor pair is the item's tag. The values cross width limits: 300 no
// longer fits one byte, and 0xFFFFFF is the largest number that three bytes hold.
TEST(EveryItem, VMTIData) {
    using Set = VMTIData;
    ItemCheck<Set> check;
    check.item(2, &Set::setUNIXTimestamp, &Set::getUNIXTimestamp, 987654321000000);
    check.item(3, &Set::setVMTISystemName, &Set::getVMTISystemName, "system");
    check.item(4, &Set::setVMTILDSVersionNumber, &Set::getVMTILDSVersionNumber, 4);
    check.item(5, &Set::setTotalNumberOfTargetsDetected, &Set::getTotalNumberOfTargetsDetected,
               300);
    check.item(6, &Set::setNumberOfReportedTargets, &Set::getNumberOfReportedTargets, 14);
    check.item(7, &Set::setVideoFrameNumber, &Set::getVideoFrameNumber, 0xFFFFFF);
    check.item(8, &Set::setFrameWidth, &Set::getFrameWidth, 1920);
    check.item(9, &Set::setFrameHeight, &Set::getFrameHeight, 200);
    check.item(10, &Set::setVMTISourceSensor, &Set::getVMTISourceSensor, "nose");
    check.item(11, &Set::setVMTISensorHorizontalFOV, &Set::getVMTISensorHorizontalFOV, 180);
    check.item(12, &Set::setVMTISensorVerticalFOV, &Set::getVMTISensorVerticalFOV, 0.4);
    check.verify<klv::LocalSet>();
}

TEST(EveryItem, VTarget) {
    using Set = VTarget;
    ItemCheck<Set> check;
    // Item 0 is the target number, which stands at the head of the pack without a tag or length of
    // its own. 0xFFFFFF is the largest number that can be encoded; VMTITest.cpp shows 1 << 24
    // being refused.
    check.item(0, &Set::setTargetIDNumber, &Set::getTargetIDNumber, 0xFFFFFF);
    // This is the largest 48-bit number, so code that narrowed pixel numbers to 32 bits would lose
    // the upper part and fail here.
    check.item(1, &Set::setTargetCentroidPixelNumber, &Set::getTargetCentroidPixelNumber,
               0xFFFFFFFFFFFF);
    // A zero that was set must stay distinct from an item that was not set.
    check.item(2, &Set::setBoundingBoxTopLeftPixelNumber, &Set::getBoundingBoxTopLeftPixelNumber,
               0);
    check.item(3, &Set::setBoundingBoxBottomRightPixelNumber,
               &Set::getBoundingBoxBottomRightPixelNumber, 70000);
    check.item(4, &Set::setTargetPriority, &Set::getTargetPriority, 27);
    check.item(5, &Set::setTargetConfidenceValue, &Set::getTargetConfidenceValue, 80);
    check.item(6, &Set::setNewDetectionFlagTargetHistory, &Set::getNewDetectionFlagTargetHistory,
               2765);
    check.item(7, &Set::setPercentageOfTargetPixels, &Set::getPercentageOfTargetPixels, 50);
    check.item(8, &Set::setTargetColor, &Set::getTargetColor, 0x000102);
    check.item(9, &Set::setTargetIntensity, &Set::getTargetIntensity, 13140);
    check.item(19, &Set::setTargetCentroidPixelRow, &Set::getTargetCentroidPixelRow, 872);
    check.item(20, &Set::setTargetCentroidPixelColumn, &Set::getTargetCentroidPixelColumn,
               0xFFFFFFFF);
    // The two offsets stand at opposite ends of the permitted range of 19.2 degrees either way;
    // -19.21 is already refused.
    check.item(10, &Set::setTargetLocationLatitudeOffset, &Set::getTargetLocationLatitudeOffset,
               19.2);
    check.item(11, &Set::setTargetLocationLongitudeOffset, &Set::getTargetLocationLongitudeOffset,
               -19.2);
    check.item(12, &Set::setTargetElevation, &Set::getTargetElevation, 10000);
    check.item(13, &Set::setBoundingBoxTopLeftLatitudeOffset,
               &Set::getBoundingBoxTopLeftLatitudeOffset, 0.0001);
    check.item(14, &Set::setBoundingBoxTopLeftLongitudeOffset,
               &Set::getBoundingBoxTopLeftLongitudeOffset, -0.02);
    check.item(15, &Set::setBoundingBoxBottomRightLatitudeOffset,
               &Set::getBoundingBoxBottomRightLatitudeOffset, 3.5);
    check.item(16, &Set::setBoundingBoxBottomRightLongitudeOffset,
               &Set::getBoundingBoxBottomRightLongitudeOffset, -7.25);
    // A target has no key. Its number comes first and tagged items follow, so it travels as a
    // FixedLengthPack and not as a LocalSet.
    check.verify<klv::FixedLengthPack>();
}

TEST(EveryItem, VTracker) {
    using Set = VTracker;
    ItemCheck<Set> check;
    // The lowest number that needs all eight bytes, which shows that the top byte survives.
    check.item(1, &Set::setTargetID, &Set::getTargetID, 0x0100000000000000);
    check.item(3, &Set::setStartTimeStamp, &Set::getStartTimeStamp, 987654321000000);
    check.item(4, &Set::setEndTimeStamp, &Set::getEndTimeStamp, 0);
    check.item(6, &Set::setAlgorithm, &Set::getAlgorithm, "filter");
    check.item(7, &Set::setConfidence, &Set::getConfidence, 100);
    // The template arguments are spelled out to select the accessors that work on a raw byte,
    // since VMTITest.cpp calls the same names with enumerators. The raw form can carry 7, which
    // the enumerator form reports as UNKNOWN.
    check.item<Set, unsigned char, bool, unsigned char>(2, &Set::setDetectionStatus,
                                                        &Set::getDetectionStatus, 7);
    check.verify<klv::LocalSet>();
}

// Shares many accessor names with VTarget, but the tags differ: the centroid pixel number is item
// 1 there and item 2 here, and the priority is item 4 there and item 7 here. Tags must therefore
// not be copied from one test to the other.
TEST(EveryItem, VTrackItem) {
    using Set = VTrackItem;
    ItemCheck<Set> check;
    check.item(0, &Set::setTargetIDNumber, &Set::getTargetIDNumber, 0xFFFFFF);
    check.item(2, &Set::setTargetCentroidPixelNumber, &Set::getTargetCentroidPixelNumber,
               0xFFFFFFFFFFFF);
    check.item(5, &Set::setBoundingBoxTopLeftPixelNumber, &Set::getBoundingBoxTopLeftPixelNumber,
               0);
    check.item(6, &Set::setBoundingBoxBottomRightPixelNumber,
               &Set::getBoundingBoxBottomRightPixelNumber, 70000);
    check.item(7, &Set::setTargetPriority, &Set::getTargetPriority, 27);
    check.item(8, &Set::setTargetConfidenceValue, &Set::getTargetConfidenceValue, 80);
    check.item(9, &Set::setNewDetectionFlagTargetHistory, &Set::getNewDetectionFlagTargetHistory,
               2765);
    check.item(10, &Set::setPercentageOfTargetPixels, &Set::getPercentageOfTargetPixels, 50);
    check.item(11, &Set::setTargetColor, &Set::getTargetColor, 0x000102);
    check.item(12, &Set::setTargetIntensity, &Set::getTargetIntensity, 13140);
    check.item(3, &Set::setTargetCentroidPixelRow, &Set::getTargetCentroidPixelRow, 872);
    check.item(4, &Set::setTargetCentroidPixelColumn, &Set::getTargetCentroidPixelColumn,
               0xFFFFFFFF);
    check.item(1, &Set::setTargetTimestamp, &Set::getTargetTimestamp, 987654321000000);
    check.item(18, &Set::setVideoFrameNumber, &Set::getVideoFrameNumber, 78000);
    check.item(19, &Set::setVideoEssence, &Set::getVideoEssence, "stream");
    check.item(20, &Set::setFrameWidth, &Set::getFrameWidth, 1920);
    check.item(21, &Set::setFrameHeight, &Set::getFrameHeight, 200);
    check.item(22, &Set::setSensorHorizontalFOV, &Set::getSensorHorizontalFOV, 90);
    check.item(23, &Set::setSensorVerticalFOV, &Set::getSensorVerticalFOV, 0.4);
    check.verify<klv::FixedLengthPack>();
}

TEST(EveryItem, VTrack) {
    using Set = VTrack;
    ItemCheck<Set> check;
    check.item(2, &Set::setTrackTimestamp, &Set::getTrackTimestamp, 987654321000000);
    check.item(5, &Set::setTrackStartTime, &Set::getTrackStartTime, 5);
    check.item(6, &Set::setTrackEndTime, &Set::getTrackEndTime, 70000);
    check.item(8, &Set::setTrackerAlgorithm, &Set::getTrackerAlgorithm, "filter");
    check.item(9, &Set::setTrackConfidence, &Set::getTrackConfidence, 50);
    check.item(10, &Set::setVMTISystemName, &Set::getVMTISystemName, "system");
    // A version above 255 shows that this item is not limited to one byte.
    check.item(11, &Set::setVMTILDSVersionNumber, &Set::getVMTILDSVersionNumber, 300);
    check.item(12, &Set::setVMTISourceSensor, &Set::getVMTISourceSensor, "nose");
    // As for the detection status of VTracker, the explicit arguments select the accessors for a
    // raw byte.
    check.item<Set, unsigned char, bool, unsigned char>(4, &Set::setTrackStatus,
                                                        &Set::getTrackStatus, 7);
    check.verify<klv::LocalSet>();
}

/// What the independent reader finds in a set, by path.
class Findings {
public:
    // Wraps the set's bytes in a packet with its key and passes it as hex to the reader script.
    // The answer is a stream of words split at blanks: path, kind, value and, for the kind
    // "number" alone, a step. The script must print these in that order and no value may be empty
    // or hold a blank, or the words that follow would be taken for the wrong parts.
    explicit Findings(const klv::LocalSet& set) {
        const std::string packet = test::toHex(klv::makePacket(set.getKey(), set.getBytes()));
        std::istringstream lines(test::runPython("tests/support/klv_reader.py", {}, packet));
        for (std::string path, kind; lines >> path >> kind;) {
            lines >> _found[path].value;
            // The step stays 0 for other kinds, so it only loosens the comparison of numbers.
            if (kind == "number") lines >> _found[path].step;
        }
    }

    // The tolerance is the step that the reader gave for this number, so a coarse two-byte code is
    // judged more leniently than a four-byte one. A missing path makes at() throw, which ends the
    // test instead of comparing with a default.
    void expect(const std::string& path, double value) const {
        EXPECT_NEAR(std::stod(_found.at(path).value), value, _found.at(path).step) << path;
    }
    // The reader gives text and binary values as hex, so the comparison is made on bytes and also
    // works for file contents.
    void expect(const std::string& path, const std::string& text) const {
        EXPECT_EQ(test::fromHex(_found.at(path).value), test::Bytes(text.begin(), text.end()));
    }
    // Compares a whole kinematic pack, whose fields have no tags and are named by their byte
    // offset. Fields that the pack reports as unset must be absent from the findings too, so a
    // pack that writes too much fails as well as one that writes too little.
    template <class Pack>
    void expectPack(const std::string& path, const Pack& pack) const {
        unsigned int offset = 0;
        for (unsigned int field = 0; field < Pack::MAX_FIELDS; ++field) {
            const std::string place = path + "." + std::to_string(offset);
            double value = 0;
            const bool isSet = pack.getValue(value, static_cast<typename Pack::FieldEnum>(field));
            EXPECT_EQ(_found.contains(place), isSet) << place;
            if (isSet) expect(place, value);
            // The first two fields of a Location take four bytes and the others two, so its fields
            // start at 0, 4, 8, 10 and so on. Other packs use two bytes throughout: 0, 2, 4. The
            // offset must advance for unset fields as well, or later names would shift.
            offset += std::is_same_v<Pack, Location> && field < 2 ? 4 : 2;
        }
    }

private:
    struct Finding {
        std::string value;
        double step = 0;
    };

    std::map<std::string, Finding> _found;
};

const Location kPlace(43.1, -110.7, 10000, 300, 200, 100, 0.75, -0.5, 0.25);
// Gives three of the nine values that kPlace has, so expectPack() also meets a pack that ends
// early.
const Location kCorner(-12.5, 179.9, -20);
const Velocity kVelocity(300, -200, 100, 30, 20, 10, 0.7, 0.5, -0.2);
const Acceleration kAcceleration(-3, 2, 1, 0.3, 0.2, 0.1);

// Fills the part that VTarget and VTrackItem share through TargetPack. A failed ASSERT leaves this
// function only; the calling test goes on with a half-filled target.
void describe(TargetPack& target) {
    VMask mask;
    VObject object;
    VFeature feature;
    VChip chip;
    Buffer file;
    // These 200 bytes are no real picture, which is enough because the file is passed through as
    // it is. Being longer than 127 bytes, it needs the long form of a BER length.
    file.write(std::string(200, 'f'));
    // The three points need one, two and three bytes, so the entries of the series differ in
    // length.
    ASSERT_TRUE(mask.setPolygon({1, 300, 70000}));
    // A run is a first pixel number and a length. The length 200 is above 127 and so needs more
    // than one byte in BER form.
    ASSERT_TRUE(mask.setBitMask({{5, 200}, {900, 3}}));
    ASSERT_TRUE(object.setOntologyURI("ontology"));
    ASSERT_TRUE(object.setClassName("truck"));
    ASSERT_TRUE(feature.setSchemaURI("schema"));
    ASSERT_TRUE(feature.setFeature("wheels"));
    ASSERT_TRUE(chip.setImageURI("chip"));
    ASSERT_TRUE(chip.setEncodedImage(file, VChip::PNG));
    // Replaces the number 1 that the callers set before. 200 is above 127 and takes two bytes in
    // its seven-bit groups.
    ASSERT_TRUE(target.setTargetIDNumber(200));
    ASSERT_TRUE(target.setWAMIFPAIndex(2, 3));
    ASSERT_TRUE(target.setTargetLocation(kPlace));
    ASSERT_TRUE(target.setTargetBoundary({kCorner, kPlace}));
    ASSERT_TRUE(target.setVMask(mask));
    ASSERT_TRUE(target.setVObject(object));
    ASSERT_TRUE(target.setVFeature(feature));
    ASSERT_TRUE(target.setVChip(chip));
}

// The shared parts 101 to 105 have the same tags in both kinds of target, but location, boundary
// and array index do not, so the caller passes these three. The paths start with 101.1, the second
// entry of the series, because indexes count from 0. Callers must therefore add one other target
// before the described one.
void expectDescription(const Findings& found, const std::string& location,
                       const std::string& boundary, const std::string& arrayIndex) {
    found.expect("101.1.0", 200);
    found.expectPack("101.1." + location, kPlace);
    found.expectPack("101.1." + boundary + ".0", kCorner);
    found.expectPack("101.1." + boundary + ".1", kPlace);
    // The two indexes 2 and 3 share one number, the first in the high byte: 2 * 256 + 3 = 0x0203.
    found.expect("101.1." + arrayIndex, 0x0203);
    found.expect("101.1.101.1.2", 70000);
    found.expect("101.1.101.2.0.length", 200);
    found.expect("101.1.101.2.1.start", 900);
    found.expect("101.1.102.1", "ontology");
    found.expect("101.1.102.2", "truck");
    found.expect("101.1.103.1", "schema");
    found.expect("101.1.103.2", "wheels");
    found.expect("101.1.105.1", "png");
    found.expect("101.1.105.2", "chip");
    found.expect("101.1.105.3", std::string(200, 'f'));
}

/// Decodes every level of the set, copies it and builds it anew; then does so with damaged sets.
template <class Set, class Pack>
void expectRebuilt(const klv::LocalSet& valid, unsigned int (Set::*count)() const,
                   bool (Set::*get)(Pack&, unsigned int) const, bool (Set::*add)(const Pack&)) {
    // Takes the set through decode, copy and encode and returns the resulting bytes. The results
    // of update(), add and encode() are ignored on purpose of the damaged input, where a refusal
    // is a proper outcome; for the valid set the byte comparison below reveals any failure.
    const auto rebuild = [&](const klv::LocalSet& received) {
        Set decoded, rebuilt;
        Pack pack, twin;
        VMask mask;
        Rectangle region;
        decoded.update(received);
        decoded.copy(rebuilt);
        // The copy already holds the targets. Without emptying the series, the loop would add them
        // a second time. Tag 101 is the series in VMTIData and in VTrack, which is why a plain
        // cast serves both.
        rebuilt.clear(static_cast<typename Set::LocalDataSetTagEnum>(101));
        for (unsigned int index = 0; index < (decoded.*count)(); ++index) {
            if ((decoded.*get)(pack, index) && pack.copy(twin)) (rebuilt.*add)(twin);
            // The region is not checked. The call sends damaged runs through the pixel arithmetic,
            // where a number may lie far outside the 640 by 480 frame.
            if (pack.getVMask(mask)) mask.getBitMaskROI(region, Size(640, 480));
        }
        klv::LocalSet sent;
        rebuilt.encode(sent);
        return codecs::toBytes(sent.getBytes());
    };
    // Undamaged bytes must come back exactly, including item order, lengths and checksum.
    EXPECT_EQ(rebuild(valid), codecs::toBytes(valid.getBytes()));

    test::Mutator mutator(27);
    for (int round = 0; round < 3000; ++round) {
        klv::LocalSet damaged;
        // Each round starts from the valid bytes, so damage does not pile up. The key stays
        // intact, or update() would refuse the set before looking at its items.
        ASSERT_TRUE(damaged.set(valid.getKey(), mutator.mutate(valid.getBytes())));
        // The result is dropped: a damaged set has no defined outcome except that decoding and
        // encoding must come to an end without a crash.
        rebuild(damaged);
    }
}

TEST(EveryItem, NestedInVMTIData) {
    VTracker tracker;
    ASSERT_TRUE(tracker.setBoundingBox({kPlace}));
    ASSERT_TRUE(tracker.setLocus({kCorner, kCorner, kPlace}));
    ASSERT_TRUE(tracker.setVelocity(kVelocity));
    ASSERT_TRUE(tracker.setAcceleration(kAcceleration));
    VTarget target;
    VMTIData data;
    // The first target has nothing but its number. The described one thus becomes entry 1, as
    // expectDescription() requires.
    ASSERT_TRUE(target.setTargetIDNumber(1));
    ASSERT_TRUE(data.addVTarget(target));
    describe(target);
    ASSERT_TRUE(target.setTargetLocationLatitudeOffset(-0.02));
    ASSERT_TRUE(target.setTargetElevation(500));
    ASSERT_TRUE(target.setVTracker(tracker));
    ASSERT_TRUE(data.addVTarget(target));
    ASSERT_TRUE(data.setVMTISensorHorizontalFOV(1.5));

    // The values found must agree whichever of the two version numbers the set declares.
    for (const unsigned short edition : {3, 4}) {
        klv::LocalSet set;
        ASSERT_TRUE(data.setVMTILDSVersionNumber(edition));
        ASSERT_TRUE(data.encode(set));
        const Findings found(set);
        expectDescription(found, "17", "18", "21");
        found.expect("11", 1.5);
        found.expect("101.1.10", -0.02);
        found.expect("101.1.12", 500);
        found.expectPack("101.1.104.5.0", kPlace);
        // No setter supplied this number. The encoder counts the three locus points itself.
        found.expect("101.1.104.8", 3);
        // The second point equals the first, so this also shows that duplicates in a locus are
        // kept.
        found.expectPack("101.1.104.9.1", kCorner);
        found.expectPack("101.1.104.10", kVelocity);
        found.expectPack("101.1.104.11", kAcceleration);
        expectRebuilt(set, &VMTIData::getNumberOfVTargets, &VMTIData::getVTarget,
                      &VMTIData::addVTarget);
    }
}

TEST(EveryItem, NestedInVTrack) {
    VTrackItem item;
    VTrack track;
    UUID id, receivedId;
    // The bytes 30 to 39 and 61 to 66 are the ASCII characters 0 to 9 and a to f, so the
    // identifier can be looked up below as the text "0123456789abcdef".
    ASSERT_TRUE(id.set("30313233-3435-3637-3839-616263646566"));
    ASSERT_TRUE(track.setTrackID(id));
    ASSERT_TRUE(track.setTrackBoundingBox({kCorner, kPlace}));
    ASSERT_TRUE(item.setTargetIDNumber(1));
    ASSERT_TRUE(track.addVTrackItem(item));
    describe(item);
    ASSERT_TRUE(item.setVelocity(kVelocity));
    ASSERT_TRUE(item.setAcceleration(kAcceleration));
    ASSERT_TRUE(item.setSensorVerticalFOV(1.5));
    ASSERT_TRUE(track.addVTrackItem(item));

    for (const unsigned short edition : {3, 4}) {
        klv::LocalSet set;
        ASSERT_TRUE(track.setVMTILDSVersionNumber(edition));
        ASSERT_TRUE(track.encode(set));
        const Findings found(set);
        // The same description as in VMTIData, but location, boundary and array index have the
        // tags 13, 14 and 17 in a VTrackItem.
        expectDescription(found, "13", "14", "17");
        found.expect("3", "0123456789abcdef");
        found.expectPack("7.1", kPlace);
        found.expectPack("101.1.15", kVelocity);
        found.expectPack("101.1.16", kAcceleration);
        found.expect("101.1.23", 1.5);
        expectRebuilt(set, &VTrack::getNumberOfVTrackItems, &VTrack::getVTrackItem,
                      &VTrack::addVTrackItem);
        // Overwrites the track with its own decoded form, so the second round encodes a track that
        // has already been through the wire once.
        EXPECT_TRUE(track.update(set));
        EXPECT_TRUE(track.getTrackID(receivedId));
        EXPECT_EQ(receivedId, id);
    }
}

}  // namespace
}  // namespace quarnel::misb
