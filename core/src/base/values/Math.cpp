#include "quarnel/base/Math.h"

#include <bit>
#include <cmath>

namespace quarnel {

unsigned int Math::getPowerOfTwo(unsigned int value, unsigned int& exponent) {
    constexpr unsigned int kLargest = 2048;
    if (value > kLargest) return 0;
    const unsigned int power = std::bit_ceil(value);
    exponent = static_cast<unsigned int>(std::countr_zero(power));
    return power;
}

double Math::getGaussianValue(double standardDeviation, double x) {
    constexpr double kInverseRootOfTwoPi = 0.3989422804014327;
    return std::exp(-0.5 * x * x) * (kInverseRootOfTwoPi / standardDeviation);
}

}  // namespace quarnel
