/*
 * Solves for geometry seen by cameras: a point confined to a known plane, the two camera and plane
 * pairs that can explain a homography, and the terms that repeated depth tests share. The first
 * two rest on a singular value decomposition.
 */
#include "libs/multiview/tmv_projective.h"

#include <Eigen/LU>
#include <cmath>

#include "libs/multiview/tmv_rotation.h"
#include "libs/numerics/tnl_svd.h"

namespace {

/// Columns that span the plane: three coordinates are free, and the one of the largest coefficient
/// follows from them.
tnl_matrix_fixed<4, 3> plane_basis(const tnl_vector_4& plane) {
    // Dividing by the largest coefficient keeps every ratio within [-1, 1]. For the plane (0, 0,
    // 2, -4) the last coordinate is dependent and the third column is (0, 0, 1, 0.5), the point at
    // z = 2.
    int dependent = 0;
    plane.cwiseAbs().maxCoeff(&dependent);
    tnl_matrix_fixed<4, 3> basis = tnl_matrix_fixed<4, 3>::Zero();
    for (int column = 0; column < 3; ++column) {
        const int free = column < dependent ? column : column + 1;
        basis(free, column) = 1;
        basis(dependent, column) = -plane[free] / plane[dependent];
    }
    return basis;
}

}  // namespace

void camera_matrix_decompose_KRt_into(const tmv_camera& P,
                                      std::pair<tnl_matrix_3x3, tmv_camera>& K_and_Rt,
                                      bool normalise) {
    camera_matrix_decompose_KRt(P, K_and_Rt.first, K_and_Rt.second, normalise);
}

tnl_vector_4 tmv_triangulate_on_plane(tmv_observations observations, tmv_cameras cameras,
                                      const tnl_vector_4& plane) {
    const tnl_matrix_fixed<4, 3> basis = plane_basis(plane);
    const int n = tmv_view_count(cameras, observations);
    tnl_matrix A(2 * n, 3);
    for (int i = 0; i < n; ++i) {
        // Two equations per view for three homogeneous unknowns, which is why a single view fixes
        // the point up to scale.
        A.middleRows<2>(2 * i) =
            tnl_cross_matrix(observations[i]).topRows<2>() * cameras[i] * basis;
    }
    return basis * tnl_vector_3(tnl_svd<double>(A, false, true, true).nullvector());
}

bool tmv_decompose_H(const tnl_matrix_3x3& H, tmv_camera& P1, tnl_vector_4& plane1, tmv_camera& P2,
                     tnl_vector_4& plane2) {
    const tnl_svd_fixed<double, 3> svd(H);
    const tnl_matrix_3x3 &U = svd.U(), &V = svd.V();
    const tnl_vector_3& sigma = svd.W();
    constexpr double kRoundingNoise = 1e-12;
    // The negated test also rejects the NaN that a zero H gives.
    if (!(sigma[2] / sigma[0] >= 1e-8) || sigma[0] - sigma[2] <= kRoundingNoise * sigma[0]) {
        return false;
    }

    // Singular values in descending order give a1 >= 1 >= a3, so both roots are real. For 2, 1,
    // 0.5 the angle is atan2(1.5, 2) = 0.644 and the plane's last coefficient is -1 / 1.5.
    const double a1 = sigma[0] / sigma[1], a3 = sigma[2] / sigma[1];
    const double g = std::sqrt(a1 * a1 - 1), f = std::sqrt(1 - a3 * a3);
    const double angle = std::atan2(g * f, a1 * a3 + 1);
    // The sign of H is free, and only one makes R a rotation.
    const double sign = H.determinant() < 0 ? -1 : 1;
    const auto solve = [&](double side, tmv_camera& P, tnl_vector_4& plane) {
        tnl_vector_3 normal = (g * V.col(0) - side * f * V.col(2)).normalized();
        tnl_vector_3 centre = -(g / a1 * V.col(0) + side * f / a3 * V.col(2)).normalized();
        // H depends on the product of centre and normal, so the two must change sign together.
        if (normal.z() < 0) {
            normal *= -1;
            centre *= -1;
        }
        const tnl_matrix_3x3 R = sign * U * tmv_rotation_y(side * angle) * V.transpose();
        P = camera_matrix_compose(R, -R * centre);
        plane << normal, -1 / (a1 - a3);
    };
    solve(1, P1, plane1);
    solve(-1, P2, plane2);
    return true;
}

camera_depth_summary camera_depth_info(const tmv_camera& P) {
    const tnl_matrix_3x3 M = P.leftCols<3>();
    const double det = M.determinant();
    // Negating P negates both det and the third row, so a depth multiplied by the sign stays the
    // same.
    return {M, M.row(2), M.row(2).norm(), P.row(2), det, det >= 0 ? 1.0 : -1.0};
}
