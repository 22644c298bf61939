#pragma once

#include <complex>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "quarnel/image/Matrix.h"

/// Shapes, rows and loops that the matrix operations share.
namespace quarnel::elements {

/// The scalars in one row: twice the columns of a complex matrix.
template <typename T>
std::size_t rowLength(const Matrix<T>& matrix) {
    return std::size_t{matrix.getNumberOfColumns()} * (matrix.isReal() ? 1 : 2);
}

template <typename T>
bool isEmpty(const Matrix<T>& matrix) {
    return matrix.getNumberOfRows() == 0 || matrix.getNumberOfColumns() == 0;
}

template <typename T>
bool hasShape(const Matrix<T>& matrix, unsigned int rows, unsigned int columns) {
    return matrix.getNumberOfRows() == rows && matrix.getNumberOfColumns() == columns;
}

template <typename T>
bool haveSameLayout(const Matrix<T>& a, const Matrix<T>& b) {
    return hasShape(a, b.getNumberOfRows(), b.getNumberOfColumns()) && a.getType() == b.getType();
}

template <typename T, typename U>
bool shapeLike(Matrix<T>& out, const Matrix<U>& model) {
    return out.setParameters(model.getNumberOfRows(), model.getNumberOfColumns(),
                             model.isReal() ? Matrix<T>::REAL : Matrix<T>::COMPLEX);
}

template <typename T>
Rectangle bounds(const Matrix<T>& matrix) {
    return Rectangle(0, 0, Size(matrix.getNumberOfColumns(), matrix.getNumberOfRows()));
}

/// Whether `region` lies inside the matrix; safe against overflow.
template <typename T>
bool contains(const Matrix<T>& matrix, const Rectangle& region) {
    const Size size = region.getSize();
    return region.getX() >= 0 && region.getY() >= 0 &&
           std::int64_t{region.getX()} + size.getWidth() <= matrix.getNumberOfColumns() &&
           std::int64_t{region.getY()} + size.getHeight() <= matrix.getNumberOfRows();
}

template <typename T>
std::complex<T> complexAt(const Matrix<T>& matrix, unsigned int row, unsigned int column) {
    return {matrix.getValue(row, column), matrix.getImaginaryValue(row, column)};
}

/// Calls `visit(row, column)` for each element, along the rows.
template <typename T, typename Visit>
void forEach(const Matrix<T>& matrix, Visit visit) {
    for (unsigned int row = 0; row < matrix.getNumberOfRows(); ++row) {
        for (unsigned int column = 0; column < matrix.getNumberOfColumns(); ++column) {
            visit(row, column);
        }
    }
}

/// Gives `out` the operands' layout and sets each of its scalars to `combine` of theirs.
template <typename T, typename Combine, typename First, typename... Others>
bool mapScalars(Matrix<T>& out, Combine combine, const First& first, const Others&... others) {
    if (!(haveSameLayout(first, others) && ...) || !shapeLike(out, first)) return false;
    const std::size_t length = rowLength(out);
    const auto mapRow = [&](T* results, const auto*... operands) {
        for (std::size_t i = 0; i < length; ++i) results[i] = combine(operands[i]...);
    };
    for (unsigned int row = 0; row < out.getNumberOfRows(); ++row) {
        mapRow(out.getRowAddress(row), first.getRowAddress(row), others.getRowAddress(row)...);
    }
    return true;
}

/// Runs `operation(Matrix&)` on a temporary and hands the result to `out`, which may therefore be
/// an operand, and is unchanged after a failure.
template <typename T, typename Operation>
bool throughTemporary(Matrix<T>& out, Operation operation) {
    Matrix<T> result;
    if (!operation(result)) return false;
    if (out.isReferenceAssigned()) return result.copy(out);
    out = std::move(result);
    return true;
}

}  // namespace quarnel::elements
