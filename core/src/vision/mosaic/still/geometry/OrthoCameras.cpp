#include "core/src/vision/mosaic/still/geometry/OrthoCameras.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <optional>
#include <set>

#include "libs/multiview/tmv_homogeneous.h"
#include "libs/multiview/tmv_projective.h"
#include "libs/numerics/tnl_random.h"

namespace quarnel::vision::sim {
namespace {

constexpr int kTrials = 1000;

/// The cameras for one guess at the plane. True views of it have neither skew nor aspect error.
struct Candidate {
    std::vector<tnl_matrix_3x4> cameras;
    double skew = 0;
    double aspect = 0;
};

/// From coordinates (x, y, 1) on a plane in front of a camera to its points, with z towards the
/// camera.
tnl_matrix_3x3 planeFrame(const tnl_vector_4& plane) {
    const tnl_vector_3 normal = plane.head<3>(), across = normal.unitOrthogonal();
    tnl_matrix_3x3 frame;
    frame << across, -normal.cross(across), normal;
    return frame;
}

/// Takes `B`, from the plane to a calibrated image, as the camera that comes nearest to it.
void addCamera(const tnl_matrix_3x3& B, Candidate& candidate) {
    // The QR decomposition of its first two columns.
    const double r00 = B.col(0).norm();
    const tnl_vector_3 q0 = B.col(0) / r00;
    const double r01 = q0.dot(B.col(1)), r11 = (B.col(1) - r01 * q0).norm();
    const tnl_vector_3 q1 = (B.col(1) - r01 * q0) / r11;
    const double scale = (r00 + r11) / 2;
    candidate.skew += std::pow(r01 / scale, 2);
    candidate.aspect += std::pow((r00 - r11) / scale, 2);

    // The two agree at the image's centre, however far the plane's origin is.
    const tnl_vector_2 seen = tmv_transfer(B.inverse(), {0, 0});
    const tnl_vector_3 t = B * tmv_homogenize(seen) / scale - q0 * seen.x() - q1 * seen.y();
    candidate.cameras.emplace_back() << q0, q1, q0.cross(q1), t;
}

/// `views` map to calibrated images, and `plane` is in the frame of the one with `baseInverse`.
Candidate planeCameras(std::span<const tnl_matrix_3x3> views, const tnl_matrix_3x3& baseInverse,
                       const tnl_vector_4& plane) {
    const tnl_matrix_3x3 fromPlane = baseInverse * planeFrame(plane);
    Candidate candidate;
    for (const tnl_matrix_3x3& view : views) addCamera(view * fromPlane, candidate);
    return candidate;
}

bool camerasAbovePlane(std::span<const tnl_matrix_3x4> cameras) {
    return std::ranges::all_of(cameras,
                               [](const tnl_matrix_3x4& P) { return P.col(2).dot(P.col(3)) <= 0; });
}

/// For cameras above the plane: whether each has a corner of its image that looks down.
bool camerasSeePlane(const tnl_matrix_3x3& K, std::span<const tnl_matrix_3x4> cameras) {
    const double right = K(0, 2) / K(0, 0), down = K(1, 2) / K(1, 1);
    return std::ranges::all_of(cameras, [&](const tnl_matrix_3x4& P) {
        return P(2, 2) - right * std::abs(P(0, 2)) - down * std::abs(P(1, 2)) < 0;
    });
}

/// Of the two planes that views `c` and `d` allow, the one that suits all views better on both
/// counts.
std::optional<Candidate> tryPair(std::span<const tnl_matrix_3x3> views, int c, int d) {
    const tnl_matrix_3x3 baseInverse = views[c].inverse();
    tnl_matrix_3x4 P1, P2;
    tnl_vector_4 plane1, plane2;
    if (!tmv_decompose_H(views[d] * baseInverse, P1, plane1, P2, plane2)) return {};
    Candidate first = planeCameras(views, baseInverse, plane1),
              second = planeCameras(views, baseInverse, plane2);
    // Two views fit both planes exactly. A survey looks at the one that faces it.
    if (views.size() == 2) return plane1.z() > plane2.z() ? first : second;
    if (first.skew < second.skew && first.aspect < second.aspect) return first;
    if (second.skew < first.skew && second.aspect < first.aspect) return second;
    return {};
}

}  // namespace

std::vector<tnl_matrix_3x4> initialOrthoCameras(const tnl_matrix_3x3& K,
                                                std::span<const tnl_matrix_3x3> homographies) {
    std::vector<tnl_matrix_3x3> views;
    for (const tnl_matrix_3x3& H : homographies) {
        const tnl_matrix_3x3 view = K.inverse() * H;
        views.push_back(view / std::cbrt(view.determinant()));
    }

    tnl_index_sampler sampler;
    std::set<std::pair<int, int>> trials;
    const int count = static_cast<int>(views.size());
    for (int i = 0; i < kTrials; ++i) {
        const int c = sampler.next(0, count), d = sampler.next(0, count);
        if (c != d) trials.emplace(c, d);
    }

    Candidate best{{}, 1e8, 1e8};
    for (const auto& [c, d] : trials) {
        const std::optional<Candidate> candidate = tryPair(views, c, d);
        if (candidate && candidate->skew + candidate->aspect < best.skew + best.aspect &&
            camerasAbovePlane(candidate->cameras) && camerasSeePlane(K, candidate->cameras)) {
            best = *candidate;
        }
    }
    return best.cameras;
}

}  // namespace quarnel::vision::sim
