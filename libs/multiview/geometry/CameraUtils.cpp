/*
 * Splits cameras into calibration, rotation and centre, composes them again, and converts between
 * focal lengths and fields of view. The centre, up vector and intrinsic camera are read from the
 * factors that `DecomposeP` returns, whereas the principal plane, and with it the tests for being
 * in front, comes straight from the matrix. The functions share no state.
 */
#include "libs/multiview/geometry/CameraUtils.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

#include "libs/checks/Check.h"
#include "libs/numerics/linear/SVD.h"

namespace CameraUtils {
namespace {

constexpr double kDegreesPerRadian = 180 / std::numbers::pi;

// Half the extent over the focal length is the tangent of half the angle: 90 degrees across 640
// pixels give 640 / (2 * 1) = 320.
double FocalLength(double fov, double extent) {
    return extent / (2 * std::tan(fov / kDegreesPerRadian / 2));
}

double FieldOfView(double focalLength, double extent) {
    // With atan2, a focal length of zero gives 180 degrees instead of a division by zero.
    return 2 * std::atan2(extent / 2, focalLength) * kDegreesPerRadian;
}

tnl_matrix_3x3 CentredK(double fx, double fy, double width, double height) {
    return tnl_matrix_3x3{{fx, 0, width / 2}, {0, fy, height / 2}, {0, 0, 1}};
}

std::optional<double> BroadcastAspectRatio(int height) {
    if (height == 480 || height == 486 || height == 576) return 4.0 / 3;
    if (height == 720 || height == 1080) return 16.0 / 9;
    return std::nullopt;
}

}  // namespace

tmv_camera CanonicalCamera() {
    return tmv_camera::Identity();
}

DecomposedP DecomposeP(const tmv_camera& P) {
    // A camera has no sign; this one puts what it sees in front of it.
    const tmv_camera facing = P.leftCols<3>().determinant() < 0 ? -P : P;
    tnl_matrix_3x3 K;
    tmv_camera Po;
    camera_matrix_decompose_KRt(facing, K, Po, false);
    const tnl_matrix_3x3 R = Po.leftCols<3>();

    // NaN has to survive the maximum, so that the comparison with 1e-6 below fails for it.
    const double error = (K * Po - facing).cwiseAbs().maxCoeff<Eigen::PropagateNaN>();
    QUARNEL_CHECK_AS(R.determinant() > 0, "vnl_det(Q) > 0");
    // The error is taken relative to the largest entry because the scale of P is arbitrary.
    QUARNEL_CHECK_AS(error / P.cwiseAbs().maxCoeff() < 1e-6,
                     "(K * Po - P).array_inf_norm() / P.array_inf_norm() < 1e-6");
    QUARNEL_CHECK_AS(K(0, 0) > 0, "K(0,0) > 0");
    QUARNEL_CHECK_AS(K(2, 2) > 0, "K(2,2) > 0");
    // The last column of Po is t = -R C, and the inverse of a rotation is its transpose, hence C =
    // -R^T t.
    return {K / K(2, 2), R, -R.transpose() * Po.col(3)};
}

tmv_camera ComposeP(const tnl_matrix_3x3& K, const tnl_matrix_3x3& R, const tnl_vector_3& C) {
    const tnl_matrix_3x3 M = K * R;
    return camera_matrix_compose(M, -M * C);
}

tnl_vector_3 CameraCentre(const tmv_camera& P) {
    return DecomposeP(P).C;
}

tmv_camera IntrinsicCamera(const tmv_camera& P) {
    return camera_matrix_compose(DecomposeP(P).K, tnl_vector_3::Zero());
}

tnl_matrix_4x4 CompletionTransform(const tmv_camera& P) {
    const FixedSizeSVD<3, 4> svd(P);
    tnl_matrix_4x4 T;
    T << svd.pseudoInverse(), svd.nullVector();
    return T;
}

tmv_camera TranslateCamera(const tmv_camera& P, double dx, double dy) {
    return tnl_matrix_3x3{{1, 0, dx}, {0, 1, dy}, {0, 0, 1}} * P;
}

tmv_camera ScaleCamera(const tmv_camera& P, double s) {
    return tnl_vector_3(s, s, 1).asDiagonal() * P;
}

tnl_vector_3 UpVector(const tmv_camera& P) {
    // The rows of R are the camera's axes in world coordinates, and image y grows downwards, so up
    // is the negated second row.
    return -DecomposeP(P).R.row(1);
}

tnl_vector_3 PrincipalAxis(const tmv_camera& P) {
    return PrincipalPlane(P).head<3>();
}

tnl_vector_4 PrincipalPlane(const tmv_camera& P) {
    const tnl_matrix_3x3 M = P.leftCols<3>();
    // Dividing by the norm and the sign of the determinant cancels the scale of P. For -2P the row
    // is multiplied by -2, the norm by 2 and the sign by -1, so the plane stays the same.
    return (M.determinant() > 0 ? 1 : -1) / M.row(2).norm() * P.row(2);
}

bool IsInFront(const tmv_camera& P, const tnl_vector_4& X) {
    // The product is the depth times w, so its sign is turned for a negative w. Under [I | 0], (0,
    // 0, -5, -1) is the point (0, 0, 5): the product -5 becomes 5, in front.
    return PrincipalPlane(P).dot(X) * (X.w() <= 0 ? -1 : 1) > 0;
}

bool IsInFrontOfAll(std::span<const tmv_camera> cameras, const tnl_vector_4& X) {
    // True for an empty list of cameras.
    return std::ranges::all_of(cameras, [&](const tmv_camera& P) { return IsInFront(P, X); });
}

tnl_matrix_3x3 KFromFOV(double hfov, double vfov, double width, double height) {
    return CentredK(FocalLength(hfov, width), FocalLength(vfov, height), width, height);
}

tnl_matrix_3x3 KFromHorizontalFOV(double hfov, double aspect, double width, double height) {
    const double fx = FocalLength(hfov, width);
    return CentredK(fx, aspect * fx, width, height);
}

void FOVFromK(const tnl_matrix_3x3& K, double width, double height, double& hfov, double& vfov) {
    hfov = FieldOfView(K(0, 0) / K(2, 2), width);
    vfov = FieldOfView(K(1, 1) / K(2, 2), height);
}

double VerticalFOVFromHorizontal(double hfov, int width, int height) {
    // The width gives fx, and the pixel aspect ratio, used as fy / fx, turns it into fy.
    return FieldOfView(FocalLength(hfov, width) * PixelAspectRatio(width, height), height);
}

double PixelAspectRatio(int width, int height) {
    const std::optional<double> display = BroadcastAspectRatio(height);
    // Display ratio over the ratio of the pixel counts: 720 x 576 gives 4/3 * 576 / 720 = 1.067,
    // and 1920 x 1080 gives 1.
    return display ? *display * height / width : 1.0;
}

double DisplayAspectRatio(int width, int height) {
    // Without the cast, the integer division would make 640 x 360 a ratio of 1.
    return BroadcastAspectRatio(height).value_or(static_cast<double>(width) / height);
}

double AspectRatio(const DecomposedP& camera) {
    return camera.K(1, 1) / camera.K(0, 0);
}

double AspectRatio(const tmv_camera& P) {
    return AspectRatio(DecomposeP(P));
}

void ApplyInverseK(const tnl_matrix_3x3& K, tnl_vector_3& x) {
    // Back substitution reads only the upper triangle, so entries of K below the diagonal are
    // ignored. The result is not rescaled to a last coordinate of 1.
    K.triangularView<Eigen::Upper>().solveInPlace(x);
}

}  // namespace CameraUtils
