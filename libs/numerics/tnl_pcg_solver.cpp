/*
 * Solves A x = b by conjugate gradients in rounds. Each round measures b - A x afresh, lets
 * tnl_pcg find a correction from zero, and adds that to x. For a nonzero b, success is reported
 * solely from such a fresh measurement. The rounds share one budget of iterations.
 */
#include "libs/numerics/tnl_pcg_solver.h"

#include <cmath>

#include "libs/numerics/tnl_pcg.h"

namespace {

/// A direction is flat if its curvature, relative to that of M, is at most this share of b's.
constexpr double kFlat = 1e-14;

using preconditioner = tnl_symmetric_preconditioner_impl<double>;

struct linear_system : tnl_preconditioned_operator {
    // Borrows both, so it must not outlive them.
    linear_system(const tnl_implicit_matrix<double>& matrix, const preconditioner& resembling)
        : A(matrix), M(resembling) {}

    void mult(tnl_const_vector_view x, tnl_vector_view y) override { A->mult(x, y); }
    void precondition(tnl_const_vector_view x, tnl_vector_view y) override { M.apply(x, y); }

    const tnl_implicit_matrix<double>& A;
    const preconditioner& M;
};

}  // namespace

bool tnl_pcg_solver::solve(const tnl_implicit_matrix<double>& A, const tnl_vector& b, tnl_vector& x,
                           int max_iterations, double tolerance, const preconditioner& M) const {
    tnl_require(b.size() == _n);
    if (b.isZero(0)) {
        x.setZero(_n);
        return true;
    }
    tnl_vector product(_n), direction(_n);
    M.apply(b, direction);
    const double enough = tolerance * direction.norm();
    A->mult(direction, product);
    // direction is M^-1 b, so direction.dot(b) is its squared length under M, which is above zero
    // because b is not zero. Products of 6 and 3 give a threshold of 2e-14.
    const double flat = kFlat * std::abs(direction.dot(product)) / direction.dot(b);

    linear_system system(A, M);
    for (int iterations = 0;;) {
        A->mult(x, product);
        tnl_pcg correction(system, b - product, flat);
        if (correction.residual_norm() <= enough) return true;
        while (correction.residual_norm() > enough && iterations < max_iterations) {
            if (!correction.next()) break;
            ++iterations;
        }
        // No step was possible: the limit is spent, the direction is flat, or a norm is NaN.
        if (correction.iterations() == 0) return false;
        // The residual has drifted from the one that it stands for, which the next round measures.
        x += correction.solution();
    }
}

bool tnl_pcg_solver::solve(const tnl_implicit_matrix<double>& A, const tnl_vector& b, tnl_vector& x,
                           int max_iterations, double tolerance) const {
    return solve(A, b, x, max_iterations, tolerance, tnl_dummy_preconditioner_impl<double>(_n));
}
