#include "libs/multiview/geometry/PlaneUtils.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "libs/checks/Check.h"
#include "libs/numerics/linear/SVD.h"
#include "libs/numerics/tnl_random.h"

namespace {

/// Of three points, for one to lie on a plane that holds a quarter of them all.
constexpr int kSurelyEnoughSamples = 1000;

/// None for points in a line.
std::optional<tnl_vector_4> PlaneThrough(const tnl_vector_3& a, const tnl_vector_3& b,
                                         const tnl_vector_3& c) {
    constexpr double kLeastSine = 1e-12;
    const tnl_vector_3 normal = (b - a).cross(c - a);
    if (!(normal.norm() > kLeastSine * (b - a).norm() * (c - a).norm())) return std::nullopt;
    return NormalisePlane({normal.x(), normal.y(), normal.z(), -normal.dot(a)});
}

/// Infinite for a point that is not a number, so that distances can be ordered.
double Distance(const tnl_vector_4& plane, const tnl_vector_3& X) {
    const double distance = std::abs(plane.dot(tmv_homogenize(X)));
    return std::isnan(distance) ? HUGE_VAL : distance;
}

}  // namespace

tnl_vector_4 NormalisePlane(const tnl_vector_4& plane) {
    return plane / plane.head<3>().norm();
}

tnl_matrix_3x3 PlaneInducedHomography(const tmv_camera& P0, const tmv_camera& P1,
                                      const tnl_vector_4& plane) {
    // About the camera's centre, since far from the world's origin the digits would be lost.
    const tnl_matrix_4x4 toWorld = camera_local_to_world(P0);
    const tnl_matrix_fixed<4, 3> basis = PlaneBasis(toWorld.transpose() * plane);
    return P1 * toWorld * basis * (P0 * toWorld * basis).inverse();
}

tnl_vector_4 FitPlaneLeastQuantile(tmv_points_3d points, double fraction, int maxSamples) {
    tnl_vector_4 best = tnl_vector_4::Zero();
    const int n = static_cast<int>(points.size());
    if (!QUARNEL_CHECK(n >= 3 && maxSamples > 0 && fraction >= 0 && fraction < 1)) return best;

    std::vector<int> order(n);
    std::iota(order.begin(), order.end(), 0);
    std::vector<double> distances(n);
    const auto quantile = distances.begin() + static_cast<int>(n * fraction);
    tnl_index_sampler sampler;
    double bestDistance = HUGE_VAL;
    const int samples = std::min(std::max(n, kSurelyEnoughSamples), maxSamples);
    for (int sample = 0; sample < samples; ++sample) {
        sampler.shuffle_front(order, 3);
        const auto plane = PlaneThrough(points[order[0]], points[order[1]], points[order[2]]);
        if (!plane) continue;
        for (int i = 0; i < n; ++i) distances[i] = Distance(*plane, points[i]);
        std::ranges::nth_element(distances, quantile);
        if (*quantile < bestDistance) {
            bestDistance = *quantile;
            best = *plane;
        }
    }
    return best;
}
