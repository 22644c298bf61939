/*
 * Reads integers from text and converts angles between radians, binary steps and degrees with
 * minutes and seconds. The binary conversions share two templates in which the width of the step
 * type sets the scale: its full range is one turn. Some callers fold the angle into a signed or an
 * unsigned turn first, as the templates cut fractions of a step towards zero. An angle that is not
 * a number becomes 0 steps, 0 degrees or a string of zeros.
 */
#include <algorithm>
#include <charconv>
#include <climits>
#include <cmath>
#include <cstdint>
#include <sstream>

#include "quarnel/base/ConversionUtilities.h"

namespace quarnel {

namespace {

// Gives 0 when no number is found and ignores what follows one, so "12 m" reads as 12.
template <class T>
T extract(const std::string& text) {
    std::istringstream stream(text);
    stream.imbue(std::locale::classic());
    T value = 0;
    stream >> value;
    return value;
}

template <class Steps>
constexpr double kStepsInHalfCircle = std::uint64_t{1} << (8 * sizeof(Steps) - 1);

// Steps beyond the half circle come out negative: 192 of an unsigned char is 192 * pi / 128, or
// 1.5 pi, and becomes -0.5 pi, while 128 stays pi.
template <class Steps>
double stepsToRadians(Steps steps) {
    const double angle = steps * Math::PI / kStepsInHalfCircle<Steps>;
    return angle > Math::PI ? angle - Math::TWO_PI : angle;
}

template <class Steps>
Steps radiansToSteps(double angle) {
    const double steps =
        std::fmod(angle / Math::PI * kStepsInHalfCircle<Steps>, 2 * kStepsInHalfCircle<Steps>);
    // The 64-bit step in between lets the value wrap: 1.5 pi is 49152 steps of a short and becomes
    // -16384. Casting a double directly to a type it does not fit would be undefined.
    return std::isnan(steps) ? 0 : static_cast<Steps>(static_cast<std::int64_t>(steps));
}

double withoutWholeTurns(double angle) {
    return angle - std::trunc(angle / Math::TWO_PI) * Math::TWO_PI;
}

double toSignedAngle(double angle) {
    angle = withoutWholeTurns(angle);
    return std::abs(angle) > Math::PI ? angle - std::copysign(Math::TWO_PI, angle) : angle;
}

double toUnsignedAngle(double angle) {
    angle = withoutWholeTurns(angle);
    return angle < 0 ? angle + Math::TWO_PI : angle;
}

std::string toHemisphereString(double angle, char positive, char negative) {
    // Rounded before it is split up, or 1.15 degrees would read 1-8-60.000.
    constexpr std::int64_t kMinute = 60'000;  // in thousandths of a second
    // The limit keeps the product in range: INT_MAX degrees are about 7.7e15 thousandths of a
    // second.
    const double degrees = std::isnan(angle) ? 0 : std::min<double>(std::abs(angle), INT_MAX);
    // 1.15 degrees are 4,140,000 thousandths, hence 69 whole minutes and no rest: 1-9-0.000.
    const std::int64_t rounded = std::llround(degrees * (60 * kMinute));
    const double seconds = static_cast<double>(rounded % kMinute) / 1000;
    char text[16];
    char* const end = std::to_chars(text, std::end(text), seconds, std::chars_format::fixed, 3).ptr;
    return std::to_string(rounded / kMinute / 60) + '-' + std::to_string(rounded / kMinute % 60) +
           '-' + std::string(text, end) + "  " + (angle < 0 ? negative : positive);
}

}  // namespace

int ConversionUtilities::toInt(const std::string& text) {
    return extract<int>(text);
}

unsigned int ConversionUtilities::toUnsignedInt(const std::string& text) {
    return extract<unsigned int>(text);
}

double ConversionUtilities::convertBAMSToRadians(unsigned char angle) {
    return stepsToRadians(angle);
}

double ConversionUtilities::convertBAMSToRadians(unsigned short angle) {
    return stepsToRadians(angle);
}

double ConversionUtilities::convertBAMSToRadians(unsigned int angle) {
    return stepsToRadians(angle);
}

// Plain char is unsigned on some platforms. The cast makes the byte 0x80 give -pi on all of them,
// not pi.
double ConversionUtilities::convertBAMSToRadians(char angle) {
    return stepsToRadians(static_cast<signed char>(angle));
}

double ConversionUtilities::convertBAMSToRadians(short angle) {
    return stepsToRadians(angle);
}

double ConversionUtilities::convertBAMSToRadians(int angle) {
    return stepsToRadians(angle);
}

char ConversionUtilities::convertRadiansToBAMS8(double angle) {
    // Folding first decides which way the fraction is cut: 355 degrees turn into -5, or -3.6
    // steps, and give -3. Unfolded, 252.4 steps would be cut to 252 and wrap to -4.
    return radiansToSteps<char>(toSignedAngle(angle));
}

short ConversionUtilities::convertRadiansToBAMS16(double angle) {
    return radiansToSteps<short>(angle);
}

int ConversionUtilities::convertRadiansToBAMS32(double angle) {
    return radiansToSteps<int>(angle);
}

unsigned char ConversionUtilities::convertRadiansToUBAMS8(double angle) {
    return radiansToSteps<unsigned char>(toUnsignedAngle(angle));
}

unsigned short ConversionUtilities::convertRadiansToUBAMS16(double angle) {
    return radiansToSteps<unsigned short>(angle);
}

unsigned int ConversionUtilities::convertRadiansToUBAMS32(double angle) {
    return radiansToSteps<unsigned int>(toUnsignedAngle(angle));
}

double ConversionUtilities::convertDegreesMinutesSecondsToDecimalDegrees(int degrees, int minutes,
                                                                         double seconds) {
    // Minutes and seconds take the sign of the degrees: -1, 30, 0 gives -1.5.
    const double sign = degrees < 0 ? -1 : 1;
    return degrees + sign * minutes * (1.0 / 60) + sign * seconds * (1.0 / 3600);
}

void ConversionUtilities::convertDecimalDegreesToDegreesMinutesSeconds(double angle, int& degrees,
                                                                       int& minutes,
                                                                       double& seconds) {
    // Clamped, as a cast to int is undefined for a double outside its range.
    angle = std::isnan(angle) ? 0 : std::clamp<double>(angle, INT_MIN, INT_MAX);
    degrees = static_cast<int>(angle);
    const double exactMinutes = std::abs(angle - degrees) * 60;
    minutes = static_cast<int>(exactMinutes);
    seconds = (exactMinutes - minutes) * 60;
}

std::string ConversionUtilities::convertDecimalDegreesToLatitudeString(double angle) {
    return toHemisphereString(angle, 'N', 'S');
}

std::string ConversionUtilities::convertDecimalDegreesToLongitudeString(double angle) {
    return toHemisphereString(angle, 'E', 'W');
}

}  // namespace quarnel
