#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

namespace quarnel {

/// Truncates toward zero. Unlike a cast it is defined for every value: the result saturates, and
/// is 0 for not-a-number.
template <typename Integer>
Integer truncateTo(double value) {
    static_assert(sizeof(Integer) <= 4, "the limits must be exact in a double");
    using Limits = std::numeric_limits<Integer>;
    if (std::isnan(value)) return 0;
    return static_cast<Integer>(std::clamp<double>(value, Limits::min(), Limits::max()));
}

}  // namespace quarnel
