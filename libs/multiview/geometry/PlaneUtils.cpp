#include "libs/multiview/geometry/PlaneUtils.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "libs/checks/Check.h"
#include "libs/numerics/linear/SVD.h"
#include "libs/numerics/tnl_random.h"
#include "libs/numerics/tnl_symmetric_eigensystem.h"

namespace {

/// Of three points, for one to lie on a plane that holds a quarter of them all.
constexpr int kSurelyEnoughSamples = 1000;

/// None for points in a line, but for rounding.
std::optional<tnl_vector_4> PlaneThrough(const tnl_vector_3& a, const tnl_vector_3& b,
                                         const tnl_vector_3& c) {
    constexpr double kLeastSine = 1e-12, kRoundingNoise = 1e-15;
    const tnl_vector_3 normal = (b - a).cross(c - a);
    const double longest = std::max({(b - a).norm(), (c - a).norm(), (c - b).norm()});
    const double leastHeight = std::max(kLeastSine * longest, kRoundingNoise * a.lpNorm<1>());
    if (!(normal.norm() > leastHeight * longest)) return std::nullopt;
    return NormalisePlane({normal.x(), normal.y(), normal.z(), -normal.dot(a)});
}

/// Infinite for a point that is not a number, so that distances can be ordered.
double Distance(const tnl_vector_4& plane, const tnl_vector_3& X) {
    const double distance = std::abs(plane.dot(tmv_homogenize(X)));
    return std::isnan(distance) ? HUGE_VAL : distance;
}

/// Whether the points within `reach` of the plane spread out in it by more than they miss it. Where
/// they lie in a line, only their errors tell how the plane turns about that.
bool IsDetermined(const tnl_vector_4& plane, tmv_points_3d points, double reach) {
    std::vector<tnl_vector_3> members;
    tnl_vector_3 mean = tnl_vector_3::Zero();
    for (const tnl_vector_3& X : points) {
        if (!(Distance(plane, X) <= reach)) continue;
        members.push_back(X - points.front());
        mean += members.back();
    }
    mean /= members.size();
    tnl_matrix_3x3 covariance = tnl_matrix_3x3::Zero();
    for (const tnl_vector_3& X : members) covariance += (X - mean) * (X - mean).transpose();
    const tnl_symmetric_eigensystem_fixed<double, 3> axes(covariance);
    // Few points seem nearer to the plane than they are, since it was chosen for them.
    const double size = members.size(), leastWidth = 4 * size / std::max(size - 3, 1.0);
    return axes.get_eigenvalue(1) > leastWidth * leastWidth * axes.get_eigenvalue(0);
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
    // A sample's own three points tell nothing of its plane.
    const int rank = std::max(static_cast<int>(n * fraction), std::min(3, n - 1));
    const auto quantile = distances.begin() + rank;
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
    return IsDetermined(best, points, bestDistance) ? best : tnl_vector_4::Zero();
}
