#include "libs/multiview/solvers/PolynomialRoots.h"

#include <cmath>
#include <numbers>

namespace {

bool IsNegligible(double coefficient, double other) {
    return !(std::abs(coefficient / other) >= 1e-8);
}

/// The roots of t^3 - 3 Q t + 2 R, by the formulae of Cardano and Viete.
RealRoots SolveDepressedCubic(double Q, double R) {
    if (R == 0 && Q == 0) return {{0, 0, 0}, 3};
    const double excess = R * R - Q * Q * Q;
    if (excess > 0) {
        const double A = (R >= 0 ? -1 : 1) * std::cbrt(std::sqrt(excess) + std::abs(R));
        return {{A + Q / A}, 1};
    }
    if (!(Q > 0)) return {};
    const double q = std::sqrt(Q);
    if (excess == 0) return R > 0 ? RealRoots{{-2 * q, q, q}, 3} : RealRoots{{-q, -q, 2 * q}, 3};

    const double theta = std::acos(R / (q * q * q));
    if (!std::isfinite(theta)) return {};
    const auto root = [&](int turns) {
        return -2 * q * std::cos((theta + 2 * std::numbers::pi * turns) / 3);
    };
    return {{root(0), root(1), root(-1)}, 3};
}

}  // namespace

RealRoots SolveQuadratic(double a, double b, double c) {
    const double discriminant = b * b - 4 * a * c;
    if (!(discriminant >= 0)) return {};
    const double root = std::sqrt(discriminant);
    return {{(root - b) / (2 * a), (-b - root) / (2 * a)}, 2};
}

RealRoots SolveCubic(double c0, double c1, double c2, double c3) {
    if (IsNegligible(c0, c1) || IsNegligible(c0, c2) || IsNegligible(c0, c3)) {
        return SolveQuadratic(c1, c2, c3);
    }
    const double a1 = c1 / c0, a2 = c2 / c0, a3 = c3 / c0;
    RealRoots roots = SolveDepressedCubic((a1 * a1 - 3 * a2) / 9,
                                          (2 * a1 * a1 * a1 - 9 * a1 * a2 + 27 * a3) / 54);
    for (double& root : roots.values) root -= a1 / 3;
    return roots;
}

void SolveQuadratic(double a, double b, double c, std::vector<double>& roots) {
    const RealRoots found = SolveQuadratic(a, b, c);
    roots.assign(found.begin(), found.end());
}

void SolveCubic(double c0, double c1, double c2, double c3, std::vector<double>& roots) {
    const RealRoots found = SolveCubic(c0, c1, c2, c3);
    roots.assign(found.begin(), found.end());
}
