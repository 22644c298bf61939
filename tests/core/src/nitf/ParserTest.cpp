/*
 * Checks how Parser judges, trims, pads and moves text fields of a given width. One table runs the
 * validators over texts they must take or refuse. The other tests follow the state that callers
 * pass by reference from call to call: a position within a text, or a pointer with a byte count.
 * The expected values therefore depend on the calls made before them.
 */
#include "quarnel/nitf/Parser.h"

#include <gtest/gtest.h>

#include <vector>

namespace quarnel::nitf {
namespace {

// The pointer leads into the string's own storage, so the string must outlive it and keep its
// length meanwhile.
unsigned char* start(std::string& text) {
    return reinterpret_cast<unsigned char*>(text.data());
}

TEST(Parser, ValidatorsDrawTheirLines) {
    using P = Parser;
    // Many texts sit right at a limit: isElevation takes -01000 and +30000 but not -01001 or
    // +30001, and isSeconds takes 86399.9 but not 86400. When a limit moves, both lists need a new
    // neighbour.
    const struct {
        Parser::Validator validator;
        std::vector<std::string> accepted;
        std::vector<std::string> refused;
    } cases[] = {
        {P::isBCS_A, {"", " ~"}, {"\x7F", "\x1F", "\xE9"}},
        {P::isBCS_N_POS_INT_Sign, {"+", "-12", "7"}, {"1-", "+-1", "1.0"}},
        {P::isBCS_N_POS_INT_NotAllZeros, {"010"}, {"", "000", "0a1"}},
        {P::isBCS_N_POS_INT_OrMinusOne, {"-1", "07"}, {"-2", "7", "007"}},
        {P::isBCS_N_POS_INT_OrPeriodNotZero, {"0.01", "5."}, {"0.00", ".", "1.2.", "+1"}},
        {P::isBCS_N_POS_INT_OrPeriodSign, {"-", "+1.5"}, {"1..5", "1e5"}},
        {P::isAtoZOrSpaces, {"US", "  "}, {"U ", "us"}},
        {P::isAsciiRepresentationOfHex, {"09AF"}, {"af", "G"}},
        {P::isAngularUnit, {"DEG", "SMC"}, {"DAD", "DE", "DEGS"}},
        {P::isPixelValueType, {"INT", "SI ", "R  ", " U"}, {"INT ", "   ", "RC "}},
        {P::isCCYYMMDD,
         {"2020----", "20201231", "2020-230"},
         {"20202001", "20201301", "20200132", "20200001", "20200100", "2020011"}},
        {P::isCCYYMMDDhhmmOrSpaces, {"            ", "202001012359"}, {"  ", "202001012360"}},
        {P::isHHMMSS_sssOrSpaces,
         {"235959.999", "------.---", "2-0000-000", "          "},
         {"240000.000", "-40000.000", "3-0000.000", "120000,000"}},
        {P::isSeconds, {"", "---", "86399.9"}, {"86400", "-1", "."}},
        {P::isLatitudeLongitude,
         {"+89.99999999-179.99999999", "8959--.0000S1795959.9999W"},
         {"+90.00000000+000.00000000", "+00.00000000+180.00000000", "006000.0000N0000000.0000E"}},
        {P::isLatitudeLongitudeDegreesMinutesOrSpaces,
         {"4530N12215W"},
         {"4530E12215W", "9000N00000E"}},
        {P::isLocationAccuracy, {"001.50", "000000"}, {"01.500"}},
        {P::isElevation,
         {"+29999", "+30000", "-01000", "-00999", "      "},
         {"+30001", "-01001", "000000"}},
        {P::isMapAngle, {"180.000", "000.000", "       "}, {"180.001", "200.000", "18.0000"}},
        {P::isSpacing, {"99.9999", "9999.99", "0000000"}, {"0000001", "999.999", "-1.0000"}},
        {P::isFocalLength, {"999.99", "899.99"}, {"900.00", "000.00", "12.345"}},
        {P::isSensorVendorSerialNumber, {"123456", "000A1F", "      "}, {"100A1F", "000a1f"}},
        {P::isSoftwareVersion, {"0001.00"}, {"0000.99", "001.000"}},
        {P::isFlightNumber, {"00", "Z9"}, {"A0", "10"}},
        {P::isBitDepth, {"01", "64"}, {"00", "65", " 8"}},
        {P::isOne, {"01", " 1", "1x"}, {"02", "  "}},
        {P::isDataMappingID, {"00", "07", "08", "12", "64"}, {"01", "06", "09", "11", "65", "7"}},
        {P::isRotationAngle, {"359.9999"}, {"360.0000", "35.99999"}},
        {P::isMagnification, {"99.9999"}, {"100.000"}},
        {P::isDraSubtractor, {"+0000", "-"}, {"", "00000"}},
        {P::isDetectionRate, {"99.9"}, {"", ".", "100"}},
    };
    for (const auto& [validator, accepted, refused] : cases) {
        // The loop copies the text because start() needs one that may be changed.
        for (std::string text : accepted) EXPECT_TRUE(validator(start(text), text.size())) << text;
        for (std::string text : refused) EXPECT_FALSE(validator(start(text), text.size())) << text;
    }
}

// In 181 the 1 passes and the 8 is refused, as longitudes end below 180, so the position stops at
// 1. From there 81 is a latitude and 23 an hour, which leads to 5. Started again at 4, 30 passes
// as minutes and the 6 fails as tens of seconds, at position 6.
TEST(Parser, PiecesAdvanceOverWhatPasses) {
    std::string text = "18123060";
    unsigned int position = 0;
    EXPECT_FALSE(Parser::isDegreesLongitude(start(text), position));
    EXPECT_EQ(position, 1U);
    EXPECT_TRUE(Parser::isDegreesLatitude(start(text), position));
    EXPECT_TRUE(Parser::isHours(start(text), position));
    EXPECT_EQ(position, 5U);
    EXPECT_FALSE(Parser::isMinutesThenSeconds(start(text), position = 4));
    EXPECT_EQ(position, 6U);
}

TEST(Parser, ZerosGoAfterTheSign) {
    EXPECT_EQ(Parser::trimLeadingZerosSign("-0012"), "-12");
    EXPECT_EQ(Parser::trimLeadingZerosSign("000"), "");
    // The pair is copied, since the padding is done in place. A text already longer than 5 is left
    // alone.
    for (auto [text, filled] : {std::pair<std::string, std::string>{"-12", "-0012"},
                                {"", "00000"},
                                {"123456", "123456"}}) {
        Parser::prependZerosSign(text, 5);
        EXPECT_EQ(text, filled);
    }
}

TEST(Parser, MovesOnlyFieldsThatFit) {
    std::string area(6, '.');
    unsigned char* next = start(area);
    unsigned int count = 0;
    // 1234 needs more than 3 digits, 8 exceeds the maximum of 7, and "a" isn't 2 long. None of
    // them may move next, or 007 wouldn't land at the front.
    EXPECT_FALSE(Parser::serialize(1234, 99999, 3, next, count));
    EXPECT_FALSE(Parser::serialize(8, 7, 3, next, count));
    EXPECT_FALSE(Parser::serialize("a", next, 2, count));
    EXPECT_TRUE(Parser::serialize(7, 7, 3, next, count));
    EXPECT_TRUE(Parser::serialize("ab", next, 2, count));
    EXPECT_EQ(area, "007ab.");

    next = start(area);
    unsigned int value = 0;
    std::string field;
    EXPECT_FALSE(Parser::deserialize(value, 6, 3, next, count));
    EXPECT_TRUE(Parser::deserialize(value, 7, 3, next, count));
    EXPECT_EQ(value, 7U);
    // A refused letter is still consumed and kept in field. Then b alone is left, too little for a
    // field of 2, which leaves field as it was and count at 0.
    EXPECT_FALSE(Parser::validateField(next, 1, Parser::isAtoZ, count, field));
    EXPECT_FALSE(Parser::validateField(next, 2, Parser::isBCS_A, count, field));
    EXPECT_EQ(field, "a");
    EXPECT_EQ(count, 0U);
}

}  // namespace
}  // namespace quarnel::nitf
