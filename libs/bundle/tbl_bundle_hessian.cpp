/*
 * Adds weighted priors to a reprojection operator and keeps its own copy of the diagonal blocks in
 * step with the sum. set_reprojection_term replaces everything, so it must come before the
 * add_prior_term calls of the same round. Both mark the block-diagonal matrices stale, and
 * refresh_diagonal rebuilds them when they are next needed.
 */
#include "libs/bundle/tbl_bundle_hessian.h"

#include "libs/numerics/tnl_implicit_operators.h"
#include "libs/numerics/tnl_pseudo_inverse.h"

namespace {

/// The parameters of one block, such as those of a lens, can differ in unit by many powers of ten.
/// Scaling the strong ones down keeps the weak ones from counting as zero.
void invert_block(const tnl_matrix& block, Eigen::Ref<tnl_matrix> inverse) {
    // A diagonal entry of 1e8 gets a scale near 1e-4 and ends up near 1, while an entry of 0 gets
    // a scale of 1, so nothing is divided by zero.
    const tnl_vector scale = (1 + block.diagonal().array().sqrt()).inverse();
    tnl_symmetric_pseudo_inverse(scale.asDiagonal() * block * scale.asDiagonal(), inverse);
    // Scaling both sides again undoes the first scaling: for an invertible block, S (S B S)^-1 S =
    // B^-1.
    inverse = scale.asDiagonal() * inverse * scale.asDiagonal();
}

}  // namespace

void tbl_bundle_hessian::set_reprojection_term(const tnl_implicit_matrix<double>& H,
                                               const tbl_diagonal_blocks& blocks,
                                               solver solve_term) {
    _H = H;
    _solve_term = std::move(solve_term);
    _blocks = blocks;
    _diagonal_valid = false;
}

void tbl_bundle_hessian::add_prior_term(double weight, const tnl_implicit_matrix<double>& J,
                                        const tbl_diagonal_blocks& blocks) {
    // A prior may give fewer blocks than the whole; those it leaves out add nothing.
    tnl_require(blocks.size() <= _blocks.size());
    const tnl_implicit_matrix<double> JtJ =
        std::make_shared<tnl_implicit_matrix_AtA_impl<double>>(J);
    _H += weight * JtJ;
    _diagonal_valid = false;
    for (std::size_t i = 0; i < blocks.size(); ++i) {
        const tnl_matrix& added = blocks[i];
        if (added.size() == 0) continue;
        // A block that the reprojection term left empty takes its shape from the first prior that
        // touches it.
        if (_blocks[i].size() == 0) _blocks[i].setZero(added.rows(), added.cols());
        tnl_require(_blocks[i].rows() == added.rows() && _blocks[i].cols() == added.cols());
        _blocks[i] += weight * added;
    }
}

void tbl_bundle_hessian::mult(tnl_const_vector_view x, tnl_vector_view y) {
    _H->mult(x, y);
}

void tbl_bundle_hessian::precondition(tnl_const_vector_view x, tnl_vector_view y) {
    refresh_diagonal();
    _inverse_diagonal->mult(x, y);
}

void tbl_bundle_hessian::block_diag_mult(tnl_const_vector_view x, tnl_vector_view y) {
    refresh_diagonal();
    _diagonal->mult(x, y);
}

bool tbl_bundle_hessian::solve(tnl_const_vector_view x, tnl_vector_view y) {
    if (!_solve_term || !_solve_term(_blocks, x, y)) return false;

    // The solver misses whatever priors add outside the diagonal blocks, so its answer is checked.
    tnl_vector residual(x.size());
    tnl_vector scaled(x.size());
    mult(y, residual);
    residual -= x;
    precondition(residual, scaled);
    // The squared size of the residual, measured with the preconditioner. The limit of 1e-6 below
    // thus allows a relative error of 1e-3, and a NaN fails the comparison and rejects the answer.
    const double error = residual.dot(scaled);
    precondition(x, scaled);
    return error <= 1e-6 * x.dot(scaled);
}

void tbl_bundle_hessian::refresh_diagonal() {
    if (_diagonal_valid) return;
    const int count = static_cast<int>(_blocks.size());
    if (!_diagonal) {
        _diagonal.emplace(count);
        _inverse_diagonal.emplace(count);
    }
    // The block structure is fixed by the first build, so a later one must have the same count and
    // sizes.
    tnl_require(_diagonal->n_block_rows() == count);
    _diagonal->clear();
    _inverse_diagonal->clear();
    for (int i = 0; i < count; ++i) {
        const int size = static_cast<int>(_blocks[i].rows());
        _diagonal->set_block(_blocks[i], i);
        invert_block(_blocks[i], _inverse_diagonal->reserve_block(size, size, i, i));
    }
    _diagonal->finalise();
    _inverse_diagonal->finalise();
    // Set last, so that after a throw the diagonal still counts as stale.
    _diagonal_valid = true;
}
