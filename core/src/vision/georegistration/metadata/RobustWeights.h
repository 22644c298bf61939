#pragma once

#include <Eigen/Core>
#include <vector>

#include "libs/numerics/tnl_median.h"

namespace quarnel::vision {

/// After so many fits, each with the weights that the one before it gave, these hardly change.
inline constexpr int kRobustRounds = 5;

/// The weights of values whose squared distances from a fit are given: 1 at the usual distance, and
/// next to nothing far beyond it. `least` keeps the usual square from being 0.
inline Eigen::VectorXd robustWeights(const Eigen::VectorXd& squares, double least) {
    const double usual = tnl_median(std::vector(squares.begin(), squares.end())) + least;
    return 2 * usual / (usual + squares.array());
}

}  // namespace quarnel::vision
