#pragma once

#include <functional>
#include <optional>

#include "libs/numerics/tnl_matrix.h"
#include "quarnel/vision/GeometryUtilities.h"

namespace quarnel::vision {

struct UncertainPoint {
    tnl_vector_3 mean;
    tnl_matrix_3x3 covariance;
};

using PointOfState = std::function<std::optional<tnl_vector_3>(const tnl_vector& state)>;

/// The distribution of the point of a normally distributed state, whose variances may be 0. Nothing
/// if a sample has no finite point, or if the covariance is not positive definite, which is also
/// reported as a failed check.
std::optional<UncertainPoint> propagate(const tnl_vector& mean, tnl_matrix covariance,
                                        GeometryUtilities::Method method,
                                        const PointOfState& pointOf);

}  // namespace quarnel::vision
