#include "libs/multiview/solvers/PolynomialRoots.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

/// Whether the root that c0 adds to those of c1 x^2 + c2 x + c3 is more than 1e8 times as large.
/// The coefficients alone do not tell, since they depend on the unit of x.
bool IsNegligible(double c0, double c1, double c2, double c3) {
    const double others = std::max(std::abs(c2 / c1), std::sqrt(std::abs(c3 / c1)));
    return c0 == 0 || std::abs(c0) * others < 1e-8 * std::abs(c1);
}

/// Wins back what the closed form loses on roots far smaller than another.
double Polished(double root, double c0, double c1, double c2, double c3) {
    const auto value = [&](double x) { return ((c0 * x + c1) * x + c2) * x + c3; };
    for (int step = 0; step < 3; ++step) {
        const double next = root - value(root) / ((3 * c0 * root + 2 * c1) * root + c2);
        if (!(std::abs(value(next)) < std::abs(value(root)))) break;
        root = next;
    }
    return root;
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
    if (b == 0) return {{root / (2 * a), -root / (2 * a)}, 2};
    // The other sign of the square root would cancel.
    const double q = -(b + std::copysign(root, b)) / 2;
    return b < 0 ? RealRoots{{q / a, c / q}, 2} : RealRoots{{c / q, q / a}, 2};
}

RealRoots SolveCubic(double c0, double c1, double c2, double c3) {
    if (IsNegligible(c0, c1, c2, c3)) return SolveQuadratic(c1, c2, c3);
    const double a1 = c1 / c0, a2 = c2 / c0, a3 = c3 / c0;
    RealRoots roots = SolveDepressedCubic((a1 * a1 - 3 * a2) / 9,
                                          (2 * a1 * a1 * a1 - 9 * a1 * a2 + 27 * a3) / 54);
    for (double& root : roots.values) root = Polished(root - a1 / 3, 1, a1, a2, a3);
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
