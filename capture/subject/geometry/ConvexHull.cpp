/*
 * Finds the corners and volume of a point set's convex hull, in float or double, by one template.
 * Two or more dimensions go to Qhull; the unit square with its centre gives four vertices and an
 * area of 1.
 */
#include "capture/subject/geometry/ConvexHull.h"

#include <libqhullcpp/Qhull.h>

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace CorePandrelTypesUtils {
namespace {

template <class T>
VConvexHull<T> Compute(const T* points, std::size_t dimension, std::size_t count) {
    VConvexHull<T> hull;
    if (dimension == 0 || count == 0) return hull;
    // Checked before either branch, since minmax_element gives no dependable answer among NaNs.
    if (!std::all_of(points, points + dimension * count, [](T x) { return std::isfinite(x); })) {
        throw std::invalid_argument("ComputeConvexHull: a coordinate is not finite");
    }
    // Qhull needs at least two dimensions. On a line the hull is its two ends, which are equal
    // when all points coincide.
    if (dimension == 1) {
        const auto [lowest, highest] = std::minmax_element(points, points + count);
        hull.m_Vertices = {{*lowest}, {*highest}};
        return hull;
    }

    // Widened to Qhull's double, and declared before qhull so that the points outlive it.
    const std::vector<double> coordinates(points, points + dimension * count);
    orgQhull::Qhull qhull;
    qhull.runQhull("", static_cast<int>(dimension), static_cast<int>(count), coordinates.data(),
                   "");
    // The vertices come in the order of Qhull's list, not around the outline.
    for (auto vertex = qhull.beginVertex(); vertex != qhull.endVertex(); vertex = vertex.next()) {
        const double* first = vertex.point().coordinates();
        hull.m_Vertices.emplace_back(first, first + dimension);
    }
    hull.m_Volume = static_cast<T>(qhull.volume());
    return hull;
}

}  // namespace

VConvexHull<double> ComputeConvexHull(const double* i_pPoints, std::size_t i_Dimension,
                                      std::size_t i_Count) {
    return Compute(i_pPoints, i_Dimension, i_Count);
}

VConvexHull<float> ComputeConvexHull(const float* i_pPoints, std::size_t i_Dimension,
                                     std::size_t i_Count) {
    return Compute(i_pPoints, i_Dimension, i_Count);
}

}  // namespace CorePandrelTypesUtils
