#include "libs/numerics/tnl_trust.h"

#include <algorithm>
#include <cmath>

#include "libs/numerics/tnl_dfzero.h"
#include "libs/numerics/tnl_symmetric_eigensystem.h"

namespace {

/// Relative to the largest entry of the problem, as is the shift's tolerance.
constexpr double kSingular = 1e-15;
constexpr int kMaxDoublings = 64;

/// Positive while the step for a shift of the eigenvalues is longer than 1.
struct secular_eqn : tnl_dfzero_function {
    double evaluate(double shift) override {
        const auto shifted = eigenvalues.array() + shift;
        if ((shifted.abs() < kSingular).any()) return 1;
        return 1 - 1 / (coefficients.array() / shifted).matrix().norm();
    }

    tnl_vector eigenvalues;
    tnl_vector coefficients;  ///< Of -g, in the basis of eigenvectors.
};

/// The shift at which the step just has the length 1.
double find_shift(secular_eqn& equation) {
    double low = std::max(0.0, -equation.eigenvalues[0]);
    tnl_require(equation.evaluate(low) > 0);

    double high = low + 1;
    for (int tries = 1; equation.evaluate(high) > 0; ++tries) {
        tnl_require(tries < kMaxDoublings);
        high *= 2;
    }
    int status = 0;
    if (tnl_dfzero(equation, low, high, kSingular, status)) return std::max(low, high);
    tnl_require(status == tnl_dfzero_exact_zero);
    return low;
}

}  // namespace

tnl_vector tnl_trust_solve(const tnl_matrix& H, const tnl_vector& g, double radius,
                           bool& on_boundary) {
    tnl_require(g.size() > 0 && H.rows() == g.size() && H.cols() == g.size() && radius > 0);
    tnl_require(1e-15 * H.cwiseAbs().maxCoeff() > (H.transpose() - H).cwiseAbs().maxCoeff());

    // In units of the radius and of the largest entry, the same constants suit every problem.
    const double unit = std::max(radius * H.cwiseAbs().maxCoeff(), g.cwiseAbs().maxCoeff());
    tnl_matrix V;
    secular_eqn equation;
    tnl_require(
        tnl_symmetric_eigensystem<double>::compute(radius / unit * H, V, equation.eigenvalues));
    equation.coefficients = -V.transpose().lazyProduct(g) / unit;
    const tnl_vector& h = equation.coefficients;

    if (equation.eigenvalues[0] > 0) {
        const tnl_vector newton = h.cwiseQuotient(equation.eigenvalues);
        on_boundary = false;
        if (newton.norm() <= 1) return radius * V.lazyProduct(newton);
    }

    const Eigen::ArrayXd shifted = equation.eigenvalues.array() + find_shift(equation);
    tnl_vector coordinates = (shifted > kSingular).select(h.array() / shifted, 0.0);

    // The hard case: with next to no slope along the lowest eigenvector, no shift makes the step
    // long enough. The rest of the way to the boundary runs along that eigenvector.
    if (equation.eigenvalues[0] < -kSingular && coordinates.norm() < 0.999) {
        coordinates[0] = 0;
        const double reach = 0.999 * std::sqrt(1 - coordinates.squaredNorm());
        coordinates[0] = h[0] >= 0 ? reach : -reach;
    }
    on_boundary = coordinates.norm() > 0.99;
    return radius * V.lazyProduct(coordinates);
}
