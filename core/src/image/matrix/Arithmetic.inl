// Matrix: element-wise arithmetic, products and reductions.

#include <algorithm>
#include <functional>
#include <limits>
#include <numeric>

#include "core/src/image/matrix/Elements.h"

namespace quarnel {
namespace {

constexpr double kLargestFloat = std::numeric_limits<float>::max();

template <typename T, typename Map>
bool mapComplex(Matrix<T>& out, const Matrix<T>& in, Map map) {
    if (!elements::shapeLike(out, in)) return false;
    elements::forEach(in, [&](unsigned int row, unsigned int column) {
        const std::complex<T> result = map(elements::complexAt(in, row, column));
        out.setValue(row, column, result.real(), result.imag());
    });
    return true;
}

/// Adds a * b to `sum`, where `Element` is `T` or its complex form.
template <typename Element, typename T>
void addProduct(Matrix<T>& sum, const Matrix<T>& a, const Matrix<T>& b) {
    const unsigned int columns = b.getNumberOfColumns();
    elements::forEach(a, [&](unsigned int row, unsigned int k) {
        const Element factor = reinterpret_cast<const Element*>(a.getRowAddress(row))[k];
        const auto* terms = reinterpret_cast<const Element*>(b.getRowAddress(k));
        auto* sums = reinterpret_cast<Element*>(sum.getRowAddress(row));
        for (unsigned int column = 0; column < columns; ++column) {
            sums[column] += factor * terms[column];
        }
    });
}

/// The element of `region` that comes first in `order`, or `start` if none comes before that.
template <typename T, typename Order>
bool findExtreme(T& value, const Matrix<T>& matrix, const Rectangle& region, T start, Order order) {
    if (!matrix.isReal() || elements::isEmpty(matrix) || !elements::contains(matrix, region)) {
        return false;
    }
    const Size size = region.getSize();
    if (size.getWidth() == 0 || size.getHeight() == 0) {
        if constexpr (std::is_same_v<T, float>) return false;
        value = start;
        return true;
    }
    T extreme = start * std::numeric_limits<T>::infinity();
    for (unsigned int y = 0; y < size.getHeight(); ++y) {
        const T* row = matrix.getRowAddress(region.getY() + y) + region.getX();
        for (unsigned int x = 0; x < size.getWidth(); ++x)
            extreme = std::min(extreme, row[x], order);
    }
    value = extreme;
    return true;
}

}  // namespace

template <typename T>
bool Matrix<T>::add(Matrix& out, const Matrix& other) const {
    return elements::mapScalars(out, std::plus<T>(), *this, other);
}

template <typename T>
bool Matrix<T>::subtract(Matrix& out, const Matrix& other) const {
    return elements::mapScalars(out, std::minus<T>(), *this, other);
}

template <typename T>
bool Matrix<T>::add(Matrix& out, T real, T imaginary) const {
    if (isReal())
        return elements::mapScalars(
            out, [=](T value) { return value + real; }, *this);
    return mapComplex(out, *this,
                      [=](auto value) { return value + std::complex(real, imaginary); });
}

template <typename T>
bool Matrix<T>::multiply(Matrix& out, T value) const {
    return elements::mapScalars(
        out, [=](T part) { return part * value; }, *this);
}

template <typename T>
bool Matrix<T>::multiply(Matrix& out, T real, T imaginary) const {
    if (isReal()) return multiply(out, real);
    return mapComplex(out, *this,
                      [=](auto value) { return value * std::complex(real, imaginary); });
}

template <typename T>
void Matrix<T>::multiply(T value) {
    multiply(*this, value);
}

template <typename T>
bool Matrix<T>::multiply(Matrix& out, const Matrix& other) const {
    if (_columns != other._rows || _type != other._type) return false;
    if (std::is_same_v<T, float> && !isReal()) return false;
    return elements::throughTemporary(out, [&](Matrix& product) {
        if (!product.setToZeros(_rows, other._columns, _type)) return false;
        if (isReal()) {
            addProduct<T>(product, *this, other);
        } else {
            addProduct<std::complex<T>>(product, *this, other);
        }
        return true;
    });
}

template <typename T>
bool Matrix<T>::multiply(std::vector<T>& out, const std::vector<T>& x) const {
    if (!isReal() || x.size() != _columns) return false;
    std::vector<T> product(_rows);
    for (unsigned int row = 0; row < _rows; ++row) {
        product[row] = std::inner_product(x.begin(), x.end(), getRowAddress(row), T{0});
    }
    out = std::move(product);
    return true;
}

template <typename T>
bool Matrix<T>::multiplyLeft(std::vector<T>& out, const std::vector<T>& x) const {
    if (!isReal() || x.size() != _rows) return false;
    std::vector<T> product(_columns);
    elements::forEach(*this, [&](unsigned int row, unsigned int column) {
        product[column] += x[row] * getValue(row, column);
    });
    out = std::move(product);
    return true;
}

template <typename T>
bool Matrix<T>::addOuterProduct(const Point<T>& a, const Point<T>& b) {
    if (_rows == 0 && _columns == 0 && !setToZeros(3, 3)) return false;
    if (!elements::hasShape(*this, 3, 3)) return false;
    const T left[] = {a.getX(), a.getY(), a.getZ()};
    const T right[] = {b.getX(), b.getY(), b.getZ()};
    elements::forEach(*this, [&](unsigned int row, unsigned int column) {
        (*this)(row, column) += left[row] * right[column];
    });
    return true;
}

template <typename T>
bool Matrix<T>::transpose(Matrix& out) const {
    return elements::throughTemporary(out, [&](Matrix& result) {
        if (!result.setParameters(_columns, _rows, _type)) return false;
        elements::forEach(*this, [&](unsigned int row, unsigned int column) {
            result.setValue(column, row, getValue(row, column), getImaginaryValue(row, column));
        });
        return true;
    });
}

template <typename T>
Matrix<T> Matrix<T>::transpose() const {
    Matrix result;
    transpose(result);
    return result;
}

template <typename T>
Matrix<T> Matrix<T>::operator+(const Matrix& other) const {
    Matrix result;
    add(result, other);
    return result;
}

template <typename T>
Matrix<T> Matrix<T>::operator+(T value) const {
    Matrix result;
    add(result, value, 0);
    return result;
}

template <typename T>
Matrix<T> Matrix<T>::operator-(const Matrix& other) const {
    Matrix result;
    subtract(result, other);
    return result;
}

template <typename T>
Matrix<T> Matrix<T>::operator*(const Matrix& other) const {
    Matrix result;
    multiply(result, other);
    return result;
}

template <typename T>
Point<T> Matrix<T>::operator*(const Point<T>& point) const {
    const auto component = [&](unsigned int row) -> T {
        if (!isReal() || _columns != 3 || row >= _rows) return 0;
        const T* values = getRowAddress(row);
        return values[0] * point.getX() + values[1] * point.getY() + values[2] * point.getZ();
    };
    return {component(0), component(1), component(2)};
}

template <typename T>
T Matrix<T>::sum() const {
    return sumRegion(elements::bounds(*this));
}

template <typename T>
T Matrix<T>::sumRow(unsigned int row) const {
    return sumRegion(Rectangle(0, static_cast<int>(row), Size(_columns, 1)));
}

template <typename T>
T Matrix<T>::sumColumn(unsigned int column) const {
    return sumRegion(Rectangle(static_cast<int>(column), 0, Size(1, _rows)));
}

template <typename T>
T Matrix<T>::sumRegion(const Rectangle& region) const {
    const Rectangle inside = Rectangle::intersection(region, elements::bounds(*this));
    double total = 0;
    for (int row = inside.getY(); row < inside.getTop(); ++row) {
        for (int column = inside.getX(); column < inside.getRight(); ++column) {
            total += getValue(row, column);
        }
    }
    return static_cast<T>(std::is_same_v<T, float> ? std::min(total, kLargestFloat) : total);
}

template <typename T>
bool Matrix<T>::getMinimum(T& value, const Rectangle& region) const {
    return findExtreme<T>(value, *this, region, kLargestFloat, std::less<T>());
}

template <typename T>
bool Matrix<T>::getMaximum(T& value, const Rectangle& region) const {
    return findExtreme<T>(value, *this, region, -kLargestFloat, std::greater<T>());
}

template <typename T>
bool Matrix<T>::energy(Matrix& out) const {
    return elements::throughTemporary(out, [&](Matrix& result) {
        if (!result.setParameters(_rows, _columns, REAL)) return false;
        elements::forEach(*this, [&](unsigned int row, unsigned int column) {
            result(row, column) = getMagnitude(row, column);
        });
        const T mean = result.sum() / (static_cast<T>(_rows) * static_cast<T>(_columns));
        return elements::mapScalars(
            result, [=](T a) { return (a - mean) * (a - mean); }, result);
    });
}

}  // namespace quarnel
