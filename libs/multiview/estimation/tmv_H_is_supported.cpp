/*
 * Measures how uncertain H is at the corners of the box around the inliers in the first picture,
 * and compares that with their spread in the second.
 */
#include "libs/multiview/estimation/tmv_H_is_supported.h"

#include <cmath>

#include "libs/multiview/solvers/tmv_linear_fit.h"

bool tmv_H_is_supported(tmv_points_2d points1, tmv_points_2d points2,
                        const std::vector<bool>& inliers, const tnl_matrix_3x3& H) {
    constexpr double kMostUncertainty = 0.045;  // Of the inliers' spread.
    std::vector<tnl_vector_3> from, to;
    // Infinite limits let the first inlier set both corners.
    tnl_vector_2 low(HUGE_VAL, HUGE_VAL), high = -low;
    for (std::size_t i = 0; i < points1.size(); ++i) {
        if (!inliers[i]) continue;
        from.push_back(tmv_homogenize(points1[i]));
        to.push_back(tmv_homogenize(points2[i]));
        low = low.cwiseMin(points1[i]);
        high = high.cwiseMax(points1[i]);
    }
    const tnl_vector_2 corners[] = {low, {high.x(), low.y()}, {low.x(), high.y()}, high};
    // A spread of 200 allows an uncertainty below 9.
    return tmv_H_uncertainty(from, to, H, corners) < kMostUncertainty * tmv_spread_of(to).radius;
}
