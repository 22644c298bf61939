/*
 * Factorises a 3x3 matrix with LAPACK in a column-major copy.
 */
#include "libs/numerics/tnl_qr_3x3.h"

#include "libs/numerics/tnl_lapack.h"

tnl_qr_3x3::tnl_qr_3x3(const tnl_matrix_3x3& M) {
    Eigen::Matrix3d factored = M;
    double scalars[3];
    double work[3];
    int info = 0;
    tnl_lapack_dgeqrf(3, 3, factored.data(), 3, scalars, work, 3, &info);
    _valid = info == 0;
    // R must be taken out before dorgqr overwrites it with Q.
    _R = factored.triangularView<Eigen::Upper>();
    tnl_lapack_dorgqr(3, 3, 3, factored.data(), 3, scalars, work, 3, &info);
    _Q = factored;
}
