/*
 * Maps image points between their observed and ideal places under radial lens distortion about a
 * centre. Correct evaluates the polynomial 1 + k1 r^2 + k2 r^4 directly, while Distort must solve
 * r + k1 r^3 + k2 r^5 for the observed radius. That solution starts from a cubic estimate, is
 * polished numerically, and is held within the radius where the polynomial stops growing.
 */
#include "capture/subject/geometry/RadialDistortion.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "capture/subject/geometry/RadialRoot.h"
#include "libs/diagnostics/Log.h"

namespace CorePandrelTypesUtils {
namespace {

// Compared with a squared radius, so it stands for a distance of 1e-6.
constexpr double kCentreRadiusSquared = 1e-12;
constexpr unsigned kPolishingSteps = 20;
/// Of the residual. Near the edge of a lens's field the equation is so flat that a small one is far
/// from the root.
constexpr double kRelativeTolerance = 1e-14;
constexpr double kSlopeTolerance = 1e-10;

/// Cardano's root of k1 x^3 + x = radius, or `radius` where his formula gives none.
double CubicEstimate(double k1, double radius) {
    if (k1 == 0) return radius;
    // Divided by k1, the equation is x^3 + x/k1 - radius/k1 = 0. With k1 = 1 and radius = 2, half
    // is -1, third is -1/3, term is about 1.264 and the root is 1.
    const double half = -radius / (2 * k1);
    const double third = -1 / (3 * k1);
    const double discriminant = half * half - third * third * third;
    // Three real roots, which happens only for a negative k1; the formula would need complex
    // numbers.
    if (discriminant < 0) return radius;

    const double term = SignedCubeRoot(std::sqrt(discriminant) - half);
    const double root = third / term + term;
    // A tiny k1 can overflow the terms above, and term can be 0.
    return std::isfinite(root) ? root : radius;
}

/// The observed radius at which r + k1 r^3 + k2 r^5 stops growing; infinite where it never does.
double EdgeOfField(double k1, double k2) {
    // The slope 1 + 3 k1 s + 5 k2 s^2, with s = r^2, is 0 at s = 2 / divisor, a form that also
    // holds for k2 = 0. With k1 = -1/3 and k2 = 0 the divisor is 2 and the edge 1. A negative
    // discriminant means that the slope has no zero.
    const double discriminant = 9 * k1 * k1 - 20 * k2;
    const double divisor = discriminant < 0 ? 0 : std::sqrt(discriminant) - 3 * k1;
    return divisor > 0 ? std::sqrt(2 / divisor) : std::numeric_limits<double>::infinity();
}

}  // namespace

VRadialDistortion::VRadialDistortion(double i_CentreX, double i_CentreY, double i_K1, double i_K2,
                                     double i_AspectRatio)
    : m_CentreX(i_CentreX),
      m_CentreY(i_CentreY),
      m_AspectRatio(i_AspectRatio),
      m_InverseAspectRatio(1 / i_AspectRatio),
      m_K1(i_K1),
      m_K2(i_K2) {}

std::shared_ptr<VRadialDistortion> VRadialDistortion::Create(
    const VCameraHardware& i_rCameraHardware, const VCameraCalibration& i_rCameraCalibration) {
    // The aspect ratio comes from the hardware and the rest from the calibration, so both must
    // describe one device.
    VANTRACE_CHECK(i_rCameraHardware.m_DeviceURN == i_rCameraCalibration.m_DeviceURN);
    const auto [x, y] = i_rCameraCalibration.m_RadialCentre;
    const auto [k1, k2] = i_rCameraCalibration.m_RadialParameters;
    return std::make_shared<VRadialDistortion>(x, y, k1, k2, i_rCameraHardware.m_AspectRatio);
}

void VRadialDistortion::Correct(double i_X, double i_Y, double& o_rX, double& o_rY) const {
    const double dx = i_X - m_CentreX;
    // Brings y to the scale of x, so that the radius is measured evenly; the inverse ratio undoes
    // this below.
    const double dy = (i_Y - m_CentreY) * m_AspectRatio;
    const double square = dx * dx + dy * dy;
    const double scale = m_K2 * square * square + (m_K1 * square + 1);
    o_rX = scale * dx + m_CentreX;
    o_rY = scale * dy * m_InverseAspectRatio + m_CentreY;
}

double VRadialDistortion::Distort(double i_X, double i_Y, double& o_rX, double& o_rY) const {
    // Without distortion the point passes through unchanged, free of rounding. The return value is
    // the x that is written.
    if (m_K1 == 0 && m_K2 == 0) {
        o_rY = i_Y;
        return o_rX = i_X;
    }
    const double dx = i_X - m_CentreX;
    const double dy = i_Y - m_CentreY;
    const double square = dx * dx + dy * dy;
    const double radius = std::sqrt(square);
    // So near the centre the point is put on it, which avoids dividing by a radius of 0.
    const double scale = square < kCentreRadiusSquared ? 0 : ObservedRadius(radius) / radius;
    o_rY = scale * dy + m_CentreY;
    return o_rX = scale * dx + m_CentreX;
}

double VRadialDistortion::ObservedRadius(double i_IdealRadius) const {
    const double edge = EdgeOfField(m_K1, m_K2);
    const double square = edge * edge;
    // The left side is the ideal radius that the edge corrects to; from there on the growing
    // branch has no solution. With k1 = -1/3 and k2 = 0 it is 2/3, so an ideal radius of 0.8 is
    // observed at 1.
    if (std::isfinite(edge) && edge * (1 + square * (m_K1 + square * m_K2)) <= i_IdealRadius) {
        return edge;
    }
    // Beyond its peak the cubic has only a negative root, while a positive k2 provides a true one.
    const double estimate = CubicEstimate(m_K1, i_IdealRadius);
    const double start = estimate < 0 ? i_IdealRadius : estimate;
    const double root = VRadialEquation{m_K1, m_K2, i_IdealRadius}.PolishRadialRoot(
        start, kPolishingSteps, i_IdealRadius * kRelativeTolerance, kSlopeTolerance);
    // Keeps a root found beyond the edge, where the polynomial no longer grows, from being
    // returned.
    return std::min(root, edge);
}

// The coordinates are passed by value, so both pointers may name the same point.
void DistortPoint(const VRadialDistortion* const* i_ppModel, const double* i_pPoint,
                  double* o_pPoint) {
    (*i_ppModel)->Distort(i_pPoint[0], i_pPoint[1], o_pPoint[0], o_pPoint[1]);
}

void CorrectPoint(const VRadialDistortion* const* i_ppModel, const double* i_pPoint,
                  double* o_pPoint) {
    (*i_ppModel)->Correct(i_pPoint[0], i_pPoint[1], o_pPoint[0], o_pPoint[1]);
}

double SignedCubeRoot(double i_Value) {
    // cbrt takes negative values, so -8 gives -2, where pow with a fractional exponent would give
    // NaN.
    return std::cbrt(i_Value);
}

}  // namespace CorePandrelTypesUtils
