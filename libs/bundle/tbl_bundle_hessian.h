#pragma once

#include <functional>
#include <optional>

#include "libs/bundle/tbl_block_matrix.h"
#include "libs/numerics/tnl_cost_function.h"

/// The Gauss-Newton Hessian of a bundle adjustment, with a block-Jacobi preconditioner.
///
/// The preconditioner is built on first use after a change. That throws tnl_exception for a
/// diagonal block that is empty, not finite, or of another size than before.
class tbl_bundle_hessian : public tnl_hessian_impl<double> {
public:
    /// Solves H y = x, taking H's diagonal blocks from its first argument.
    using solver =
        std::function<bool(const tbl_diagonal_blocks&, tnl_const_vector_view x, tnl_vector_view y)>;

    /// Starts again from the operator `H`, whose diagonal blocks are `blocks`.
    void set_reprojection_term(const tnl_implicit_matrix<double>& H,
                               const tbl_diagonal_blocks& blocks, solver solve_term = {});
    /// Adds `weight` J^T J. `blocks` are those of J^T J; empty ones count as zero.
    void add_prior_term(double weight, const tnl_implicit_matrix<double>& J,
                        const tbl_diagonal_blocks& blocks);

    void mult(tnl_const_vector_view x, tnl_vector_view y) override;
    void precondition(tnl_const_vector_view x, tnl_vector_view y) override;
    void block_diag_mult(tnl_const_vector_view x, tnl_vector_view y) override;
    bool solve(tnl_const_vector_view x, tnl_vector_view y) override;

private:
    void refresh_diagonal();

    tnl_implicit_matrix<double> _H;
    tbl_diagonal_blocks _blocks;
    solver _solve_term;
    std::optional<tbl_block_diag_matrix> _diagonal;
    std::optional<tbl_block_diag_matrix> _inverse_diagonal;
    bool _diagonal_valid = false;
};
