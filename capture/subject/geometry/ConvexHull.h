#pragma once

#include <cstddef>
#include <vector>

namespace CorePandrelTypesUtils {

template <class T>
struct VConvexHull {
    std::vector<std::vector<T>> m_Vertices;
    T m_Volume = 0;  ///< The area in two dimensions; 0 in one.
};

/// The hull of `i_Count` points that lie one after the other, `i_Dimension` coordinates each.
/// Throws `orgQhull::QhullError`, a `std::exception`, when they are too few or span no volume,
/// and `std::invalid_argument` when one is not finite.
VConvexHull<double> ComputeConvexHull(const double* i_pPoints, std::size_t i_Dimension,
                                      std::size_t i_Count);
VConvexHull<float> ComputeConvexHull(const float* i_pPoints, std::size_t i_Dimension,
                                     std::size_t i_Count);

}  // namespace CorePandrelTypesUtils
