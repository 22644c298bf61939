#include "libs/multiview/solvers/ResectioningUtils.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "libs/checks/Check.h"
#include "libs/numerics/linear/SVD.h"

namespace ResectioningUtils {
namespace {

constexpr int kAlternations = 3;

tnl_vector_2 FocalLengths(const tnl_matrix_3x3& K) {
    return K.diagonal().head<2>() / K(2, 2);
}

tnl_vector_2 FromPrincipalPoint(const tnl_matrix_3x3& K, const tnl_vector_2& x) {
    return x - K.col(2).head<2>() / K(2, 2);
}

bool ScaleFocalLengths(tnl_matrix_3x3& K, double factor) {
    if (!std::isfinite(factor) || factor == 0) return false;
    K.diagonal().head<2>() *= factor;
    return true;
}

}  // namespace

tnl_matrix_3x3 RotationFromCentre(tmv_points_2d x_Image, tmv_points_3d X_World,
                                  const tnl_matrix_3x3& K, const tnl_vector_3& C) {
    QUARNEL_CHECK(x_Image.size() == X_World.size());
    const tnl_matrix_3x3 inverseK = K.inverse();
    tnl_matrix_3x3 M = tnl_matrix_3x3::Zero();
    for (std::size_t i = 0; i < std::min(x_Image.size(), X_World.size()); ++i) {
        const tnl_vector_3 ray = inverseK * tmv_homogenize(x_Image[i]);
        M += ray.normalized() * (X_World[i] - C).normalized().transpose();
    }
    return NearestRotation(FixedSizeSVD<3, 3>(M));
}

void RefineFocalLength(tmv_points_2d x_Image, tmv_points_3d X_World, const tnl_matrix_3x3& R,
                       const tnl_vector_3& C, tnl_matrix_3x3& K) {
    double agreement = 0, squares = 0;
    for (std::size_t i = 0; i < std::min(x_Image.size(), X_World.size()); ++i) {
        const tnl_vector_3 local = R * (X_World[i] - C);
        const tnl_vector_2 predicted = FocalLengths(K).cwiseProduct(tmv_dehomogenize(local));
        agreement += FromPrincipalPoint(K, x_Image[i]).dot(predicted);
        squares += predicted.squaredNorm();
    }
    ScaleFocalLengths(K, agreement / squares);
}

bool FocalLengthFromTwoPoints(tmv_points_2d x_Image, tmv_points_3d X_World, const tnl_vector_3& C,
                              tnl_matrix_3x3& K) {
    QUARNEL_CHECK(x_Image.size() == 2);
    QUARNEL_CHECK(X_World.size() == 2);
    if (x_Image.size() < 2 || X_World.size() < 2) return false;

    const tnl_vector_3 d0 = X_World[0] - C, d1 = X_World[1] - C;
    const double cosine2 = std::pow(d0.dot(d1), 2) / (d0.squaredNorm() * d1.squaredNorm());
    const tnl_vector_2 u0 = FromPrincipalPoint(K, x_Image[0]).cwiseQuotient(FocalLengths(K));
    const tnl_vector_2 u1 = FromPrincipalPoint(K, x_Image[1]).cwiseQuotient(FocalLengths(K));
    const double t0 = u0.squaredNorm(), t1 = u1.squaredNorm(), h = u0.dot(u1);

    // The rays (u0, s) and (u1, s) make that angle where a s^4 + b s^2 + c = 0.
    const double a = cosine2 - 1, b = (t0 + t1) * cosine2 - 2 * h, c = cosine2 * t0 * t1 - h * h;
    return ScaleFocalLengths(K, std::sqrt((-b - std::sqrt(b * b - 4 * a * c)) / (2 * a)));
}

void ResectWithKnownCentre(tmv_points_2d x_Image, tmv_points_3d X_World, const tnl_matrix_3x3& K,
                           const tnl_vector_3& C, tnl_matrix_3x3& Kout, tnl_matrix_3x3& Rout) {
    QUARNEL_CHECK(x_Image.size() == X_World.size());
    const std::size_t n = std::min(x_Image.size(), X_World.size());
    const tmv_points_2d x = x_Image.first(n);
    const tmv_points_3d X = X_World.first(n);
    Kout = K;
    if (n == 2) {
        FocalLengthFromTwoPoints(x, X, C, Kout);
        Rout = RotationFromCentre(x, X, Kout, C);
        return;
    }
    for (int round = 0; round < kAlternations; ++round) {
        Rout = RotationFromCentre(x, X, Kout, C);
        RefineFocalLength(x, X, Rout, C, Kout);
    }
}

}  // namespace ResectioningUtils
