#pragma once

#include <span>
#include <vector>

#include "libs/numerics/tnl_implicit_matrix.h"

namespace Lorim {

/// A sparse matrix with the same number of entries in every row.
class SparseMatrixRowStorage final : public tnl_implicit_matrix_impl<double> {
public:
    SparseMatrixRowStorage() = default;
    SparseMatrixRowStorage(int rows, int cols, int perRow) { SetSize(rows, cols, perRow); }

    int rows() const override { return _rows; }
    int cols() const override { return _cols; }

    /// The stored entries keep their places in memory; new ones are 0.
    void SetSize(int rows, int cols, int perRow);
    /// Both lists hold a whole row. Nothing is checked.
    void SetRow(int row, std::span<const int> columns, std::span<const double> values);

    tnl_vector ColumnNorms() const;

private:
    void do_mult(tnl_const_vector_view x, tnl_vector_view y) const override;
    void do_transpose_mult(tnl_const_vector_view x, tnl_vector_view y) const override;

    int _rows = 0;
    int _cols = 0;
    int _perRow = 0;
    std::vector<int> _columns;
    std::vector<double> _values;
};

}  // namespace Lorim
