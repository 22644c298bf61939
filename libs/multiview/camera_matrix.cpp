#include "libs/multiview/camera_matrix.h"

#include <Eigen/Geometry>
#include <cmath>

#include "libs/numerics/tnl_qr_3x3.h"
#include "libs/numerics/tnl_svd.h"

namespace {

/// True when the second camera's image of the first centre is lost in cancellation.
bool share_centre(const tmv_camera& P1, const tmv_camera& P2) {
    constexpr double kRoundingNoise = 1e-12;
    const tnl_vector_4 centre = tmv_P_centre(P1);
    return (P2 * centre).norm() <= kRoundingNoise * (P2.cwiseAbs() * centre.cwiseAbs()).norm();
}

}  // namespace

void camera_matrix_set_identity(tmv_camera& P) {
    P.setIdentity();
}

void camera_matrix_split(const tmv_camera& P, tnl_matrix_3x3& M, tnl_vector_3& t) {
    M = P.leftCols<3>();
    t = P.col(3);
}

camera_matrix_parts camera_matrix_split_packed(const tmv_camera& P) {
    return {P.leftCols<3>(), P.col(3)};
}

tmv_camera camera_matrix_compose(const tnl_matrix_3x3& M, const tnl_vector_3& t) {
    tmv_camera P;
    P << M, t;
    return P;
}

tnl_vector_4 tmv_P_centre(const tmv_camera& P) {
    // Minors keep their precision far from the origin, where a null vector would not.
    const auto minor = [&](int a, int b, int c) { return P.col(a).cross(P.col(b)).dot(P.col(c)); };
    return tnl_vector_4(-minor(1, 2, 3), minor(0, 2, 3), -minor(0, 1, 3), minor(0, 1, 2))
        .normalized();
}

tnl_matrix_4x4 camera_local_to_world(const tmv_camera& P) {
    constexpr double kAtInfinity = 1e-13;
    const tnl_vector_4 centre = tmv_P_centre(P);
    tnl_matrix_4x4 shift = tnl_matrix_4x4::Identity();
    if (std::abs(centre.w()) > kAtInfinity) shift.col(3) = centre / centre.w();
    return shift;
}

double camera_reprojection_distance2(const tmv_camera& P, const tnl_vector_4& X,
                                     const tnl_vector_3& x) {
    const tnl_vector_3 projected = P * X;
    return (projected.hnormalized() - x.hnormalized()).squaredNorm();
}

tnl_matrix_4x4 camera_backprojection_matrix(const tmv_camera& P) {
    const tnl_svd<double> svd(P);
    tnl_matrix_4x4 H;
    H << svd.pinverse(), svd.nullvector();
    return H;
}

tnl_matrix_3x3 fundamental_matrix_from_cameras(const tmv_camera& P1, const tmv_camera& P2) {
    const tnl_matrix_4x4 to_world = camera_local_to_world(P1);
    const tnl_matrix_4x4 H = camera_backprojection_matrix(P1 * to_world);
    const tmv_camera second = P2 * to_world;
    const tnl_vector_3 epipole = second * H.col(3);

    // With one centre the epipole is rounding noise, which the scaling below would blow up.
    if (share_centre(P1, P2)) return tnl_matrix_3x3::Zero();

    const tnl_matrix_3x3 F = tnl_cross_matrix(epipole) * second * H.leftCols<3>();
    const double largest = F.cwiseAbs().maxCoeff();
    return largest > 0 ? tnl_matrix_3x3(F / largest) : F;
}

bool camera_matrix_decompose_KRt(const tmv_camera& P, tnl_matrix_3x3& K, tmv_camera& Rt,
                                 bool normalise) {
    // Mirroring about the anti-diagonal turns the RQ decomposition into a QR one.
    const tnl_qr_3x3 qr(P.leftCols<3>().transpose().reverse());
    K = qr.R().transpose().reverse();
    tnl_matrix_3x3 R = qr.Q().transpose().reverse();

    // Each sign goes into a column of K and a row of R; the middle one makes R a proper rotation.
    const double first = K(0, 0) > 0 ? 1.0 : -1.0;
    const double last = K(2, 2) > 0 ? 1.0 : -1.0;
    const tnl_vector_3 signs(first, R.determinant() < 0 ? -first * last : first * last, last);
    K = K * signs.asDiagonal();
    R = signs.asDiagonal() * R;

    Rt = camera_matrix_compose(R, K.triangularView<Eigen::Upper>().solve(tnl_vector_3(P.col(3))));
    const bool reproduces = (K * Rt - P).norm() <= 1e-8 * P.norm();
    if (normalise) K /= double{K(2, 2)};
    return reproduces;
}
