/*
 * Measures how well one homogeneous 3D point explains its observations in several cameras, and
 * places a starting point on a viewing ray. Residuals and Jacobian share one layout, rows 2i and
 * 2i + 1 for view i, so that a least-squares solver can pair them. The two-view functions pass
 * through the general ones and copy the result into fixed-size types. Depth tests all rest on
 * tmv_point_depth.
 */
#include "libs/multiview/tmv_backproject.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <array>

#include "libs/multiview/tmv_projective.h"
#include "libs/numerics/tnl_svd.h"

namespace {

constexpr double kBehindPenalty = 100.0;

}  // namespace

double tmv_point_depth(const tmv_camera& P, const tnl_vector_4& X) {
    return camera_point_depth(camera_depth_info(P), X);
}

bool tmv_point_behind_camera(const tmv_camera& P, const tnl_vector_4& X) {
    // A depth of exactly zero counts as in front.
    return !(tmv_point_depth(P, X) >= 0);
}

bool tmv_point_behind_any_camera(tmv_cameras cameras, const tnl_vector_4& X) {
    return std::ranges::any_of(cameras,
                               [&](const tmv_camera& P) { return tmv_point_behind_camera(P, X); });
}

int tmv_count_points_behind_camera(const tmv_camera& P, std::span<const tnl_vector_4> points) {
    return static_cast<int>(std::ranges::count_if(
        points, [&](const tnl_vector_4& X) { return tmv_point_behind_camera(P, X); }));
}

void tmv_point_on_ray(tnl_vector_4& X, const tmv_camera& P, const tnl_vector_3& x,
                      double distance) {
    // With M the left 3x3 block, the centre is -M^-1 * P.col(3) and the ray through x runs along
    // M^-1 * x.
    const tnl_matrix_3x3 inverse = tnl_svd<double>(P.leftCols<3>()).pinverse();
    // x and -x are the same image point but give opposite directions, so the sign of x.z, together
    // with the camera's own, decides which way is forwards. The distance is measured along the
    // ray, not along the axis.
    const double forwards = camera_depth_info(P).sign * (x.z() < 0 ? -distance : distance);
    X << forwards * (inverse * x).normalized() - inverse * P.col(3), 1;
}

void tmv_point_on_first_ray(tnl_vector_4& X, tmv_cameras cameras, tmv_observations observations,
                            double distance) {
    // Taking the front of an empty span is undefined, so this check has to come first.
    tnl_require(!cameras.empty() && !observations.empty());
    tmv_point_on_ray(X, cameras.front(), observations.front(), distance);
}

void tmv_backproject_residuals(int n, bool cheirality, const tnl_vector_4& X,
                               tmv_observations observations, tmv_cameras cameras,
                               tnl_vector& residuals) {
    tnl_require(n >= 0 && n <= std::ssize(cameras) && n <= std::ssize(observations));
    residuals.resize(2 * n);
    for (int i = 0; i < n; ++i) {
        const tnl_vector_3 projected = cameras[i] * X;
        residuals.segment<2>(2 * i) = observations[i].hnormalized() - projected.hnormalized();
    }
    // The penalty is added once, however many cameras have the point behind them: 0.5 becomes
    // 100.5 and -0.5 becomes 99.5. Being constant, it has no part in the Jacobian.
    if (cheirality && tmv_point_behind_any_camera(cameras.first(n), X)) {
        residuals.array() += kBehindPenalty;
    }
}

void tmv_backproject_jacobian(int n, const tnl_vector_4& X, tmv_cameras cameras,
                              tnl_matrix& jacobian) {
    tnl_require(n >= 0 && n <= std::ssize(cameras));
    jacobian.resize(2 * n, 4);
    for (int i = 0; i < n; ++i) {
        const tmv_camera& P = cameras[i];
        const tnl_vector_3 projected = P * X;
        const tnl_matrix_fixed<2, 4> along_depth = projected.hnormalized() * P.row(2);
        // The quotient rule on minus the projection; observations are constant and drop out. For P
        // = [I | 0] and X = (2, 0, 4, 1) the first row is (-0.25, 0, 0.125, 0). Each row times X
        // is zero, because scaling X moves no projection.
        jacobian.block<2, 4>(2 * i, 0) = (along_depth - P.topRows<2>()) / projected.z();
    }
}

void tmv_backproject_two_view_residuals(bool cheirality, const tnl_vector_4& X,
                                        const tnl_vector_3& x1, const tnl_vector_3& x2,
                                        const tmv_camera& P1, const tmv_camera& P2,
                                        tnl_vector_4& residuals) {
    tnl_vector rows;
    // The temporary arrays live until the call returns, which is enough because the callee keeps
    // no span.
    tmv_backproject_residuals(2, cheirality, X, std::array{x1, x2}, std::array{P1, P2}, rows);
    residuals = rows;
}

void tmv_backproject_two_view_jacobian(const tnl_vector_4& X, const tmv_camera& P1,
                                       const tmv_camera& P2, tnl_matrix_4x4& jacobian) {
    tnl_matrix rows;
    tmv_backproject_jacobian(2, X, std::array{P1, P2}, rows);
    jacobian = rows;
}
