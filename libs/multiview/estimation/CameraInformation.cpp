/*
 * Predicts how uncertain a fitted camera is at an image point. The constructor adds up the points'
 * Jacobian products, weighted by their errors, into an information matrix, whose inverse is the
 * covariance of the parameters. `varianceAt` carries that covariance through the Jacobian of a
 * point at the mean depth.
 */
#include "libs/multiview/estimation/CameraInformation.h"

#include <Eigen/Cholesky>
#include <cmath>

CameraInformation::CameraInformation(const tmv_camera& P, Estimated estimated, tmv_points_3d X,
                                     std::span<const double> sigma)
    : _camera(CameraUtils::DecomposeP(P)), _estimated(estimated) {
    std::vector<tnl_vector_3> local;
    for (const tnl_vector_3& point : X) {
        local.push_back(_camera.R * (point - _camera.C));
        _depth += local.back().z() / X.size();
    }
    const int size = estimated == kRotation ? 3 : estimated == kRotationAndFocalLength ? 4 : 6;
    _information.setZero(size, size);
    for (std::size_t i = 0; i < X.size(); ++i) {
        const Jacobian J = jacobian(local[i]) / sigma[i];
        _information += J.transpose().lazyProduct(J);
    }
}

double CameraInformation::varianceAt(const tnl_vector_2& x) const {
    // Fails unless the matrix is positive definite: each point gives two rows, so six parameters
    // need at least three points.
    const Eigen::LLT<decltype(_information)> solver(_information);
    if (solver.info() != Eigen::Success) return HUGE_VAL;
    tnl_vector_3 ray = tmv_homogenize(x);
    CameraUtils::ApplyInverseK(_camera.K, ray);
    const Jacobian J = jacobian(_depth * ray);
    return (J * solver.solve(J.transpose())).trace();
}

CameraInformation::Jacobian CameraInformation::jacobian(const tnl_vector_3& local) const {
    const tnl_vector_3 image = _camera.K * local;
    const tnl_vector_2 x = tmv_dehomogenize(image);
    const tnl_matrix_fixed<2, 3> shift =
        (_camera.K.topRows<2>() - x * _camera.K.row(2)) / image.z();
    Jacobian J(2, _information.cols());
    J.leftCols<3>() = -shift * tnl_cross_matrix(local);
    if (_estimated == kRotationAndFocalLength) J.col(3) = x - _camera.K.topRightCorner<2, 1>();
    // Measured in mean depths, so a step of 0.01 compares with a turn of 0.01 radians.
    if (_estimated == kRotationAndCentre) J.rightCols<3>() = _depth * shift;
    return J;
}
