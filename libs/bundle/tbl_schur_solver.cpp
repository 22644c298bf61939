/*
 * Solves the normal equations by splitting the block columns in two. The constructor picks columns
 * to eliminate, whose mutual part of H is block diagonal, and gives the others consecutive offsets
 * in a smaller dense system. Each `solve` builds that system from the current values of J,
 * subtracts what every eliminated point contributes, factors it, and substitutes back to get the
 * points. `_row`, `_couplings` and `_reduced` are scratch members that each step overwrites, so
 * one solver cannot run two solves at once.
 */
#include "libs/bundle/tbl_schur_solver.h"

#include <Eigen/Cholesky>
#include <algorithm>
#include <numeric>

#include "libs/numerics/tnl_pseudo_inverse.h"

namespace {

// The padded 4-vectors and 4x4 inverses have room for no wider column than this.
constexpr int kLargestPoint = 4;
/// Beyond this size, iterating is as quick as factoring and needs far less memory.
constexpr int kLargestReducedSystem = 2500;
/// Relative to the diagonal; it stands in for the curvature that free directions lack.
constexpr double kDamping = 1e-10;

/// Up to four `values`, padded with zeros.
tnl_vector_4 padded(const double* values, int count) {
    const auto at = [&](int k) { return k < count ? values[k] : 0.0; };
    return {at(0), at(1), at(2), at(3)};
}

}  // namespace

tbl_schur_solver::tbl_schur_solver(const tbl_block_matrix& J)
    : _J(J),
      _row_starts(J.n_block_rows() + 1, 0),
      _first_unknowns(J.n_block_cols() + 1, 0),
      _reduced_offsets(J.n_block_cols(), 0) {
    // `_row_starts` describes each row as one contiguous run of blocks, which holds only if they
    // are sorted by row.
    tnl_require(std::ranges::is_sorted(J.blocks(), {}, &block::block_row));
    for (const block& b : J.blocks()) {
        tnl_require(b.rows == 2);
        // Counts go one place late, so that the running sum turns them into starts: rows of 2 and
        // 3 blocks give 0, 2, 5.
        ++_row_starts[b.block_row + 1];
    }
    std::partial_sum(_row_starts.begin(), _row_starts.end(), _row_starts.begin());
    std::partial_sum(J.col_sizes().begin(), J.col_sizes().end(), _first_unknowns.begin() + 1);

    // This must come before the loop below, which gives offsets only to columns not marked -1.
    choose_points();
    for (int column = 0; column < J.n_block_cols(); ++column) {
        if (_reduced_offsets[column] < 0) continue;
        _reduced_offsets[column] = _reduced_size;
        _reduced_size += J.col_sizes()[column];
    }
}

// Any narrow columns that share no row will do. Those with the fewest rows are the scene's points.
void tbl_schur_solver::choose_points() {
    std::vector<point> columns(_J.n_block_cols());
    for (int column = 0; column < std::ssize(columns); ++column) columns[column].column = column;
    for (const block& b : _J.blocks()) columns[b.block_col].blocks.push_back(&b);
    std::vector<int> order(columns.size());
    std::iota(order.begin(), order.end(), 0);
    // Being stable, the sort settles ties by column number, so the choice is the same each time
    // for the same structure.
    std::ranges::stable_sort(order, {}, [&](int column) { return columns[column].blocks.size(); });

    std::vector<bool> taken(_J.n_block_rows());
    const auto is_taken = [&](const block* b) { return taken[b->block_row]; };
    for (const int column : order) {
        const auto& blocks = columns[column].blocks;
        // Two eliminated columns in one row would be coupled in H, and each could no longer be
        // inverted by itself. A narrow column without blocks passes this test and is eliminated
        // too.
        if (_J.col_sizes()[column] > kLargestPoint || std::ranges::any_of(blocks, is_taken)) {
            continue;
        }
        for (const block* b : blocks) taken[b->block_row] = true;
        _reduced_offsets[column] = -1;
    }
    for (point& p : columns) {
        if (_reduced_offsets[p.column] < 0) _points.push_back(std::move(p));
    }
}

void tbl_schur_solver::gather_row(int row) {
    _row.clear();
    for (int k = _row_starts[row]; k < _row_starts[row + 1]; ++k) {
        const block& b = _J.blocks()[k];
        const int offset = _reduced_offsets[b.block_col];
        if (offset < 0) continue;
        for (int c = 0; c < b.cols; ++c) {
            // A block's values lie row by row, so the second row's value for column c is `cols`
            // places further on.
            _row.push_back({offset + c, b.block_col, {b.values[c], b.values[b.cols + c]}});
        }
    }
}

// Adds the products between different remaining columns of J^T W J. Products within one block
// column are left out, since `add_diagonal` brings those from the caller's blocks.
void tbl_schur_solver::add_remaining_terms(const std::vector<tnl_matrix_2x2>& weights) {
    for (int row = 0; row < _J.n_block_rows(); ++row) {
        gather_row(row);
        for (const entry& a : _row) {
            const tnl_vector_2 weighted = weights[row] * a.values;
            // Stops at the first entry of a's own block column, so each pair of blocks in a row is
            // visited once. Blocks of 3 and 6 columns give 18 terms, all on one side of the
            // diagonal.
            for (const entry* b = _row.data(); b->block_col != a.block_col; ++b) {
                _reduced(b->index, a.index) += weighted.dot(b->values);
            }
        }
    }
}

// Computes J_p^T W J_r row by row, where p is the point and r a remaining column. Rows are not
// merged: an unknown that two of the point's rows share, such as a common focal length, gets two
// couplings with the same index.
void tbl_schur_solver::gather_couplings(const point& p,
                                        const std::vector<tnl_matrix_2x2>& weights) {
    _couplings.clear();
    for (const block* b : p.blocks) {
        Eigen::Matrix<double, 4, 2> transposed;
        transposed << padded(b->values, b->cols), padded(b->values + b->cols, b->cols);
        const Eigen::Matrix<double, 4, 2> weighted = transposed * weights[b->block_row];
        gather_row(b->block_row);
        for (const entry& e : _row) _couplings.push_back({weighted * e.values, e.index});
    }
}

// Subtracts C^T V^-1 C from the reduced matrix and C^T V^-1 x from the right side, where C holds
// the couplings and V is the point's diagonal block. Each unordered pair of couplings is entered
// once, and `solve` mirrors the result afterwards.
void tbl_schur_solver::eliminate(const point& p, const tnl_vector_4& x, tnl_vector& right_side) {
    for (const coupling& a : _couplings) {
        const tnl_vector_4 solved = p.inverse * a.values;
        right_side[a.index] -= solved.dot(x);
        double* const column = &_reduced(0, a.index);
        for (const coupling* b = _couplings.data(); b != &a; ++b) {
            column[b->index] -= solved.dot(b->values);
        }
        // Mirroring doubles the diagonal, so a coupling's product with itself goes in by half: for
        // a product of 4, -2 becomes -4. Two couplings a and b of one index need their cross term
        // twice, and the same doubling supplies it.
        column[a.index] -= 0.5 * solved.dot(a.values);
    }
}

void tbl_schur_solver::add_diagonal(const tbl_diagonal_blocks& blocks) {
    for (int column = 0; column < _J.n_block_cols(); ++column) {
        const int offset = _reduced_offsets[column];
        if (offset < 0) continue;
        const tnl_matrix& B = blocks[column];
        _reduced.block(offset, offset, B.rows(), B.cols()) += B;
        for (int k = 0; k < B.rows(); ++k) {
            // A diagonal entry of 5 grows by 5e-10. One that is not positive gets 1 instead, so an
            // unknown that nothing constrains has a usable pivot.
            _reduced(offset + k, offset + k) += B(k, k) > 0 ? kDamping * B(k, k) : 1.0;
        }
    }
}

bool tbl_schur_solver::solve(const std::vector<tnl_matrix_2x2>& weights,
                             const tbl_diagonal_blocks& blocks, tnl_const_vector_view x,
                             tnl_vector_view y) {
    tnl_require(std::ssize(weights) == _J.n_block_rows() &&
                std::ssize(blocks) == _J.n_block_cols());
    tnl_require(x.size() == _J.cols() && y.size() == _J.cols());
    // Returns before the dense matrix is allocated and leaves y untouched, as does a failed
    // factorisation below.
    if (_reduced_size > kLargestReducedSystem) return false;
    const auto width = [this](int column) { return _J.col_sizes()[column]; };
    const auto x_of = [&](const point& p) {
        return padded(x.data() + _first_unknowns[p.column], width(p.column));
    };
    const auto for_each_remaining = [&](auto visit) {
        for (int column = 0; column < _J.n_block_cols(); ++column) {
            const int offset = _reduced_offsets[column];
            if (offset >= 0) visit(_first_unknowns[column], offset, width(column));
        }
    };

    tnl_vector reduced(_reduced_size);
    for_each_remaining([&](int i, int r, int n) { reduced.segment(r, n) = x.segment(i, n); });
    _reduced.setZero(_reduced_size, _reduced_size);
    add_remaining_terms(weights);
    for (point& p : _points) {
        const int n = width(p.column);
        p.inverse.setZero();
        // The pseudo-inverse gives zero along directions in which the point has no curvature,
        // where a plain inverse would not exist. Entries beyond the point's width stay zero.
        tnl_symmetric_pseudo_inverse(blocks[p.column], p.inverse.topLeftCorner(n, n));
        // Acts as if the point's block were larger by the factor 1 + kDamping. Slightly less is
        // then subtracted from the reduced system, which helps it stay positive definite.
        p.inverse /= 1 + kDamping;
        gather_couplings(p, weights);
        eliminate(p, x_of(p), reduced);
    }
    // `eval` copies the transpose first, because adding it in place would read entries already
    // changed.
    _reduced += _reduced.transpose().eval();
    // The given blocks are complete, so they go in after the mirroring, which would double them.
    add_diagonal(blocks);

    // Through the `Ref`, the factor is computed inside `_reduced` itself and overwrites it, which
    // saves a second dense matrix.
    const Eigen::LLT<Eigen::Ref<Eigen::MatrixXd>> factor(_reduced);
    if (factor.info() != Eigen::Success) return false;
    factor.solveInPlace(reduced);

    for_each_remaining([&](int i, int r, int n) { y.segment(i, n) = reduced.segment(r, n); });
    for (const point& p : _points) {
        // The couplings are computed again, since the scratch list holds those of only one point
        // at a time.
        gather_couplings(p, weights);
        tnl_vector_4 rest = x_of(p);
        // `reduced` now holds the solution for the remaining unknowns. The point's own equation
        // then gives V^-1 (x - C y).
        for (const coupling& c : _couplings) rest -= reduced[c.index] * c.values;
        const tnl_vector_4 solved = p.inverse * rest;
        y.segment(_first_unknowns[p.column], width(p.column)) = solved.head(width(p.column));
    }
    return true;
}
