#pragma once

#include <cmath>
#include <numeric>
#include <vector>

namespace quarnel::vision {

/// Scales a descriptor to unit length. One of zeros stays as it is.
inline void normaliseDescriptor(std::vector<double>& values) {
    const double squares = std::inner_product(values.begin(), values.end(), values.begin(), 0.0);
    if (squares == 0) return;
    const double factor = 1 / std::sqrt(squares);
    for (double& value : values) value *= factor;
}

}  // namespace quarnel::vision
