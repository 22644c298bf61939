// The members of ConversionUtilities that work on rotation matrices.

#include <cmath>
#include <limits>

#include "core/src/image/matrix/Elements.h"
#include "quarnel/base/ConversionUtilities.h"
#include "quarnel/base/Math.h"

namespace quarnel {
namespace {

using Doubles = Matrix<double>;

// The same factor serves both directions: incoming angles are multiplied by its inverse, outgoing
// ones by the factor itself. Any value other than DEGREES counts as radians.
double unitsInRadian(ConversionUtilities::AngleUnitsEnum units) {
    return units == ConversionUtilities::DEGREES ? Math::DEGREES_IN_RADIAN : 1;
}

// Row-major order lets callers lay out the nine values as the matrix is written on paper.
bool assign(Doubles& matrix, const double (&values)[9]) {
    return matrix.setParameters(3, 3, Doubles::REAL) &&
           matrix.setRealValues(values, 3, 3, Doubles::ROW_MAJOR);
}

}  // namespace

// The elements are the product Rz(heading) * Ry(pitch) * Rx(roll), multiplied out. The inverse
// below picks single elements of this product, so a change of order or sign must be made in both.
bool ConversionUtilities::convertHeadingPitchRollToRotationMatrix(Doubles& rotation, double heading,
                                                                  double pitch, double roll,
                                                                  AngleUnitsEnum units) {
    const double toRadians = 1 / unitsInRadian(units);
    const double sinH = std::sin(heading * toRadians), cosH = std::cos(heading * toRadians);
    const double sinP = std::sin(pitch * toRadians), cosP = std::cos(pitch * toRadians);
    const double sinR = std::sin(roll * toRadians), cosR = std::cos(roll * toRadians);
    // clang-format off
    return assign(rotation, {
        cosH * cosP, sinR * cosH * sinP - sinH * cosR, sinP * cosH * cosR + sinH * sinR,
        sinH * cosP, sinP * sinR * sinH + cosH * cosR, sinH * sinP * cosR - sinR * cosH,
        -sinP,       sinR * cosP,                      cosP * cosR});
    // clang-format on
}

bool ConversionUtilities::convertRotationMatrixToHeadingPitchRoll(double& heading, double& pitch,
                                                                  double& roll,
                                                                  const Doubles& rotation,
                                                                  AngleUnitsEnum units) {
    if (!elements::hasShape(rotation, 3, 3)) return false;
    constexpr double kGimbalLockMargin = 10 * std::numeric_limits<double>::epsilon();
    // Rounding can push this element slightly past 1, where asin gives not-a-number. The margin
    // sends such values to the first branch, which needs no asin.
    const double sinPitch = -rotation(2, 0);
    if (std::abs(sinPitch) >= 1 - kGimbalLockMargin) {
        // Straight up or down, heading and roll turn about one axis: the heading takes it all.
        pitch = std::copysign(Math::HALF_PI, sinPitch);
        roll = 0;
        // With pitch at +90 degrees these two elements reduce to the sine and cosine of heading -
        // roll, at -90 degrees to those of heading + roll. Only that combination can be recovered.
        heading = std::atan2(-rotation(0, 1), rotation(1, 1));
    } else {
        pitch = std::asin(sinPitch);
        roll = std::atan2(rotation(2, 1), rotation(2, 2));
        heading = std::atan2(rotation(1, 0), rotation(0, 0));
    }
    // Brings the heading into [0, 2 pi), so -90 degrees becomes 270. The fmod matters for a tiny
    // negative heading, whose sum rounds to 2 pi itself and must become 0.
    if (heading < 0) heading = std::fmod(heading + Math::TWO_PI, Math::TWO_PI);

    for (double* angle : {&heading, &pitch, &roll}) *angle *= unitsInRadian(units);
    return true;
}

bool ConversionUtilities::getRotationMatrixFromTwistVector(Doubles& rotation,
                                                           const Point<double>& twist) {
    const double x = twist.getX(), y = twist.getY(), z = twist.getZ();
    Doubles cross;
    assign(cross, {0, -z, y, z, 0, -x, -y, x, 0});
    Doubles crossSquared = cross * cross;

    // Rodrigues' formula, whose factors tend to 1 and to a negligible term for small angles.
    const double angle = std::hypot(x, y, z);
    // Below this length the divisions would approach 0 / 0. A zero twist therefore yields the
    // identity.
    const bool isTiny = angle < 1e-12;
    cross *= isTiny ? 1 : std::sin(angle) / angle;
    crossSquared *= isTiny ? 0 : (1 - std::cos(angle)) / (angle * angle);
    // The sum I + K sin(a) / a + K^2 (1 - cos(a)) / a^2, where K is the cross-product matrix of
    // the twist and a its length in radians.
    return rotation.setToIdentity(3) && rotation.add(rotation, cross + crossSquared);
}

}  // namespace quarnel
