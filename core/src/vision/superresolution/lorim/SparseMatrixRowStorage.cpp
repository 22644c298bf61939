/*
 * Stores column indices and values in two parallel arrays, `_perRow` entries for each row, so a
 * row's place follows from its number without an index of row starts. The products walk both
 * arrays once from front to back.
 */
#include "core/src/vision/superresolution/lorim/SparseMatrixRowStorage.h"

#include <algorithm>
#include <type_traits>

namespace Lorim {
namespace {

/// Calls `work(length)`, with a constant for the short rows that the solver spends its time on, so
/// that their loops unroll.
void WithRowLength(int length, auto work) {
    switch (length) {
        case 3: return work(std::integral_constant<int, 3>());
        case 4: return work(std::integral_constant<int, 4>());
        default: return work(length);
    }
}

}  // namespace

void SparseMatrixRowStorage::SetSize(int rows, int cols, int perRow) {
    // Widened before multiplying, as 200 million rows of 16 entries exceed an int. Old entries are
    // regrouped when `perRow` changes, so callers must set each row again.
    _columns.resize(static_cast<std::size_t>(rows) * perRow);
    _values.resize(_columns.size());
    _rows = rows;
    _cols = cols;
    _perRow = perRow;
}

void SparseMatrixRowStorage::SetRow(int row, std::span<const int> columns,
                                    std::span<const double> values) {
    const std::ptrdiff_t first = std::ptrdiff_t{row} * _perRow;
    std::ranges::copy(columns, _columns.begin() + first);
    std::ranges::copy(values, _values.begin() + first);
}

tnl_vector SparseMatrixRowStorage::ColumnNorms() const {
    tnl_vector squares = tnl_vector::Zero(_cols);
    for (std::size_t k = 0; k < _values.size(); ++k) {
        // Squares each entry by itself, so a column repeated within a row is exact only if at most
        // one of its entries is not 0, as at a model's edge.
        squares[_columns[k]] += _values[k] * _values[k];
    }
    return squares.cwiseSqrt();
}

void SparseMatrixRowStorage::do_mult(tnl_const_vector_view x, tnl_vector_view y) const {
    WithRowLength(_perRow, [&](auto length) {
        const int* column = _columns.data();
        const double* value = _values.data();
        for (int row = 0; row < _rows; ++row, column += length, value += length) {
            double sum = 0;
            for (int k = 0; k < length; ++k) sum += value[k] * x[column[k]];
            y[row] = sum;
        }
    });
}

void SparseMatrixRowStorage::do_transpose_mult(tnl_const_vector_view x, tnl_vector_view y) const {
    // Rows add their shares to scattered elements, so `y` must start from 0, and it must not
    // overlap `x`, which would be wiped here.
    y.setZero();
    WithRowLength(_perRow, [&](auto length) {
        const int* column = _columns.data();
        const double* value = _values.data();
        for (int row = 0; row < _rows; ++row, column += length, value += length) {
            const double factor = x[row];
            for (int k = 0; k < length; ++k) y[column[k]] += value[k] * factor;
        }
    });
}

}  // namespace Lorim
