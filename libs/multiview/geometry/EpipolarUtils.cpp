/*
 * Derives fundamental matrices from cameras and cameras from them, carries them over to
 * transformed image coordinates, and corrects matches to satisfy them. No state is shared, but
 * CorrectMatch overwrites its two points.
 */
#include "libs/multiview/geometry/EpipolarUtils.h"

#include <Eigen/LU>
#include <cmath>

#include "libs/checks/Check.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "libs/numerics/linear/SVD.h"

namespace EpipolarUtils {

tnl_matrix_3x3 FundamentalFromCameras(const tmv_camera& P1, const tmv_camera& P2) {
    if (!QUARNEL_CHECK_AS(P1.allFinite(), "info == 0 && \"LAPACKE SVD fatal error\"")) {
        return tnl_not_a_number<tnl_matrix_3x3>();
    }
    return fundamental_matrix_from_cameras(P1, P2);
}

void CamerasFromFundamental(const tnl_matrix_3x3& F, tmv_camera& P1, tmv_camera& P2) {
    const tnl_vector_3 epipole = LeftNullVector(F);
    P1.setIdentity();
    P2 = camera_matrix_compose(tnl_cross_matrix(epipole) * F, epipole);
}

tnl_matrix_3x3 TransformFundamental(const tnl_matrix_3x3& F, const tnl_matrix_3x3& A,
                                    const tnl_matrix_3x3& B) {
    return A.inverse().transpose() * F * B.inverse();
}

void CorrectMatch(const tnl_matrix_3x3& F, tnl_vector_2& x1, tnl_vector_2& x2) {
    const tnl_matrix_2x2 E = F.topLeftCorner<2, 2>();
    const tnl_vector_3 line2 = F * tmv_homogenize(x1);
    const tnl_vector_2 q1 = F.leftCols<2>().transpose() * tmv_homogenize(x2);
    const tnl_vector_2 q2 = line2.head<2>();
    const double a = q2.dot(E * q1);
    const double b = (q1.squaredNorm() + q2.squaredNorm()) / 2;
    const double c = tmv_homogenize(x2).dot(line2);
    const double d = std::sqrt(b * b - a * c);
    // Moving the points by -lambda q1 and -lambda q2 turns the constraint into a lambda^2 - 2 b
    // lambda + c = 0. This form of its smaller root avoids cancellation and needs no separate case
    // for a = 0: b = 1 and c = 0.5 then give d = 1 and lambda = 0.25.
    const double lambda = c / (b + d);

    // The normals are taken again at the points as moved by that first step.
    const tnl_vector_2 n1 = q1 - lambda * E.transpose() * q2;
    const tnl_vector_2 n2 = q2 - lambda * E * q1;
    const double step = lambda * d / ((n1.squaredNorm() + n2.squaredNorm()) / 2);
    x1 -= step * n1;
    x2 -= step * n2;
}

}  // namespace EpipolarUtils
