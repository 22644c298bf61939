/*
 * Checks whether the raw bytes of a field hold permitted text, so that a caller can refuse the
 * field before using its value. A check typically wraps the bytes and their count in a view, then
 * tests it against a set of characters or against patterns whose parts follow one another, with
 * bars between alternatives. Where the layout alone is too loose, the numeric value is compared
 * with a limit as well. The last few checks take a position in place of a count and move it on
 * past what they accept, so that a caller can walk through a longer text.
 */
#include <algorithm>

#include "core/src/nitf/fields/Patterns.h"
#include "quarnel/base/StringUtilities.h"
#include "quarnel/nitf/Parser.h"

namespace quarnel::nitf {
namespace {

using namespace patterns;

constexpr std::string_view kDigits = "0123456789";
constexpr std::string_view kCapitals = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";

// The date and time parts admit hyphens in places where a digit could stand. Each part is a
// separate pattern, so its alternatives stay its own when several parts are joined.
constexpr std::string_view kYear = "????";
// 00 and 13 are both refused: after 0 comes 1 to 9 or a hyphen, and after 1 comes 0, 1, 2 or a
// hyphen.
constexpr std::string_view kMonth = "[0-][123456789-]|1[012-]";
// The day is not compared with the month, so 31 passes beside any month and 20230231 counts as a
// date.
constexpr std::string_view kDay = "[0-][123456789-]|[12]?|3[01-]";
// After a 2 the second character stops at 3, so 23 passes and 24 does not.
constexpr std::string_view kHours = "[01]?|[2-][0123-]";
// Serves for minutes and seconds alike. The first character stops at 5, so 59 is the greatest
// value and a leap second written as 60 is refused.
constexpr std::string_view kSixty = "[012345-]?";
// Whole degrees from 00 to 89. The pole itself, 90, does not fit.
constexpr std::string_view kLatitude = "[012345678]#";
// Whole degrees from 000 to 179. 180 fits neither alternative.
constexpr std::string_view kLongitude = "0##|1[01234567]#";

std::string_view withoutSign(std::string_view text) {
    return text.substr(signLength(text));
}

// One period at most and none required: 125 and 12.5 pass, 1.2.3 does not.
bool isDecimal(std::string_view text) {
    return consistsOf(text, "0123456789.") && std::ranges::count(text, '.') <= 1;
}

// The width must be exact, so a run of spaces of another length is not a blank field.
bool isBlank(std::string_view text, unsigned int width) {
    return text.size() == width && consistsOf(text, " ");
}

// Moves the position by the number of characters that passed, on failure too: if one of two passes
// at position 4, the result is false and the position becomes 5. There is no count to check
// against, so the caller must ensure that `width` bytes can be read from the position.
bool advanceOver(const unsigned char* text, unsigned int& position, unsigned int width,
                 std::string_view pattern) {
    const unsigned int passed = countPassing(view(text + position, width), pattern);
    position += passed;
    return passed == width;
}

}  // namespace

// Printable ASCII, from the space to the tilde. A count of zero passes, because no byte breaks the
// rule.
bool Parser::isBCS_A(unsigned char* text, unsigned int count) {
    return std::all_of(text, text + count, [](unsigned char c) { return c >= 0x20 && c <= 0x7E; });
}

bool Parser::isBCS_N_POS_INT(unsigned char* text, unsigned int count) {
    return consistsOf(view(text, count), kDigits);
}

// The sign is optional: +12 and 12 both pass, since only what follows the sign has to be digits.
bool Parser::isBCS_N_POS_INT_Sign(unsigned char* text, unsigned int count) {
    return consistsOf(withoutSign(view(text, count)), kDigits);
}

// 007 passes and 000 does not.
bool Parser::isBCS_N_POS_INT_NotAllZeros(unsigned char* text, unsigned int count) {
    return isBCS_N_POS_INT(text, count) && !isAllZeros(text, count);
}

bool Parser::isBCS_N_POS_INT_OrPeriod(unsigned char* text, unsigned int count) {
    return isDecimal(view(text, count));
}

// Zero is found by value and not by its digits, so 0, 0.0 and 00.00 are all refused.
bool Parser::isBCS_N_POS_INT_OrPeriodNotZero(unsigned char* text, unsigned int count) {
    const std::string_view field = view(text, count);
    return isDecimal(field) && leadingReal(field) > 0;
}

bool Parser::isBCS_N_POS_INT_OrPeriodSign(unsigned char* text, unsigned int count) {
    return isDecimal(withoutSign(view(text, count)));
}

bool Parser::isAtoZ(unsigned char* text, unsigned int count) {
    return consistsOf(view(text, count), kCapitals);
}

// The field must be wholly letters or wholly spaces. Letters padded with spaces, such as "AB ",
// fail both checks.
bool Parser::isAtoZOrSpaces(unsigned char* text, unsigned int count) {
    return isAtoZ(text, count) || isAllSpaces(text, count);
}

// Capital letters only: 1AF passes and 1af does not.
bool Parser::isAsciiRepresentationOfHex(unsigned char* text, unsigned int count) {
    return consistsOf(view(text, count), "0123456789ABCDEF");
}

bool Parser::isAllSpaces(unsigned char* text, unsigned int count) {
    return consistsOf(view(text, count), " ");
}

bool Parser::isAllMinus(unsigned char* text, unsigned int count) {
    return consistsOf(view(text, count), "-");
}

bool Parser::isAllZeros(unsigned char* text, unsigned int count) {
    return consistsOf(view(text, count), "0");
}

bool Parser::isYorN(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"[YN]"});
}

bool Parser::isGorC(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"[GC]"});
}

bool Parser::isZeroOrOne(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"[01]"});
}

bool Parser::isZeroToTwo(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"[012]"});
}

bool Parser::isOneToThree(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"[123]"});
}

bool Parser::isSpaceZeroOrOne(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"[ 01]"});
}

bool Parser::isUnitOfElevation(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"[ fm]"});
}

bool Parser::isSpacingUnits(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"[fmru]"});
}

bool Parser::isElevationDatum(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"HAE|MSL|AGL"});
}

bool Parser::isLengthUnit(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"SI|EE"});
}

bool Parser::isAngularUnit(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"DEG|RAD|SMC"});
}

// INT is compared untrimmed, while the shorter codes may be padded with spaces, so "SI " and "B  "
// pass.
bool Parser::isPixelValueType(unsigned char* text, unsigned int count) {
    const std::string_view field = view(text, count);
    const std::string trimmed = StringUtilities::trim(std::string(field));
    return field == "INT" || trimmed == "SI" || matches(trimmed, {"[RCBU]"});
}

bool Parser::isCCYYMMDD(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {kYear, kMonth, kDay});
}

// Blank means exactly the width of a date. Any other run of spaces goes on to the date check,
// which refuses it.
bool Parser::isCCYYMMDDOrSpaces(unsigned char* text, unsigned int count) {
    return isBlank(view(text, count), CCYYMMDD_LENGTH) || isCCYYMMDD(text, count);
}

bool Parser::isCCYYMMDDhhmmss(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {kYear, kMonth, kDay, kHours, kSixty, kSixty});
}

bool Parser::isCCYYMMDDhhmmOrSpaces(unsigned char* text, unsigned int count) {
    const std::string_view field = view(text, count);
    return isBlank(field, CCYYMMDDHHMM_LENGTH) ||
           matches(field, {kYear, kMonth, kDay, kHours, kSixty});
}

// A hyphen may stand in place of the period, so that a time with unknown parts can be written with
// hyphens throughout.
bool Parser::isHHMMSS_sss(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {kHours, kSixty, kSixty, "[.-]???"});
}

bool Parser::isHHMMSS_sssOrSpaces(unsigned char* text, unsigned int count) {
    return isBlank(view(text, count), HHMMSS_SSS_LENGTH) || isHHMMSS_sss(text, count);
}

// A field of hyphens stands for no value. Otherwise the number must stay below the 86400 seconds
// of one day, so 86399.9 passes and 86400 does not.
bool Parser::isSeconds(unsigned char* text, unsigned int count) {
    const std::string_view field = view(text, count);
    return isAllMinus(text, count) || (isDecimal(field) && leadingReal(field) < 86400);
}

bool Parser::isLatitudeLongitude(unsigned char* text, unsigned int count) {
    return isLatitudeLongitudeDecimal(text, count) ||
           isLatitudeLongitudeDegreesMinutesSeconds(text, count);
}

// Both notations fill 25 characters, hence the width of the blank: 12 + 13 in decimal degrees
// (sign, degrees, period, eight decimals) and 12 + 13 in degrees, minutes and seconds with four
// decimals and a letter.
bool Parser::isLatitudeLongitudeOrSpaces(unsigned char* text, unsigned int count) {
    return isBlank(view(text, count), 25) || isLatitudeLongitude(text, count);
}

bool Parser::isLatitudeLongitudeDecimal(unsigned char* text, unsigned int count) {
    return matches(view(text, count),
                   {"[+-]", kLatitude, ".########[+-]", kLongitude, ".########"});
}

bool Parser::isLatitudeLongitudeDegreesMinutesSeconds(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {kLatitude, kSixty, kSixty, ".####[NS]", kLongitude, kSixty,
                                       kSixty, ".####[EW]"});
}

// The width is 11: two digits of latitude, two of minutes and a letter, then three of longitude,
// two of minutes and a letter.
bool Parser::isLatitudeLongitudeDegreesMinutesOrSpaces(unsigned char* text, unsigned int count) {
    const std::string_view field = view(text, count);
    return isBlank(field, 11) ||
           matches(field, {kLatitude, kSixty, "[NS]", kLongitude, kSixty, "[EW]"});
}

bool Parser::isLocationAccuracy(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"###.##|######"});
}

// Spaces, or a signed number from -01000 to +30000. Each end has its own alternative, because a
// pattern for its leading digits would also admit values beyond it, such as -01001 or +30001.
bool Parser::isElevation(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"      |-01000|-00###|+[012]####|+30000"});
}

// The pattern alone would let 199.000 through, so the value is held to 180 as well. 180.000 still
// passes.
bool Parser::isMapAngle(unsigned char* text, unsigned int count) {
    const std::string_view field = view(text, count);
    return isBlank(field, 7) || (matches(field, {"[01]**.***"}) && leadingReal(field) <= 180);
}

// Seven characters in one of two layouts: four decimals for values below 100, or two decimals for
// values below 10000. Seven zeros need an alternative of their own because they have no period.
bool Parser::isSpacing(unsigned char* text, unsigned int count) {
    const std::string_view field = view(text, count);
    // A field in the first layout is decided here and does not go on to the second.
    if (matches(field, {"#*.****"})) return leadingReal(field) < 100;
    return matches(field, {"#***.**|0000000"}) && leadingReal(field) < 10000;
}

// 999.99 is accepted by its text because it lies outside the range that the other values must
// keep, above 0 and below 900.
bool Parser::isFocalLength(unsigned char* text, unsigned int count) {
    const std::string_view field = view(text, count);
    const double length = leadingReal(field);
    return field == "999.99" || (matches(field, {"###.**"}) && length > 0 && length < 900);
}

// Six spaces, six digits, or three zeros followed by hexadecimal characters. Letters are possible
// only after the three zeros, so 1001AF is refused.
bool Parser::isSensorVendorSerialNumber(unsigned char* text, unsigned int count) {
    const std::string_view field = view(text, count);
    return matches(field, {"      |######"}) ||
           (matches(field, {"000***"}) && isAsciiRepresentationOfHex(text, count));
}

// The lower limit refuses versions such as 0000.99, which fit the layout.
bool Parser::isSoftwareVersion(unsigned char* text, unsigned int count) {
    const std::string_view field = view(text, count);
    return matches(field, {"####.**"}) && leadingReal(field) >= 1 && leadingReal(field) < 10000;
}

// Judges the first two characters only. The count is tested first, so that two bytes are there to
// be read. 07 and A1 pass; 12 and A0 do not.
bool Parser::isFlightNumber(unsigned char* text, unsigned int count) {
    return count >= 2 && (matches(view(text, 2), {"0#"}) ||
                          (isAtoZ(text, 1) && isBCS_N_POS_INT_NotAllZeros(text + 1, 1)));
}

bool Parser::isBCS_N_POS_INT_OrMinusOne(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"##|-1"});
}

bool Parser::isTileColumnNumber(unsigned char* text, unsigned int count) {
    return isPosIntInRange(text, count, 99);
}

bool Parser::isBitDepth(unsigned char* text, unsigned int count) {
    return isPosIntInRange(text, count, 64);
}

// Compares the value and not the text, so 1 and 001 both pass. If no number can be read, the empty
// optional is unequal to 1 and the result is false.
bool Parser::isOne(unsigned char* text, unsigned int count) {
    return leadingUnsigned(view(text, count)) == 1U;
}

// The permitted values have gaps: 07, 08 and 12 pass, but 09 and 11 do not. The field must have
// exactly two characters, so 7 on its own is refused.
bool Parser::isDataMappingID(unsigned char* text, unsigned int count) {
    const std::optional<unsigned int> id = leadingUnsigned(view(text, count));
    return count == 2 && id && (*id == 0 || *id == 7 || *id == 8 || (*id >= 12 && *id <= 64));
}

// A full turn is written as zero: 359.9999 is the greatest angle that passes and 360.0000 is
// refused.
bool Parser::isRotationAngle(unsigned char* text, unsigned int count) {
    const std::string_view field = view(text, count);
    return matches(field, {"###.****"}) && leadingReal(field) < 360;
}

bool Parser::isMagnification(unsigned char* text, unsigned int count) {
    const std::string_view field = view(text, count);
    return matches(field, {"##.****"}) && leadingReal(field) < 100;
}

bool Parser::isDraMultiplier(unsigned char* text, unsigned int count) {
    return matches(view(text, count), {"###.###"});
}

// The sign is compulsory here, unlike in isBCS_N_POS_INT_Sign, which is called only to check the
// digits after it.
bool Parser::isDraSubtractor(unsigned char* text, unsigned int count) {
    return signLength(view(text, count)) == 1 && isBCS_N_POS_INT_Sign(text, count);
}

bool Parser::isDetectionRate(unsigned char* text, unsigned int count) {
    const std::string_view field = view(text, count);
    return isDecimal(field) && leadingReal(field) < 100;
}

// The range begins at 1, so the 0 that replaces an unreadable number is refused just as a written
// 0 is. The digit check covers the whole field, not only the number at its start. With a maximum
// of 64, 01 and 64 pass while 00 and 65 do not.
bool Parser::isPosIntInRange(unsigned char* text, unsigned int count, unsigned int maximum) {
    const unsigned int value = leadingUnsigned(view(text, count)).value_or(0);
    return isBCS_N_POS_INT(text, count) && value >= 1 && value <= maximum;
}

bool Parser::isDegreesLatitude(unsigned char* text, unsigned int& position) {
    return advanceOver(text, position, 2, kLatitude);
}

bool Parser::isDegreesLongitude(unsigned char* text, unsigned int& position) {
    return advanceOver(text, position, 3, kLongitude);
}

bool Parser::isMinutesOrSeconds(unsigned char* text, unsigned int& position) {
    return advanceOver(text, position, 2, kSixty);
}

// The second call starts where the first one left the position. If the minutes fail, the seconds
// are not tried; if both pass, the position has moved by four.
bool Parser::isMinutesThenSeconds(unsigned char* text, unsigned int& position) {
    return isMinutesOrSeconds(text, position) && isMinutesOrSeconds(text, position);
}

bool Parser::isHours(unsigned char* text, unsigned int& position) {
    if (!matches(view(text, 2), {kHours})) return false;
    position += 2;
    return true;
}

}  // namespace quarnel::nitf
