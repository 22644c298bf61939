// Matrix: inverse, determinant, singular values and pseudo-inverse, all in double precision.

#include <Eigen/SVD>
#include <algorithm>

#include "core/src/image/matrix/Elements.h"

namespace quarnel {
namespace {

using Doubles = Matrix<double>;

template <typename T>
bool isRealAndSquare(const Matrix<T>& matrix) {
    return matrix.isReal() && !elements::isEmpty(matrix) &&
           matrix.getNumberOfRows() == matrix.getNumberOfColumns();
}

template <typename T>
bool isFinite(const Matrix<T>& matrix) {
    bool finite = true;
    elements::forEach(matrix,
                      [&](auto row, auto column) { finite &= std::isfinite(matrix(row, column)); });
    return finite;
}

unsigned int findPivot(const Doubles& a, unsigned int column) {
    unsigned int pivot = column;
    for (unsigned int row = column + 1; row < a.getNumberOfRows(); ++row) {
        if (std::abs(a(row, column)) > std::abs(a(pivot, column))) pivot = row;
    }
    return pivot;
}

void swapRows(Doubles& matrix, unsigned int first, unsigned int second) {
    double* row = matrix.getRowAddress(first);
    std::swap_ranges(row, row + matrix.getNumberOfColumns(), matrix.getRowAddress(second));
}

void subtractRow(Doubles& matrix, unsigned int target, unsigned int source, double factor) {
    double* to = matrix.getRowAddress(target);
    const double* from = matrix.getRowAddress(source);
    for (unsigned int i = 0; i < matrix.getNumberOfColumns(); ++i) to[i] -= factor * from[i];
}

/// Gaussian elimination with partial pivoting: makes `a` upper triangular and does to the rows of
/// `b`, if given, what it does to those of `a`. Returns the sign of the row permutation, or 0 for a
/// singular matrix. Unlike Eigen's, it does not allocate for the 3 x 3 matrices of every frame.
int triangulate(Doubles& a, Doubles* b) {
    int sign = 1;
    for (unsigned int k = 0; k < a.getNumberOfRows(); ++k) {
        const unsigned int pivot = findPivot(a, k);
        if (a(pivot, k) == 0) return 0;
        if (pivot != k) {
            swapRows(a, k, pivot);
            if (b) swapRows(*b, k, pivot);
            sign = -sign;
        }
        for (unsigned int row = k + 1; row < a.getNumberOfRows(); ++row) {
            const double factor = a(row, k) / a(k, k);
            subtractRow(a, row, k, factor);
            if (b) subtractRow(*b, row, k, factor);
        }
    }
    return sign;
}

/// Replaces `b` by the solution of upper * x = b.
void substituteBack(const Doubles& upper, Doubles& b) {
    for (unsigned int k = upper.getNumberOfRows(); k-- > 0;) {
        for (unsigned int i = 0; i < b.getNumberOfColumns(); ++i) b(k, i) /= upper(k, k);
        for (unsigned int row = 0; row < k; ++row) subtractRow(b, row, k, upper(row, k));
    }
}

using Decomposition = Eigen::JacobiSVD<Eigen::MatrixXd, Eigen::HouseholderQRPreconditioner>;

template <typename T>
bool isDecomposable(const Matrix<T>& matrix) {
    return matrix.isReal() && !elements::isEmpty(matrix) &&
           matrix.getNumberOfRows() >= matrix.getNumberOfColumns() && isFinite(matrix);
}

template <typename T>
Decomposition decompose(const Matrix<T>& matrix) {
    Eigen::MatrixXd values(matrix.getNumberOfRows(), matrix.getNumberOfColumns());
    elements::forEach(matrix,
                      [&](auto row, auto column) { values(row, column) = matrix(row, column); });
    return Decomposition(values, Eigen::ComputeThinU | Eigen::ComputeThinV);
}

template <typename T>
bool assign(Matrix<T>& out, const Eigen::MatrixXd& values) {
    if (!out.setParameters(values.rows(), values.cols(), Matrix<T>::REAL)) return false;
    elements::forEach(out, [&](auto row, auto column) {
        out(row, column) = static_cast<T>(values(row, column));
    });
    return true;
}

}  // namespace

template <typename T>
bool Matrix<T>::invert(Matrix& out, double /*tolerance*/) const {
    Doubles upper;
    Doubles inverse;
    if (!isRealAndSquare(*this) || !isFinite(*this) || !copy(upper) ||
        !inverse.setToIdentity(_rows) || triangulate(upper, &inverse) == 0) {
        return false;
    }
    substituteBack(upper, inverse);
    return isFinite(inverse) && inverse.copy(out);
}

template <typename T>
bool Matrix<T>::determinant(T& value) const {
    Doubles upper;
    if (!isRealAndSquare(*this) || !copy(upper)) return false;
    double product = triangulate(upper, nullptr);
    for (unsigned int i = 0; i < _rows; ++i) product *= upper(i, i);
    value = static_cast<T>(product);
    return true;
}

template <typename T>
bool Matrix<T>::svd(Matrix& u, Matrix& s, Matrix& v) const {
    if (!isDecomposable(*this)) return false;
    const Decomposition parts = decompose(*this);
    return assign(s, parts.singularValues().asDiagonal()) && assign(u, parts.matrixU()) &&
           assign(v, parts.matrixV());
}

template <typename T>
bool Matrix<T>::pseudoinvert(Matrix& out) const {
    if (!isDecomposable(*this)) return false;
    const Decomposition parts = decompose(*this);
    constexpr double kUnitRoundoff = 1.11e-16;
    const double negligible = _rows * kUnitRoundoff * parts.singularValues()(0);
    const Eigen::VectorXd reciprocals = parts.singularValues().unaryExpr(
        [=](double sigma) { return sigma > negligible ? 1 / sigma : 0.0; });
    return assign(out, parts.matrixV() * reciprocals.asDiagonal() * parts.matrixU().transpose());
}

template bool Matrix<float>::invert(Matrix&, double) const;
template bool Matrix<float>::determinant(float&) const;
template bool Matrix<float>::svd(Matrix&, Matrix&, Matrix&) const;
template bool Matrix<float>::pseudoinvert(Matrix&) const;
template bool Matrix<double>::invert(Matrix&, double) const;
template bool Matrix<double>::determinant(double&) const;
template bool Matrix<double>::svd(Matrix&, Matrix&, Matrix&) const;
template bool Matrix<double>::pseudoinvert(Matrix&) const;

}  // namespace quarnel
