#pragma once

#include "quarnel/Export.h"

namespace quarnel {

/// Angle constants and small numeric helpers.
class QUARNEL_API Math {
public:
    static constexpr double PI = 3.141592653589793;
    static constexpr double TWO_PI = 2 * PI;
    static constexpr double HALF_PI = PI / 2;
    static constexpr double DEGREES_IN_HALF_CIRCLE = 180.0;
    static constexpr double DEGREES_IN_RADIAN = 57.29577951308232;
    static constexpr double RADIANS_IN_HALF_CIRCLE = PI;

    /// The smallest power of two that is at least `value`. Above 2048 the result is 0 and
    /// `exponent` stays as it was.
    static unsigned int getPowerOfTwo(unsigned int value, unsigned int& exponent);
    /// The normal density at `x` standard deviations from the mean.
    static double getGaussianValue(double standardDeviation, double x);
};

}  // namespace quarnel
