#pragma once

#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Math.h"
#include "quarnel/base/Point.h"

namespace quarnel {

class Buffer;
template <class T>
class Matrix;

/// Conversions of numbers, units, angles, rotations and binary data.
class QUARNEL_API ConversionUtilities {
public:
    enum AngleUnitsEnum { DEGREES = 0, RADIANS = 1 };

    /// The decimal number at the start of `text`, after any white space; 0 when there is none, and
    /// the nearest limit when it does not fit.
    static int toInt(const std::string& text);
    static int convertStringToInteger(const std::string& text) { return toInt(text); }
    /// A minus sign negates modulo 2^32.
    static unsigned int toUnsignedInt(const std::string& text);

    static double convertFeetToMeters(double feet) { return feet * 0.3048; }
    /// Not the exact inverse of `convertFeetToMeters`.
    static double convertMetersToFeet(double meters) { return meters * 3.2808399; }
    static double convertDegreesToRadians(double angle) { return angle / Math::DEGREES_IN_RADIAN; }
    static double convertRadiansToDegrees(double angle) { return angle * Math::DEGREES_IN_RADIAN; }
    static double convertDegreesToHalfCircles(double angle) {
        return angle / Math::DEGREES_IN_HALF_CIRCLE;
    }
    static double convertHalfCirclesToDegrees(double angle) {
        return angle * Math::DEGREES_IN_HALF_CIRCLE;
    }
    static double convertRadiansToHalfCircles(double angle) {
        return angle / Math::RADIANS_IN_HALF_CIRCLE;
    }
    static double convertHalfCirclesToRadians(double angle) {
        return angle * Math::RADIANS_IN_HALF_CIRCLE;
    }

    /// Binary angle measures divide the circle into 2^n steps. The unsigned ones give (-pi, pi],
    /// the signed ones, `char` among them, [-pi, pi).
    static double convertBAMSToRadians(unsigned char angle);
    static double convertBAMSToRadians(unsigned short angle);
    static double convertBAMSToRadians(unsigned int angle);
    static double convertBAMSToRadians(char angle);
    static double convertBAMSToRadians(short angle);
    static double convertBAMSToRadians(int angle);
    /// Each truncates to a step and wraps around the circle; an angle that is not finite gives 0.
    static char convertRadiansToBAMS8(double angle);
    static short convertRadiansToBAMS16(double angle);
    static int convertRadiansToBAMS32(double angle);
    static unsigned char convertRadiansToUBAMS8(double angle);
    static unsigned short convertRadiansToUBAMS16(double angle);
    static unsigned int convertRadiansToUBAMS32(double angle);

    /// The degrees alone carry the sign, so that -0.5 is 0, 30, 0 as 0.5 is.
    static double convertDegreesMinutesSecondsToDecimalDegrees(int degrees, int minutes,
                                                               double seconds);
    static void convertDecimalDegreesToDegreesMinutesSeconds(double angle, int& degrees,
                                                             int& minutes, double& seconds);
    /// -12.5 gives "12-30-0.000  S".
    static std::string convertDecimalDegreesToLatitudeString(double angle);
    static std::string convertDecimalDegreesToLongitudeString(double angle);

    /// RFC 4648, with `separator` between lines of 76 characters. Of a buffer, the unread bytes
    /// are encoded and stay unread.
    static bool convertBinaryToBase64(std::string& out, const Buffer& in,
                                      const std::string& separator = "");
    static bool convertBinaryToBase64(std::string& out, const std::vector<unsigned char>& in,
                                      const std::string& separator = "");
    /// Skips characters outside the alphabet and drops an incomplete last group. A buffer is
    /// appended to, a vector is replaced.
    static bool convertBase64ToBinary(Buffer& out, const std::string& text);
    static bool convertBase64ToBinary(std::vector<unsigned char>& out, const std::string& text);
    /// The unread bytes, which stay unread, in upper case.
    static bool convertBinaryToHexadecimal(std::string& out, const Buffer& in);
    /// Appends, up to the first character that is no digit. "0x" may lead; of an odd number of
    /// digits the first is a byte of its own.
    static bool convertHexadecimalToBinary(Buffer& out, const std::string& text);

    /// Rz(heading) Ry(pitch) Rx(roll).
    static bool convertHeadingPitchRollToRotationMatrix(Matrix<double>& rotation, double heading,
                                                        double pitch, double roll,
                                                        AngleUnitsEnum units);
    /// The heading is not negative; at a vertical pitch the roll is 0. False unless 3 x 3.
    static bool convertRotationMatrixToHeadingPitchRoll(double& heading, double& pitch,
                                                        double& roll,
                                                        const Matrix<double>& rotation,
                                                        AngleUnitsEnum units);
    /// The rotation about `twist` by its length in radians.
    static bool getRotationMatrixFromTwistVector(Matrix<double>& rotation,
                                                 const Point<double>& twist);
};

}  // namespace quarnel
