#include "capture/subject/geometry/RadialRoot.h"

#include <cmath>

namespace CorePandrelTypesUtils {
namespace {

/// The root of value + slope x + curve x^2 that lies nearer to zero, or the parabola's vertex
/// when it has none.
double StepAlongParabola(double value, double slope, double curve) {
    const double discriminant = slope * slope - 4 * curve * value;
    if (discriminant < 0) return -slope / (2 * curve);
    // This form does not cancel for a small curve, and is Newton's step for none.
    return -2 * value / (slope + std::copysign(std::sqrt(discriminant), slope));
}

}  // namespace

double VRadialEquation::PolishRadialRoot(double i_Start, unsigned i_MaxSteps,
                                         double i_ResidualTolerance,
                                         double i_SlopeTolerance) const {
    double radius = i_Start;
    for (unsigned step = 0; step < i_MaxSteps; ++step) {
        const double square = radius * radius;
        const double residual = radius * (1 + square * (m_K1 + square * m_K2)) - m_IdealRadius;
        const double slope = 1 + square * (3 * m_K1 + 5 * m_K2 * square);
        // Negated so that NaN stops too.
        if (!(std::abs(residual) >= i_ResidualTolerance)) break;
        if (!(std::abs(slope) >= i_SlopeTolerance)) break;
        radius += StepAlongParabola(residual, slope, radius * (3 * m_K1 + 10 * m_K2 * square));
    }
    return radius;
}

}  // namespace CorePandrelTypesUtils
