#pragma once

#include <cstddef>

/// Where things lie in the state and the covariance of an `ERigidBody` target.
namespace CorePandrelTypesUtils::RigidBodyLayout {

constexpr std::size_t kMinimumMarkers = 3;
constexpr std::size_t kRotationAt = 0;
constexpr std::size_t kTranslationAt = 3;
constexpr std::size_t kPoseSize = 6;

constexpr std::size_t PositionAt(std::size_t marker) {
    return kPoseSize + 3 * marker;
}
constexpr std::size_t CovarianceAt(std::size_t marker) {
    return kPoseSize * kPoseSize + 9 * marker;
}
constexpr std::size_t StateSize(std::size_t markers) {
    return PositionAt(markers);
}
constexpr std::size_t CovarianceSize(std::size_t markers) {
    return CovarianceAt(markers);
}

}  // namespace CorePandrelTypesUtils::RigidBodyLayout
