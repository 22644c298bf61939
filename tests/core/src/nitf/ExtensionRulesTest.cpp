// What the extensions accept, keep and refuse.

#include "quarnel/base/Logger.h"
#include "quarnel/nitf/BLOCKA.h"
#include "quarnel/nitf/ICHIPB.h"
#include "quarnel/nitf/RELCCA.h"
#include "tests/core/src/nitf/Support.h"
#include "tests/core/src/nitf/TextFields.h"
#include "tests/support/Mutator.h"

namespace quarnel::nitf {
namespace {

using testing::HasSubstr;

// Probes the NITF extensions at their edges: what parsers and setters turn down, what the object
// holds afterwards and whether it can still be written. Tests usually take a sound record from
// dataOf(), change some characters or a field, pass the result to parse() or set() and compare
// dataOf() again. The fixture diverts the log into a string, so that the reason for a refusal can
// be checked too. Extensions differ in what a refusal leaves behind, so an expectation for one
// type does not carry over to another.
class ExtensionRules : public testing::Test {
protected:
    ExtensionRules() { Logger::setStream(&_log); }
    // The logger must let go of _log here, because the member is destroyed right after this body.
    ~ExtensionRules() override { Logger::setStream(nullptr); }

    std::string logged() const { return _log.str(); }

private:
    std::ostringstream _log;
};

// The length counts 11 characters of tag and length field besides the data: 99988 + 11 = 99999,
// the largest number five digits hold. One more character is refused, as is empty data, and the
// final length shows that the earlier data is still there.
TEST_F(ExtensionRules, PlainOnesKeepTheirDataWhenRefusing) {
    TaggedRecordExtension extension("TOOLONG");
    EXPECT_EQ(extension.getIdentifier(), "TOOLON");
    EXPECT_FALSE(extension.isValid());
    EXPECT_TRUE(parse(extension, std::string(99988, 'x')));
    EXPECT_FALSE(parse(extension, std::string(99989, 'y')));
    EXPECT_FALSE(parse(extension, ""));
    EXPECT_EQ(extension.getLength(), 99999U);
}

// Month 13 makes the setter return false, yet the first eight characters are stored; the
// four-character date is refused without replacing them. The extension stays writable, and set()
// likewise reports failure but takes over the fields.
TEST_F(ExtensionRules, SettersStoreWhatTheyReject) {
    ACFTB aircraft = filled<ACFTB>();
    EXPECT_FALSE(aircraft.setProcessingDate("20201301 and more"));
    EXPECT_FALSE(aircraft.setProcessingDate("2020"));
    EXPECT_EQ(aircraft.getProcessingDate(), "20201301");
    EXPECT_TRUE(aircraft.isValid());

    ACFTB parsed;
    EXPECT_FALSE(parsed.set(aircraft));
    EXPECT_EQ(dataOf(parsed), dataOf(aircraft));
}

TEST_F(ExtensionRules, AssigningParsesOnlyTheOwnTagAndLength) {
    const std::string record = dataOf(filled<AIMIDB>());
    AIMIDB identification;
    identification = plainExtension("AIMIDA", record);
    identification = plainExtension("AIMIDB", record + ' ');
    EXPECT_FALSE(identification.isValid());
    identification = plainExtension("AIMIDB", record);
    EXPECT_EQ(dataOf(identification), record);
}

// With just a sensor ID the extension cannot be written, for which dataOf() gives "refused", so
// copying must not depend on a written record.
TEST_F(ExtensionRules, ACopyOfAnIncompleteOneKeepsItsTagAndFields) {
    ACFTB original;
    original.setSensorID("CAMERA");
    const ACFTB copy = original;
    ACFTB assigned = filled<ACFTB>();
    assigned = original;
    EXPECT_EQ(copy.getIdentifier(), "ACFTB ");
    EXPECT_EQ(copy.getSensorID() + assigned.getSensorID(), "CAMERACAMERA");
    EXPECT_EQ(dataOf(assigned), "refused");
}

TEST_F(ExtensionRules, BlockCornersComeInTwoForms) {
    const std::string blank = dataOf(BLOCKA());
    ASSERT_EQ(blank, "010000000001" + std::string(106, ' ') + "010.0");
    // The leading "02" differs from the default "01", so a refused parse that had taken over even
    // the first field would show when the block is written again.
    const auto with = [&](std::size_t offset, const std::string& text) {
        return ("02" + blank.substr(2)).replace(offset, text.size(), text);
    };
    // The first form adds up degrees, minutes and seconds: 45 + 12/60 + 30.5/3600 = 45.2084722. In
    // the decimal form a longitude beyond 180 is wrapped: 190 - 360 = -170.
    const struct {
        const char* text;
        double latitude, longitude;
    } accepted[] = {{"N451230.50W1221500.00", 45.2084722, -122.25},
                    {"S003000.00W0003000.00", -0.5, -0.5},
                    {"N895959.99E1795959.99", 89.9999972, 179.9999972},
                    {"+10.000000+190.000000", 10, -170}};
    for (const auto& [text, latitude, longitude] : accepted) {
        BLOCKA block;
        ASSERT_TRUE(parse(block, with(34, text))) << text;
        EXPECT_NEAR(block.getFRLCLocation().getLatitude(), latitude, 1e-7);
        EXPECT_NEAR(block.getFRLCLocation().getLongitude(), longitude, 1e-7);
    }
    BLOCKA block;
    for (const char* text :
         {"N900000.00E0000000.00", "N000060.00E0000000.00", "N006000.00E0000000.00",
          "N000000.00N0000000.00", "+95.000000+010.000000", "+45.5     +010.000000"}) {
        EXPECT_FALSE(parse(block, with(97, text))) << text;
    }
    EXPECT_FALSE(parse(block, with(12, " 45")));
    EXPECT_EQ(dataOf(block), blank);
    // Four corners of 21 characters from offset 34 end at 118, where the last five characters
    // begin. Other text is accepted there but not kept: the block writes "010.0" again.
    EXPECT_TRUE(parse(block, with(118, "other")));
    EXPECT_EQ(dataOf(block), with(0, "02"));
}

TEST_F(ExtensionRules, HistoryFlagsGovernTheirFields) {
    HISTOA history = filled<HISTOA>();
    EXPECT_EQ(history.getDataLength(), 164U);
    EXPECT_TRUE(history.setImageRotation("1"));
    // The value "2" takes the multiplier and the subtractor out of the record, 7 + 5 characters,
    // hence 164 - 12 = 152.
    EXPECT_TRUE(history.setDynamicRangeAdjustment("2"));
    EXPECT_EQ(history.getAngleOfRotation(), "271.2500");
    EXPECT_EQ(history.getDataLength(), 152U);

    EXPECT_FALSE(history.setDraMultiplier("1.00000"));
    EXPECT_EQ(history.getDynamicRangeAdjustment(), "2");
    EXPECT_TRUE(history.setDraMultiplier("001.000"));
    EXPECT_EQ(history.getDataLength(), 0U);  // The subtractor is missing.
    {
        EXPECT_TRUE(history.setDynamicRangeAdjustment("0"));
        EXPECT_TRUE(history.setDynamicRangeAdjustment("1"));
    }
    EXPECT_EQ(history.getDraMultiplier() + history.getDraSubtractor(), "000.000+0000");
}

TEST_F(ExtensionRules, HistoryHasOneEventAndNineComments) {
    HISTOA history = filled<HISTOA>();
    const std::string record = dataOf(history);
    for (int i = 0; i < 10; ++i) {
        EXPECT_EQ(history.addImageProcessingComment(std::string(80, 'c')), i < 9);
    }
    // Lowering the count to 1 discards the other eight comments, so raising it to 2 leaves one
    // missing and the history incomplete.
    EXPECT_TRUE(history.setNumberOfImageProcessingComments("1"));
    EXPECT_TRUE(history.isValid());
    EXPECT_TRUE(history.setNumberOfImageProcessingComments("2"));
    EXPECT_FALSE(history.isValid());

    // Two events are refused, but the other fields are still taken over: the history, incomplete a
    // moment ago, writes the original record again.
    EXPECT_FALSE(parse(history, std::string(record).replace(39, 2, "02")));
    EXPECT_EQ(dataOf(history), record);
}

TEST_F(ExtensionRules, ReleasabilityLists) {
    RELCCA release;
    // The nations are held but not written while the coalition has no identification. Once "X" is
    // set both appear, with their four-digit lengths in front: 0001X0003NOR.
    ASSERT_TRUE(release.setCoalitionNations("NOR"));
    ASSERT_TRUE(release.setOrganizationReleaseList("AB"));
    EXPECT_EQ(dataOf(release), "--------" + std::string(24, '0') + "0002AB");
    ASSERT_TRUE(release.setCoalitionIdentification("X"));
    const std::string record = "--------" + std::string(16, '0') + "0001X0003NOR00000002AB";
    EXPECT_EQ(dataOf(release), record);
    EXPECT_FALSE(release.setCoalitionNations(std::string(10000, 'x')));
    EXPECT_THAT(logged(),
                HasSubstr("RELCCA::setCoalitionNations() - Input exceeds maximum length"));

    RELCCA parsed;
    // Four surplus zeros are tolerated and dropped on writing; with five, the message counts the
    // whole surplus.
    EXPECT_TRUE(parse(parsed, record + "0000"));
    EXPECT_EQ(dataOf(parsed), record);
    EXPECT_FALSE(parse(parsed, record + "00000"));
    EXPECT_THAT(logged(), HasSubstr("RELCCA::update() - 5 bytes left over after parsing RELCCA"));
    for (std::size_t length = 0; length < record.size(); ++length) {
        EXPECT_FALSE(parse(parsed, record.substr(0, length))) << length;
    }
}

TEST_F(ExtensionRules, ChipsRefuseNumbersOutsideTheirFields) {
    ICHIPB chip, parsed;
    EXPECT_FALSE(chip.setScanBlockNumber(100));
    EXPECT_FALSE(chip.setFullImagePoint({}, static_cast<ICHIPB::PositionEnum>(4)));
    for (const double factor : {10000.0, std::nan("")}) {
        chip.setScaleFactor(factor);
        EXPECT_FALSE(chip.isValid());
    }
    chip.setScaleFactor(3);
    chip.setOutputProductPoint({-1.5, 0}, ICHIPB::LOWER_RIGHT);
    EXPECT_THAT(dataOf(chip), HasSubstr("-0000001.500"));
    // A negative output point can be written but not read back, and the scale factor is taken over
    // in spite of the refusal.
    EXPECT_FALSE(parsed.set(chip));
    EXPECT_EQ(parsed.getScaleFactor(), 3);
    EXPECT_THAT(logged(), HasSubstr("ICHIPB::update() - Could not validate output product fields"));
}

// Rounded to the digits of its field, -1e-9 would come out as zero with a minus sign if nothing
// removed it, and the chip's own record could not be read back.
TEST_F(ExtensionRules, NumbersThatRoundToZeroHaveNoSign) {
    ICHIPB chip, parsed;
    chip.setFullImagePoint({-1e-9, 7.5}, ICHIPB::UPPER_LEFT);
    EXPECT_TRUE(parsed.set(chip));
}

TEST_F(ExtensionRules, SensorModulesAndLimits) {
    SENSRB sensor = filled<SENSRB>();
    const std::string whole = dataOf(sensor);
    sensor.setGeneralDataFlag("N");
    sensor.setSensorArrayDataFlag("N");
    sensor.setImageFormationDataFlag("N");
    sensor.setAttitudeEulerAngles("N");
    EXPECT_FALSE(sensor.setSensorCalibrationDataFlag("Y"));
    const std::string shortest = dataOf(sensor);
    EXPECT_EQ(shortest.size(), 106U);

    for (const std::string& record :
         {replaced(shortest, "NNNN", "NNYN"), shortest + ' ', whole.substr(0, whole.size() - 1),
          replaced(shortest, "NNNN00", "NNNN01" + std::string(25, ' ') + "000")}) {
        EXPECT_FALSE(parse(sensor, record)) << record;
    }
    ASSERT_TRUE(parse(sensor, shortest));
    EXPECT_TRUE(sensor.setPointSetCount(21));
    EXPECT_TRUE(sensor.isValid());  // 106 + 21 x 79 = 1765
    // The setter accepts a count of two digits; the total length is left to isValid(), and 106 +
    // 22 x 79 = 1844 is too long.
    EXPECT_TRUE(sensor.setPointSetCount(22));
    EXPECT_FALSE(sensor.isValid());
    EXPECT_FALSE(sensor.setPointSetCount(100));
    EXPECT_FALSE(sensor.setAdditionalParameterCount(1000));
    EXPECT_TRUE(sensor.setPointSetCount(0));
    EXPECT_TRUE(sensor.setAdditionalParameterCount(1));
    EXPECT_FALSE(sensor.isValid());
}

template <class Extension>
void expectAcceptedRecordsToBeWritable(const Extension& sound) {
    const std::string record = dataOf(sound);
    test::Mutator mutator(3);
    // Damage does not add up, since a round starts from the intact record and a new extension.
    // Refusing is fine, but an accepted record must leave a valid extension.
    for (int round = 0; round < 400; ++round) {
        const test::Bytes damaged = mutator.mutate(test::Bytes(record.begin(), record.end()));
        Extension extension;
        EXPECT_TRUE(!parse(extension, {damaged.begin(), damaged.end()}) || extension.isValid());
    }
}

TEST_F(ExtensionRules, DamagedRecords) {
    SENSRB sensor = filled<SENSRB>();
    sensor.setPointSetCount(2);
    expectAcceptedRecordsToBeWritable(sensor);
    expectAcceptedRecordsToBeWritable(filled<ACFTB>());
    expectAcceptedRecordsToBeWritable(filled<HISTOA>());
    expectAcceptedRecordsToBeWritable(BLOCKA());
    expectAcceptedRecordsToBeWritable(ICHIPB());
    expectAcceptedRecordsToBeWritable(RELCCA());
}

}  // namespace
}  // namespace quarnel::nitf
