/*
 * Fits the rotation and focal length of a camera whose centre is given, and refines rotation and
 * centre under a fixed calibration. With more than two points, closed-form steps alternate between
 * rotation and focal length, each using the other's latest value, and a Levenberg-Marquardt pass
 * then adjusts both together. With two points the angle between them gives the focal length first,
 * and the rotation follows from it. Both nonlinear fits share one residual class, whose unknowns
 * are a small motion away from the starting camera, so zero is the start and the result has to be
 * composed back onto that camera.
 */
#include "libs/multiview/solvers/ResectioningUtils.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "libs/checks/Check.h"
#include "libs/numerics/least_squares/tnl_levenberg_marquardt.h"
#include "libs/numerics/linear/SVD.h"
#include "libs/numerics/rotations/RotationRepresentations.h"

namespace ResectioningUtils {
namespace {

constexpr int kAlternations = 3;

// Division by K(2, 2) lets a calibration matrix of another overall scale give the same pixels.
tnl_vector_2 FocalLengths(const tnl_matrix_3x3& K) {
    return K.diagonal().head<2>() / K(2, 2);
}

tnl_vector_2 FromPrincipalPoint(const tnl_matrix_3x3& K, const tnl_vector_2& x) {
    return x - K.col(2).head<2>() / K(2, 2);
}

// Refuses the NaN or infinity of a division by zero, and the zero that stands for no solution, so
// callers can pass their quotient unchecked and K survives.
bool ScaleFocalLengths(tnl_matrix_3x3& K, double factor) {
    if (!std::isfinite(factor) || factor == 0) return false;
    K.diagonal().head<2>() *= factor;
    return true;
}

/// By how much a camera misses its observations after a turn, and after a shift or a zoom.
class ReprojectionErrors : public tnl_least_squares_function {
public:
    // Entries 0 to 2 of the motion are the turn in both cases. Entries 3 to 5 are then the shift,
    // or entry 3 alone the zoom, which makes six or four unknowns.
    enum class Free { turnAndShift, turnAndZoom };

    ReprojectionErrors(tmv_points_2d x, tmv_points_3d X, const tnl_matrix_3x3& K,
                       const tnl_matrix_3x3& R, const tnl_vector_3& C, Free free,
                       std::span<const double> sigma = {})
        : tnl_least_squares_function(free == Free::turnAndShift ? 6 : 4,
                                     2 * static_cast<int>(x.size())),
          m_x(x),
          m_K(K),
          m_free(free),
          m_sigma(sigma) {
        // The points are moved into the axes of the starting camera once, so that f applies only
        // the motion. A later change to the caller's R or C does not reach them.
        for (const tnl_vector_3& point : X) {
            m_local.push_back(R * (point - C));
            m_distance += m_local.back().norm() / static_cast<double>(X.size());
        }
    }

    tnl_matrix_3x3 turn(const tnl_vector& motion) const {
        return R3x3FromTwistVector(motion.head<3>());
    }
    /// In camera axes. Its unit is the mean distance, so that turns and shifts weigh alike.
    tnl_vector_3 shift(const tnl_vector& motion) const {
        if (m_free != Free::turnAndShift) return tnl_vector_3::Zero();
        return m_distance * motion.tail<3>();
    }
    // The exponential keeps the factor positive for every step of the solver and makes it 1 at
    // zero motion.
    double zoom(const tnl_vector& motion) const {
        return m_free == Free::turnAndZoom ? std::exp(motion[3]) : 1;
    }

    void f(const tnl_vector& motion, tnl_vector& residuals) override {
        // Zoom and K are multiplied into the turn and the shift beforehand, which leaves one
        // product and one sum for each point.
        tnl_matrix_3x3 K = m_K;
        K.diagonal().head<2>() *= zoom(motion);
        const tnl_matrix_3x3 R = K * turn(motion);
        const tnl_vector_3 t = K * shift(motion);
        for (std::size_t i = 0; i < m_x.size(); ++i) {
            const tnl_vector_3 image = R * m_local[i] + t;
            const double weight = m_sigma.empty() ? 1 : 1 / m_sigma[i];
            residuals.segment<2>(2 * i) = weight * (tmv_dehomogenize(image) - m_x[i]);
        }
    }

private:
    tmv_points_2d m_x;
    tnl_matrix_3x3 m_K;
    Free m_free;
    std::span<const double> m_sigma;
    std::vector<tnl_vector_3> m_local;
    double m_distance = 0;
};

}  // namespace

tnl_matrix_3x3 RotationFromCentre(tmv_points_2d x_Image, tmv_points_3d X_World,
                                  const tnl_matrix_3x3& K, const tnl_vector_3& C) {
    QUARNEL_CHECK(x_Image.size() == X_World.size());
    const tnl_matrix_3x3 inverseK = K.inverse();
    tnl_matrix_3x3 M = tnl_matrix_3x3::Zero();
    for (std::size_t i = 0; i < std::min(x_Image.size(), X_World.size()); ++i) {
        const tnl_vector_3 ray = inverseK * tmv_homogenize(x_Image[i]);
        // Unit lengths make each pair count alike, however far away its world point is. The ray
        // stands on the left, so the nearest rotation takes world directions to camera rays.
        M += ray.normalized() * (X_World[i] - C).normalized().transpose();
    }
    return NearestRotation(FixedSizeSVD<3, 3>(M));
}

void RefineFocalLength(tmv_points_2d x_Image, tmv_points_3d X_World, const tnl_matrix_3x3& R,
                       const tnl_vector_3& C, tnl_matrix_3x3& K) {
    // The factor s that minimises the sum of |s p - o|^2 is the sum of o.p over the sum of p.p.
    // Predictions (100, 0) and (0, 200) with observations (110, 0) and (0, 220) give 55000 / 50000
    // = 1.1. Without points it is 0 / 0, and K stays.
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
    const double cosine = d0.dot(d1) / (d0.norm() * d1.norm()), cosine2 = cosine * cosine;
    // In units of the present focal lengths, a ray is (u, s) with s the factor sought, so s = 1
    // means no change.
    const tnl_vector_2 u0 = FromPrincipalPoint(K, x_Image[0]).cwiseQuotient(FocalLengths(K));
    const tnl_vector_2 u1 = FromPrincipalPoint(K, x_Image[1]).cwiseQuotient(FocalLengths(K));
    const double t0 = u0.squaredNorm(), t1 = u1.squaredNorm(), h = u0.dot(u1);

    // The rays (u0, s) and (u1, s) make that angle, or its supplement, where a s^4 + b s^2 + c = 0.
    const double a = cosine2 - 1, b = (t0 + t1) * cosine2 - 2 * h, c = cosine2 * t0 * t1 - h * h;
    // The equation is (h + s^2)^2 = cosine^2 (t0 + s^2)(t1 + s^2). A negative discriminant gives
    // NaN, which fails the test s2 > 0 below and leaves the factor at 0.
    const double root = std::sqrt(b * b - 4 * a * c);
    double factor = 0;
    for (const double s2 : {(-b - root) / (2 * a), (-b + root) / (2 * a)}) {
        // Two points to one side of the principal point may have two focal lengths.
        const bool is_nearer =
            factor == 0 || std::abs(std::log(s2)) < 2 * std::abs(std::log(factor));
        // Squaring lost the sign of the cosine, which h + s2 restores. For u = (1, 0) and (-1, 0)
        // at 60 degrees, s2 is 3 or 1/3 and h is -1: 3 passes, while 1/3 belongs to 120 degrees.
        // Nearness is measured by ratio, and log(s2) is twice the log of the factor.
        if (s2 > 0 && (h + s2) * cosine >= 0 && is_nearer) factor = std::sqrt(s2);
    }
    return ScaleFocalLengths(K, factor);
}

void ResectWithKnownCentre(tmv_points_2d x_Image, tmv_points_3d X_World, const tnl_matrix_3x3& K,
                           const tnl_vector_3& C, tnl_matrix_3x3& Kout, tnl_matrix_3x3& Rout) {
    QUARNEL_CHECK(x_Image.size() == X_World.size());
    const std::size_t n = std::min(x_Image.size(), X_World.size());
    const tmv_points_2d x = x_Image.first(n);
    const tmv_points_3d X = X_World.first(n);
    Kout = K;
    // The focal length has to come first, since the rotation is fitted to rays that depend on it.
    // If none is found, the rotation is still fitted, with the focal lengths of K.
    if (n == 2) {
        FocalLengthFromTwoPoints(x, X, C, Kout);
        Rout = RotationFromCentre(x, X, Kout, C);
        return;
    }
    for (int round = 0; round < kAlternations; ++round) {
        Rout = RotationFromCentre(x, X, Kout, C);
        RefineFocalLength(x, X, Rout, C, Kout);
    }

    // Points that lie to one side leave the alternation far from its end.
    ReprojectionErrors errors(x, X, Kout, Rout, C, ReprojectionErrors::Free::turnAndZoom);
    tnl_vector motion = tnl_vector::Zero(errors.n_unknowns());
    // Without convergence the result of the alternation stands.
    if (!tnl_levenberg_marquardt().minimize(errors, motion)) return;
    ScaleFocalLengths(Kout, errors.zoom(motion));
    // The turn acts in camera axes, after the old rotation, and so multiplies from the left.
    Rout = errors.turn(motion) * Rout;
}

bool RefinePose(tmv_points_2d x_Image, tmv_points_3d X_World, std::span<const double> sigma,
                const tnl_matrix_3x3& K, tnl_matrix_3x3& R, tnl_vector_3& C) {
    // Unequal lists end here instead of being cut to the shorter one, before the residuals index
    // all three by the same i.
    if (!QUARNEL_CHECK(x_Image.size() == X_World.size() && x_Image.size() == sigma.size())) {
        return false;
    }
    ReprojectionErrors errors(x_Image, X_World, K, R, C, ReprojectionErrors::Free::turnAndShift,
                              sigma);
    tnl_vector motion = tnl_vector::Zero(errors.n_unknowns());
    if (!tnl_levenberg_marquardt().minimize(errors, motion)) return false;
    R = errors.turn(motion) * R;
    // A point goes to R (X - C) + shift with the new R, which equals R (X - C') for C' = C - R^T
    // shift. R must therefore be updated first. With R the identity, a shift of (0, 0, 1) moves
    // the centre by -1 along z.
    C -= R.transpose() * errors.shift(motion);
    return true;
}

}  // namespace ResectioningUtils
