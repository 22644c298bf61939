#pragma once

#include <string>
#include <vector>

#include "libs/numerics/tnl_implicit_matrix.h"

/// One square matrix for each parameter block.
using tbl_diagonal_blocks = std::vector<tnl_matrix>;

/// A sparse matrix of small dense blocks on a grid of block rows and block columns.
///
/// The first pass of `add_block` or `reserve_block` calls sets the structure, and `finalise` fixes
/// it. After that, `clear` and the same sequence of calls refill the values without allocating.
/// Every misuse throws tnl_exception.
class tbl_block_matrix : public tnl_implicit_matrix_impl<double> {
public:
    struct block {
        double* values;  ///< Row by row.
        int rows;
        int cols;
        int block_row;
        int block_col;
        int first_row = 0;
        int first_col = 0;
    };

    /// No allocation, and so no block, holds more doubles than this.
    static constexpr int kChunkSize = 1 << 20;

    /// The sizes of the rows and columns are learnt from the blocks, so each needs one.
    tbl_block_matrix(int block_rows, int block_cols);
    tbl_block_matrix(std::vector<int> row_sizes, std::vector<int> col_sizes);
    tbl_block_matrix(const tbl_block_matrix&) = delete;
    tbl_block_matrix& operator=(const tbl_block_matrix&) = delete;

    int n_block_rows() const { return static_cast<int>(_row_sizes.size()); }
    int n_block_cols() const { return static_cast<int>(_col_sizes.size()); }
    /// 0 until finalised.
    int rows() const override { return _rows; }
    int cols() const override { return _cols; }
    /// In the order in which they were added.
    const std::vector<block>& blocks() const { return _blocks; }
    const std::vector<int>& col_sizes() const { return _col_sizes; }

    /// Makes room for `count` blocks.
    void resize_blocks(int count);
    /// Takes the next block of the pass, at block row `i` and block column `j`, and returns it to
    /// be filled in place before the next call. A new block is zero.
    Eigen::Map<tnl_matrix> reserve_block(int rows, int cols, int i, int j);
    /// Copies `M` into the next block of the pass. A column vector becomes one row.
    template <class Derived>
    void add_block(const Eigen::MatrixBase<Derived>& M, int i, int j);
    /// Does nothing the second time.
    void finalise();
    /// Starts the next pass.
    void clear() { _filled = 0; }

    /// The diagonal blocks of J^T diag(w) J, where J is this matrix. `out` is empty or has an entry
    /// for each block column; those of columns without a block are left alone.
    void jtwj_diagonal_blocks(const tnl_vector& w, tbl_diagonal_blocks& out) const;
    /// The same for block rows of height 2 and a weight with `e` beside its diagonal `d`.
    void jtwj_diagonal_blocks_2x2(const tnl_vector& d, const tnl_vector& e,
                                  tbl_diagonal_blocks& out) const;

    /// Writes "rows cols 0", then "row col value", counted from 1, for every entry above 1e-15.
    /// False when the file could not be written.
    bool write_triplets(const std::string& file_name) const;
    /// Draws the structure, likewise.
    bool write_eps(const std::string& file_name) const;

private:
    void do_mult(tnl_const_vector_view x, tnl_vector_view y) const override;
    void do_transpose_mult(tnl_const_vector_view x, tnl_vector_view y) const override;

    void append_block(int rows, int cols, int i, int j);
    double* allocate(std::size_t count);
    void zero_used_columns(tbl_diagonal_blocks& out) const;
    /// Calls `visit` with each block and a map of its values, of fixed size for the common shapes.
    template <class Visitor>
    void for_each_block(Visitor visit) const;

    std::vector<block> _blocks;
    std::vector<std::vector<double>> _chunks;
    std::vector<int> _row_sizes;
    std::vector<int> _col_sizes;
    std::vector<int> _used_columns;
    std::size_t _filled = 0;
    int _rows = 0;
    int _cols = 0;
    bool _building = true;
    bool _shapes_agree = true;
};

inline Eigen::Map<tnl_matrix> tbl_block_matrix::reserve_block(int rows, int cols, int i, int j) {
    if (_building && _filled == _blocks.size()) append_block(rows, cols, i, j);
    tnl_require(_filled < _blocks.size());
    const block& next = _blocks[_filled];
    tnl_require(next.rows == rows && next.cols == cols);
    tnl_require(next.block_row == i && next.block_col == j);
    ++_filled;
    return {next.values, rows, cols};
}

template <class Derived>
void tbl_block_matrix::add_block(const Eigen::MatrixBase<Derived>& M, int i, int j) {
    if constexpr (Derived::ColsAtCompileTime == 1 && Derived::RowsAtCompileTime != 1) {
        add_block(M.transpose(), i, j);
    } else {
        reserve_block(static_cast<int>(M.rows()), static_cast<int>(M.cols()), i, j) = M;
    }
}

/// A square matrix with blocks on its diagonal only.
class tbl_block_diag_matrix : public tbl_block_matrix {
public:
    explicit tbl_block_diag_matrix(int n) : tbl_block_matrix(n, n) {}

    void set_block(const tnl_matrix& M, int i) { add_block(M, i, i); }
};
