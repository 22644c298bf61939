#include "libs/numerics/tnl_trust.h"

#include <algorithm>
#include <cmath>

#include "libs/numerics/tnl_dfzero.h"
#include "libs/numerics/tnl_symmetric_eigensystem.h"

namespace {

constexpr double kSingular = 1e-9;
constexpr int kMaxDoublings = 64;

/// Positive while the step for a shift of the eigenvalues is longer than the radius.
struct secular_eqn : tnl_dfzero_function {
    double evaluate(double shift) override {
        const auto shifted = eigenvalues.array() + shift;
        if ((shifted.abs() < kSingular).any()) return inverse_radius;
        return inverse_radius - 1 / (coefficients.array() / shifted).matrix().norm();
    }

    tnl_vector eigenvalues;
    tnl_vector coefficients;  ///< Of -g, in the basis of eigenvectors.
    double inverse_radius = 0;
};

/// The shift at which the step just fits the radius.
double find_shift(secular_eqn& equation) {
    double low = std::max(0.0, -equation.eigenvalues[0]);
    tnl_require(equation.evaluate(low) > 0);

    double high = low + 1;
    for (int tries = 1; equation.evaluate(high) > 0; ++tries) {
        tnl_require(tries < kMaxDoublings);
        high *= 2;
    }
    int status = 0;
    if (tnl_dfzero(equation, low, high, 1e-8, status)) return std::max(low, high);
    tnl_require(status == tnl_dfzero_exact_zero);
    return low;
}

}  // namespace

tnl_vector tnl_trust_solve(const tnl_matrix& H, const tnl_vector& g, double radius,
                           bool& on_boundary) {
    tnl_require(g.size() > 0 && H.rows() == g.size() && H.cols() == g.size() && radius > 0);
    tnl_require(1e-15 * H.cwiseAbs().maxCoeff() > (H.transpose() - H).cwiseAbs().maxCoeff());

    tnl_matrix V;
    secular_eqn equation;
    tnl_require(tnl_symmetric_eigensystem<double>::compute(H, V, equation.eigenvalues));
    equation.coefficients = -V.transpose().lazyProduct(g);
    equation.inverse_radius = 1 / radius;
    const tnl_vector& h = equation.coefficients;

    if (equation.eigenvalues[0] > 0) {
        tnl_vector newton = V.lazyProduct(h.cwiseQuotient(equation.eigenvalues));
        on_boundary = false;
        if (newton.norm() <= radius) return newton;
    }

    const Eigen::ArrayXd shifted = equation.eigenvalues.array() + find_shift(equation);
    tnl_vector coordinates = (shifted > kSingular).select(h.array() / shifted, 0.0);

    // The hard case: with next to no slope along the lowest eigenvector, no shift makes the step
    // long enough. The rest of the way to the boundary runs along that eigenvector.
    if (equation.eigenvalues[0] < -kSingular && coordinates.norm() < 0.999 * radius) {
        coordinates[0] = 0;
        const double reach = 0.999 * std::sqrt(radius * radius - coordinates.squaredNorm());
        coordinates[0] = h[0] >= 0 ? reach : -reach;
    }
    const tnl_vector s = V.lazyProduct(coordinates);
    on_boundary = s.norm() > 0.99 * radius;
    return s;
}
