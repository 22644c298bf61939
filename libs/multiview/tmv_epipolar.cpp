/*
 * Converts between the matrices that relate two views and derives epipoles, cameras, point-to-line
 * distances, linear equations and ray angles from them. The functions share no state, and the
 * convention x2^T F x1 = 0 ties them together: the first view multiplies from the right, the
 * second from the left.
 */
#include "libs/multiview/tmv_epipolar.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <numbers>

#include "libs/numerics/tnl_svd.h"

void tmv_fundamental_from_essential(tnl_matrix_3x3& F, const tnl_matrix_3x3& E,
                                    const tnl_matrix_3x3& K1, const tnl_matrix_3x3& K2) {
    const tnl_matrix_3x3 inverse1 = tnl_svd<double>(K1).pinverse();
    const tnl_matrix_3x3 inverse2 = tnl_svd<double>(K2).pinverse();
    // Follows from putting K1^-1 x1 and K2^-1 x2 into the essential constraint;
    // tmv_essential_from_fundamental undoes it for invertible K1 and K2.
    F = inverse2.transpose() * E * inverse1;
}

void tmv_essential_from_fundamental(tnl_matrix_3x3& E, const tnl_matrix_3x3& F,
                                    const tnl_matrix_3x3& K1, const tnl_matrix_3x3& K2) {
    E = K2.transpose() * F * K1;
}

bool tmv_cameras_from_fundamental(const tnl_matrix_3x3& F, tmv_camera& P1, tmv_camera& P2) {
    tnl_vector_3 e2;
    tmv_left_nullvector(e2, F);
    camera_matrix_set_identity(P1);
    // A point then projects to e2 x (F x1) plus a multiple of e2, and both parts lie on the line F
    // x1 when e2^T F = 0. The left block is singular, so the centre of P2 is at infinity.
    P2 = camera_matrix_compose(tnl_cross_matrix(e2) * F, e2);
    return true;
}

bool tmv_epipoles(const tnl_matrix_3x3& F, tnl_vector_3& e1, tnl_vector_3& e2) {
    const tnl_svd_fixed<double, 3> svd(F);
    e1 = svd.nullvector();
    e2 = svd.left_nullvector();
    // The limit is absolute and so depends on the scale of F. Both epipoles are set even when the
    // result is false.
    return svd.W()[2] < 1e-8;
}

void tmv_left_nullvector(tnl_vector_3& e, const tnl_matrix_3x3& M) {
    e = tnl_svd_fixed<double, 3>(M, true, false).left_nullvector();
}

void tmv_enforce_rank2(tnl_matrix_3x3& F) {
    F = tnl_svd<double>(F).recompose(2);
}

bool tmv_is_nonzero(const tnl_matrix_3x3& F) {
    return F.norm() > 1e-6;
}

double tmv_epipolar_distance2(const tnl_matrix_3x3& F, const tnl_vector_3& x1,
                              const tnl_vector_3& x2) {
    const tnl_vector_3 line = F * x1;
    // Dividing by x2.z frees the result from the scale of x2. The line (3, 4, -10) and the point
    // (2, 6, 1) give 20, then 400 / 25 = 16.
    const double offset = x2.dot(line) / x2.z();
    return offset * offset / line.head<2>().squaredNorm();
}

void tmv_eight_point_design_matrix(tnl_matrix& A, std::span<const tnl_vector_3> first,
                                   std::span<const tnl_vector_3> second) {
    tnl_require(second.size() >= first.size());
    A.resize(std::ssize(first), 9);
    for (Eigen::Index i = 0; i < A.rows(); ++i) {
        // Writes nine adjacent values, so it relies on a row of A being contiguous; the columns
        // follow the storage order of tnl_matrix_3x3.
        tnl_matrix_3x3::Map(&A(i, 0)) = second[i] * first[i].transpose();
    }
}

double tmv_triangulation_angle(const tmv_camera& P1, const tmv_camera& P2, const tnl_vector_4& X) {
    const auto ray_from = [&](const tmv_camera& P) -> tnl_vector_3 {
        return (X.hnormalized() - tmv_P_centre(P).hnormalized()).normalized();
    };
    const tnl_vector_3 a = ray_from(P1), b = ray_from(P2);
    // atan2 stays accurate for nearly parallel rays, where an arccosine of the dot product loses
    // digits.
    const double angle = std::atan2(a.cross(b).norm(), a.dot(b));
    return std::isnan(angle) ? std::numbers::pi : angle;
}
