#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

/// `int(value)`, but defined for every value: saturating, and 0 for what is not a number.
inline int tic_truncate(double value) {
    using limits = std::numeric_limits<int>;
    if (std::isnan(value)) return 0;
    return static_cast<int>(std::clamp<double>(value, limits::min(), limits::max()));
}
