#pragma once

#include <string>

#include "quarnel/Export.h"

namespace quarnel::nitf {

/// The validators of NITF's fixed-width fields, and the moving of such fields to and from a byte
/// area. A validator of a form with a fixed width refuses any other `count`. Nothing here keeps
/// state, logs or throws.
class QUARNEL_API Parser {
public:
    using Validator = bool (*)(unsigned char* text, unsigned int count);

    static constexpr unsigned int CCYYMMDD_LENGTH = 8;
    static constexpr unsigned int CCYYMMDDHHMM_LENGTH = 12;
    static constexpr unsigned int CCYYMMDDHHMMSS_LENGTH = 14;
    static constexpr unsigned int HHMMSS_SSS_LENGTH = 10;

    /// "-0012" gives "-12", and "000" an empty text.
    static std::string trimLeadingZerosSign(const std::string& text);
    /// "-12" becomes "-0012" for a width of 5. A longer text is not cut.
    static void prependZerosSign(std::string& text, unsigned int width);

    /// Each advances `out` and `count` by `width`, or writes nothing when the value does not fit.
    /// A text must have exactly that width; a number is filled with zeros.
    static bool serialize(const std::string& text, unsigned char*& out, unsigned int width,
                          unsigned int& count);
    static bool serialize(unsigned int value, unsigned int maximum, unsigned int width,
                          unsigned char*& out, unsigned int& count);
    /// Advances only on success. Too short an area sets `remaining` to 0, here and below.
    static bool deserialize(unsigned int& value, unsigned int maximum, unsigned int width,
                            unsigned char*& in, unsigned int& remaining);
    /// Stores the field and advances whatever the verdict, which is the result.
    static bool validateField(unsigned char*& in, unsigned int width, Validator validator,
                              unsigned int& remaining, std::string& out);

    // ---- Character sets, of any width ----

    /// Bytes from 0x20 to 0x7E.
    static bool isBCS_A(unsigned char* text, unsigned int count);
    /// Digits.
    static bool isBCS_N_POS_INT(unsigned char* text, unsigned int count);
    static bool isBCS_N_POS_INT_Sign(unsigned char* text, unsigned int count);
    static bool isBCS_N_POS_INT_NotAllZeros(unsigned char* text, unsigned int count);
    /// Digits and at most one period.
    static bool isBCS_N_POS_INT_OrPeriod(unsigned char* text, unsigned int count);
    static bool isBCS_N_POS_INT_OrPeriodNotZero(unsigned char* text, unsigned int count);
    static bool isBCS_N_POS_INT_OrPeriodSign(unsigned char* text, unsigned int count);
    static bool isAtoZ(unsigned char* text, unsigned int count);
    /// All capitals or all blanks.
    static bool isAtoZOrSpaces(unsigned char* text, unsigned int count);
    static bool isAsciiRepresentationOfHex(unsigned char* text, unsigned int count);
    static bool isAllSpaces(unsigned char* text, unsigned int count);
    static bool isAllMinus(unsigned char* text, unsigned int count);
    static bool isAllZeros(unsigned char* text, unsigned int count);

    // ---- Flags and codes ----

    static bool isYorN(unsigned char* text, unsigned int count);
    static bool isGorC(unsigned char* text, unsigned int count);
    static bool isZeroOrOne(unsigned char* text, unsigned int count);
    static bool isZeroToTwo(unsigned char* text, unsigned int count);
    static bool isOneToThree(unsigned char* text, unsigned int count);
    static bool isSpaceZeroOrOne(unsigned char* text, unsigned int count);
    /// A blank, f or m.
    static bool isUnitOfElevation(unsigned char* text, unsigned int count);
    /// f, m, r or u.
    static bool isSpacingUnits(unsigned char* text, unsigned int count);
    /// HAE, MSL or AGL.
    static bool isElevationDatum(unsigned char* text, unsigned int count);
    /// SI or EE.
    static bool isLengthUnit(unsigned char* text, unsigned int count);
    /// DEG, RAD or SMC.
    static bool isAngularUnit(unsigned char* text, unsigned int count);
    /// INT, or SI, R, C, B or U amid white space.
    static bool isPixelValueType(unsigned char* text, unsigned int count);

    // ---- Dates and times, in which a hyphen stands for an unknown digit ----

    /// The day is not compared with the month.
    static bool isCCYYMMDD(unsigned char* text, unsigned int count);
    static bool isCCYYMMDDOrSpaces(unsigned char* text, unsigned int count);
    static bool isCCYYMMDDhhmmss(unsigned char* text, unsigned int count);
    static bool isCCYYMMDDhhmmOrSpaces(unsigned char* text, unsigned int count);
    static bool isHHMMSS_sss(unsigned char* text, unsigned int count);
    static bool isHHMMSS_sssOrSpaces(unsigned char* text, unsigned int count);
    /// The seconds of a day, or only hyphens.
    static bool isSeconds(unsigned char* text, unsigned int count);

    // ---- Positions and heights ----

    /// Either of the two forms below.
    static bool isLatitudeLongitude(unsigned char* text, unsigned int count);
    static bool isLatitudeLongitudeOrSpaces(unsigned char* text, unsigned int count);
    /// +dd.dddddddd+ddd.dddddddd, below 90 and 180 degrees.
    static bool isLatitudeLongitudeDecimal(unsigned char* text, unsigned int count);
    /// ddmmss.ssssNdddmmss.ssssE
    static bool isLatitudeLongitudeDegreesMinutesSeconds(unsigned char* text, unsigned int count);
    /// ddmmNdddmmE
    static bool isLatitudeLongitudeDegreesMinutesOrSpaces(unsigned char* text, unsigned int count);
    /// ddd.dd or dddddd.
    static bool isLocationAccuracy(unsigned char* text, unsigned int count);
    /// -01000 to +30000, or blanks.
    static bool isElevation(unsigned char* text, unsigned int count);
    /// 000.000 to 180.000, or blanks.
    static bool isMapAngle(unsigned char* text, unsigned int count);
    /// dd.dddd, dddd.dd or zeros.
    static bool isSpacing(unsigned char* text, unsigned int count);

    // ---- Other numbers ----

    /// ddd.dd above 0 and below 900, or 999.99.
    static bool isFocalLength(unsigned char* text, unsigned int count);
    /// Six digits, 000 and three hexadecimal ones, or blanks.
    static bool isSensorVendorSerialNumber(unsigned char* text, unsigned int count);
    /// 0001.00 to 9999.99.
    static bool isSoftwareVersion(unsigned char* text, unsigned int count);
    /// 00 to 09, or A1 to Z9, in the first two bytes.
    static bool isFlightNumber(unsigned char* text, unsigned int count);
    /// Two digits, or -1.
    static bool isBCS_N_POS_INT_OrMinusOne(unsigned char* text, unsigned int count);
    /// 1 to 99.
    static bool isTileColumnNumber(unsigned char* text, unsigned int count);
    /// 1 to 64.
    static bool isBitDepth(unsigned char* text, unsigned int count);
    static bool isOne(unsigned char* text, unsigned int count);
    /// 0, 7, 8 or 12 to 64, in two bytes.
    static bool isDataMappingID(unsigned char* text, unsigned int count);
    /// ddd.dddd below 360.
    static bool isRotationAngle(unsigned char* text, unsigned int count);
    /// dd.dddd
    static bool isMagnification(unsigned char* text, unsigned int count);
    /// ddd.ddd
    static bool isDraMultiplier(unsigned char* text, unsigned int count);
    /// A sign, then digits.
    static bool isDraSubtractor(unsigned char* text, unsigned int count);
    /// Below 100.
    static bool isDetectionRate(unsigned char* text, unsigned int count);
    /// Digits that make 1 to `maximum`.
    static bool isPosIntInRange(unsigned char* text, unsigned int count, unsigned int maximum);

    // ---- Pieces of a field ----
    // Each examines the bytes from `position` on, and advances over those that pass.

    static bool isDegreesLatitude(unsigned char* text, unsigned int& position);
    static bool isDegreesLongitude(unsigned char* text, unsigned int& position);
    static bool isMinutesOrSeconds(unsigned char* text, unsigned int& position);
    static bool isMinutesThenSeconds(unsigned char* text, unsigned int& position);
    /// Unlike them, examines the first two bytes of `text`, and advances only when both pass.
    static bool isHours(unsigned char* text, unsigned int& position);
};

}  // namespace quarnel::nitf
