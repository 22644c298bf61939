#pragma once

#include <Eigen/Core>

// Eigen's view of the plain arrays in which subjects store their numbers.
namespace CorePandrelTypesUtils {

template <int Size>
using TRowMajor = Eigen::Matrix<double, Size, Size, Eigen::RowMajor>;

inline auto AsVector3(double* values) {
    return Eigen::Map<Eigen::Vector3d>(values);
}
inline auto AsVector3(const double* values) {
    return Eigen::Map<const Eigen::Vector3d>(values);
}
inline auto AsMatrix3(double* values) {
    return Eigen::Map<TRowMajor<3>>(values);
}
inline auto AsMatrix3(const double* values) {
    return Eigen::Map<const TRowMajor<3>>(values);
}

}  // namespace CorePandrelTypesUtils
