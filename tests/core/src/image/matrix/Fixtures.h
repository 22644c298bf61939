/*
 * Creates matrices for the tests, literal or pseudo-random, and checks them against reference
 * values. An expected result travels as text: numpy writes the operands to a Python process and
 * parses its answer into a complex matrix, which isNear then compares with the actual one, shape
 * first and then element by element.
 */
#pragma once

#include <gtest/gtest.h>

#include <complex>
#include <initializer_list>
#include <random>
#include <sstream>
#include <string>

#include "quarnel/image/Matrix.h"
#include "tests/support/Process.h"

namespace quarnel::test {

using Doubles = Matrix<double>;
using Floats = Matrix<float>;

// The type_identity_t keeps T from being deduced from the numbers, so it is double unless named.
// There must be at least one row, and no row may be longer than the first, which sets the width.
template <typename T = double>
Matrix<T> matrixOf(std::initializer_list<std::initializer_list<std::type_identity_t<T>>> rows) {
    Matrix<T> matrix;
    matrix.setDimensions(rows.size(), rows.begin()->size());
    unsigned int y = 0;
    for (const auto& row : rows) std::copy(row.begin(), row.end(), matrix.getRowAddress(y++));
    return matrix;
}

/// Whole numbers from 0 to 255.
inline Doubles randomMatrix(unsigned int rows, unsigned int columns,
                            Doubles::TypeEnum type = Doubles::REAL) {
    // The seed depends only on the shape, so a 3 x 4 matrix is the same in each run, and two
    // matrices of equal shape hold equal values.
    std::mt19937 random(rows * 100 + columns);
    Doubles matrix;
    matrix.setParameters(rows, columns, type);
    // Complex elements store two numbers each, so twice as many are filled.
    for (unsigned int i = 0; i < rows * columns * (matrix.isReal() ? 1 : 2); ++i) {
        matrix.getBaseAddress()[i] = random() % 256;
    }
    return matrix;
}

/// The value of a NumPy expression in the operands `a` and `b`.
inline Doubles numpy(const std::string& expression, const Doubles& a, const Doubles& b = {}) {
    std::ostringstream operands;
    // 17 significant digits are enough to restore a double exactly.
    operands.precision(17);
    a.write(operands);
    operands << ';';
    b.write(operands);
    std::istringstream answer(
        runPython("tests/core/src/image/matrix/evaluate.py", {expression}, operands.str()));
    unsigned int rows = 0, columns = 0;
    // The answer starts with its shape, followed by a real and an imaginary number for each
    // element.
    answer >> rows >> columns;
    Doubles result;
    result.setParameters(rows, columns, Doubles::COMPLEX);
    for (unsigned int i = 0; i < 2 * rows * columns; ++i) answer >> result.getBaseAddress()[i];
    return result;
}

template <typename T, typename U>
testing::AssertionResult isNear(const Matrix<T>& actual, const Matrix<U>& expected,
                                double tolerance = 0) {
    if (actual.getNumberOfRows() != expected.getNumberOfRows() ||
        actual.getNumberOfColumns() != expected.getNumberOfColumns()) {
        return testing::AssertionFailure() << "the shape is " << actual.getNumberOfRows() << " x "
                                           << actual.getNumberOfColumns();
    }
    for (unsigned int y = 0; y < actual.getNumberOfRows(); ++y) {
        for (unsigned int x = 0; x < actual.getNumberOfColumns(); ++x) {
            const std::complex<double> got(actual(y, x), actual.getImaginaryValue(y, x));
            const std::complex<double> wanted(expected(y, x), expected.getImaginaryValue(y, x));
            // Written as a negated <= so that NaN, for which the comparison is false, counts as a
            // difference.
            if (!(std::abs(got - wanted) <= tolerance)) {
                return testing::AssertionFailure()
                       << "(" << y << ", " << x << ") is " << got << ", not " << wanted;
            }
        }
    }
    return testing::AssertionSuccess();
}

}  // namespace quarnel::test
