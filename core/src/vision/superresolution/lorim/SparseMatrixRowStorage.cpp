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
    m_Columns.resize(static_cast<std::size_t>(rows) * perRow);
    m_Values.resize(m_Columns.size());
    m_Rows = rows;
    m_Cols = cols;
    m_PerRow = perRow;
}

void SparseMatrixRowStorage::SetRow(int row, std::span<const int> columns,
                                    std::span<const double> values) {
    const std::ptrdiff_t first = std::ptrdiff_t{row} * m_PerRow;
    std::ranges::copy(columns, m_Columns.begin() + first);
    std::ranges::copy(values, m_Values.begin() + first);
}

tnl_vector SparseMatrixRowStorage::ColumnNorms() const {
    tnl_vector squares = tnl_vector::Zero(m_Cols);
    for (std::size_t k = 0; k < m_Values.size(); ++k) {
        squares[m_Columns[k]] += m_Values[k] * m_Values[k];
    }
    return squares.cwiseSqrt();
}

void SparseMatrixRowStorage::do_mult(tnl_const_vector_view x, tnl_vector_view y) const {
    WithRowLength(m_PerRow, [&](auto length) {
        const int* column = m_Columns.data();
        const double* value = m_Values.data();
        for (int row = 0; row < m_Rows; ++row, column += length, value += length) {
            double sum = 0;
            for (int k = 0; k < length; ++k) sum += value[k] * x[column[k]];
            y[row] = sum;
        }
    });
}

void SparseMatrixRowStorage::do_transpose_mult(tnl_const_vector_view x, tnl_vector_view y) const {
    y.setZero();
    WithRowLength(m_PerRow, [&](auto length) {
        const int* column = m_Columns.data();
        const double* value = m_Values.data();
        for (int row = 0; row < m_Rows; ++row, column += length, value += length) {
            const double factor = x[row];
            for (int k = 0; k < length; ++k) y[column[k]] += value[k] * factor;
        }
    });
}

}  // namespace Lorim
