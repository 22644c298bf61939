#include "libs/multiview/solvers/tmv_H_information.h"

#include <Eigen/Cholesky>
#include <Eigen/LU>

#include "libs/multiview/solvers/tmv_linear_fit.h"

tmv_H_information::tmv_H_information(tmv_homogeneous_points points, const tnl_matrix_3x3& H) {
    const tnl_matrix_3x3 T = tmv_conditioning_2d(points);
    _to_conditioned = T / T(2, 2);
    const tnl_matrix_3x3 from_conditioned = H * T.inverse();
    _H = from_conditioned / from_conditioned(2, 2);
    // Images far from their origin would take the digits of the sums.
    _H.topRows<2>() -= _H.topRightCorner<2, 1>().eval() * _H.row(2).eval();
    for (const tnl_vector_3& point : points) add(point);
}

// The image (u, v) of x = (x, y, 1) changes with the rows of the homography by x / w, and with the
// first two entries of the last by -u (x, y) / w and -v (x, y) / w.
void tmv_H_information::add(const tnl_vector_3& point) {
    const tnl_vector_3 x = _to_conditioned * point / point.z(), y = _H * x;
    const tnl_vector_2 image = tmv_dehomogenize(y);
    const tnl_matrix_3x3 square = x * x.transpose() / (y.z() * y.z());
    _squares += square;
    _squares_u += image.x() * square.leftCols<2>();
    _squares_v += image.y() * square.leftCols<2>();
    _squares_uv += image.squaredNorm() * square.topLeftCorner<2, 2>();
}

tmv_H_information::matrix tmv_H_information::inverse_covariance() const {
    matrix information = matrix::Zero();
    information.block<3, 3>(0, 0) = information.block<3, 3>(3, 3) = _squares;
    information.block<3, 2>(0, 6) = -_squares_u;
    information.block<3, 2>(3, 6) = -_squares_v;
    information.block<2, 3>(6, 0) = -_squares_u.transpose();
    information.block<2, 3>(6, 3) = -_squares_v.transpose();
    information.block<2, 2>(6, 6) = _squares_uv;
    return information;
}

bool tmv_H_information::get_covariance(matrix& covariance) const {
    const auto solver = inverse_covariance().llt();
    covariance = solver.solve(matrix::Identity());
    return solver.info() == Eigen::Success;
}

// J C J^T, summed over the rows of J: (x, 0, -u (x, y)) and (0, x, -v (x, y)), over w.
double tmv_H_information::variance_at(const tnl_vector_3& point, const matrix& covariance) const {
    const tnl_vector_3 x = _to_conditioned * point / point.z(), y = _H * x;
    const tnl_vector_2 image = tmv_dehomogenize(y), place = x.head<2>();
    const tnl_matrix_3x3 rows = covariance.block<3, 3>(0, 0) + covariance.block<3, 3>(3, 3);
    const tnl_matrix_fixed<3, 2> mixed =
        image.x() * covariance.block<3, 2>(0, 6) + image.y() * covariance.block<3, 2>(3, 6);
    const double variance = x.dot(rows * x) - 2 * x.dot(mixed * place) +
                            image.squaredNorm() * place.dot(covariance.block<2, 2>(6, 6) * place);
    return variance / (y.z() * y.z());
}
