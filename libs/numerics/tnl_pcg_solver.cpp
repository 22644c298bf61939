#include "libs/numerics/tnl_pcg_solver.h"

#include "libs/numerics/tnl_pcg.h"

namespace {

using preconditioner = tnl_symmetric_preconditioner_impl<double>;

struct linear_system : tnl_preconditioned_operator {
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
    tnl_vector product(_n);
    M.apply(b, product);
    const double enough = tolerance * product.norm();

    A->mult(x, product);
    linear_system system(A, M);
    tnl_pcg correction(system, b - product);
    while (correction.residual_norm() > enough && correction.iterations() < max_iterations) {
        if (!correction.next()) break;
    }
    x += correction.solution();
    return correction.residual_norm() <= enough;
}

bool tnl_pcg_solver::solve(const tnl_implicit_matrix<double>& A, const tnl_vector& b, tnl_vector& x,
                           int max_iterations, double tolerance) const {
    return solve(A, b, x, max_iterations, tolerance, tnl_dummy_preconditioner_impl<double>(_n));
}
