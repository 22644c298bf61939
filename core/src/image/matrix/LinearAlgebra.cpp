// Matrix: inverse, determinant, singular values and pseudo-inverse, all in double precision.

#include <Eigen/LU>
#include <Eigen/SVD>
#include <cmath>
#include <limits>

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

/// With the largest side known, Eigen keeps the values off the heap.
template <int kLargestSide, typename T>
auto valuesOf(const Matrix<T>& matrix) {
    constexpr int kAnySide = Eigen::Dynamic;
    Eigen::Matrix<double, kAnySide, kAnySide, Eigen::ColMajor, kLargestSide, kLargestSide> values(
        matrix.getNumberOfRows(), matrix.getNumberOfColumns());
    elements::forEach(matrix,
                      [&](auto row, auto column) { values(row, column) = matrix(row, column); });
    return values;
}

/// Calls `use` with the values of a square matrix and their LU decomposition. Trackers need it for
/// every point, so that of a small one does not allocate.
template <typename T, typename Use>
auto withLU(const Matrix<T>& matrix, Use use) {
    constexpr int kSmall = 8;
    const auto decompose = [&](const auto& values) { return use(values, values.partialPivLu()); };
    return matrix.getNumberOfRows() <= kSmall ? decompose(valuesOf<kSmall>(matrix))
                                              : decompose(valuesOf<Eigen::Dynamic>(matrix));
}

/// A singular matrix whose last pivot is a rounding error, instead of zero, has an inverse of such
/// errors alone. The products that add up to each 1 of `values * inverse` then are so large that
/// rounding them leaves none of its digits. Unlike a condition number, their size does not depend
/// on the units of the rows and columns.
template <typename T, typename Values>
bool isLostInRounding(const Values& values, const Values& inverse) {
    constexpr double kOneDigit = 0.1;
    constexpr double kUnitRoundoff = std::numeric_limits<T>::epsilon() / 2;
    const double largest =
        values.cwiseAbs().cwiseProduct(inverse.transpose().cwiseAbs()).rowwise().sum().maxCoeff();
    return !(largest * kUnitRoundoff < kOneDigit);
}

using Decomposition = Eigen::JacobiSVD<Eigen::MatrixXd, Eigen::HouseholderQRPreconditioner>;

template <typename T>
bool isDecomposable(const Matrix<T>& matrix) {
    return matrix.isReal() && !elements::isEmpty(matrix) &&
           matrix.getNumberOfRows() >= matrix.getNumberOfColumns() && isFinite(matrix);
}

template <typename T>
Decomposition decompose(const Matrix<T>& matrix) {
    return Decomposition(valuesOf<Eigen::Dynamic>(matrix),
                         Eigen::ComputeThinU | Eigen::ComputeThinV);
}

/// False if a value is, or as a `T` becomes, infinite or no number.
template <typename T>
bool assign(Matrix<T>& out, const Eigen::Ref<const Eigen::MatrixXd>& values) {
    if (!values.cast<T>().allFinite()) return false;
    if (!out.setParameters(values.rows(), values.cols(), Matrix<T>::REAL)) return false;
    elements::forEach(out, [&](auto row, auto column) {
        out(row, column) = static_cast<T>(values(row, column));
    });
    return true;
}

}  // namespace

template <typename T>
bool Matrix<T>::invert(Matrix& out, double /*tolerance*/) const {
    if (!isRealAndSquare(*this) || !isFinite(*this)) return false;
    return withLU(*this, [&]<typename Values>(const Values& values, const auto& lu) {
        if ((lu.matrixLU().diagonal().array() == 0).any()) return false;
        const Values inverse = lu.inverse();
        return !isLostInRounding<T>(values, inverse) && assign(out, inverse);
    });
}

template <typename T>
bool Matrix<T>::determinant(T& value) const {
    if (!isRealAndSquare(*this)) return false;
    value =
        static_cast<T>(withLU(*this, [](const auto&, const auto& lu) { return lu.determinant(); }));
    return true;
}

template <typename T>
bool Matrix<T>::svd(Matrix& u, Matrix& s, Matrix& v) const {
    if (!isDecomposable(*this)) return false;
    const Decomposition parts = decompose(*this);
    return assign(s, parts.singularValues().asDiagonal().toDenseMatrix()) &&
           assign(u, parts.matrixU()) && assign(v, parts.matrixV());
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
