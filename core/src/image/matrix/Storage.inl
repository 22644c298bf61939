// Matrix: life cycle, shape, filling and the text form.

#include <algorithm>
#include <limits>
#include <new>
#include <ostream>
#include <utility>

#include "core/src/image/matrix/Elements.h"
#include "libs/memory/HugePages.h"

namespace quarnel {
namespace {

template <typename T>
std::uint64_t packedStride(unsigned int columns, typename Matrix<T>::TypeEnum type) {
    return std::uint64_t{columns} * (type == Matrix<T>::REAL ? 1 : 2) * sizeof(T);
}

/// Writes an array into the real (0) or imaginary (1) parts of a matrix.
template <typename T>
bool fillParts(Matrix<T>& matrix, int part, const T* source, unsigned int rows,
               unsigned int columns, typename Matrix<T>::MajorEnum order) {
    if (rows == 0 || columns == 0) return matrix.setDimensions(0, 0);
    const auto type = part == 0 ? matrix.getType() : Matrix<T>::COMPLEX;
    if (!source || !matrix.setParameters(rows, columns, type)) return false;

    const std::size_t rowStep = order == Matrix<T>::ROW_MAJOR ? columns : 1;
    const std::size_t columnStep = order == Matrix<T>::ROW_MAJOR ? 1 : rows;
    elements::forEach(matrix, [&](unsigned int row, unsigned int column) {
        (&matrix(row, column))[part] = source[row * rowStep + column * columnStep];
    });
    return true;
}

}  // namespace

template <typename T>
Matrix<T>::Matrix(const Matrix& other) {
    other.copy(*this);
}

template <typename T>
Matrix<T>::Matrix(Matrix&& other) {
    *this = std::move(other);
}

template <typename T>
Matrix<T>::~Matrix() = default;

template <typename T>
Matrix<T>& Matrix<T>::operator=(const Matrix& other) {
    other.copy(*this);
    return *this;
}

template <typename T>
Matrix<T>& Matrix<T>::operator=(const Matrix<Other>& other) {
    other.copy(*this);
    return *this;
}

template <typename T>
Matrix<T>& Matrix<T>::operator=(Matrix&& other) {
    // Storage of the right shape stays where it is, since callers may hold its address.
    if (!other._heap || _referenceAssigned || elements::haveSameLayout(*this, other)) {
        return *this = other;
    }
    _heap = std::move(other._heap);
    _data = other._data;
    _rows = other._rows;
    _columns = other._columns;
    _type = other._type;
    _stride = other._stride;
    other.deallocate();
    return *this;
}

template <typename T>
bool Matrix<T>::copy(Matrix<float>& destination) const {
    return elements::mapScalars(
        destination, [](T value) { return static_cast<float>(value); }, *this);
}

template <typename T>
bool Matrix<T>::copy(Matrix<double>& destination) const {
    return elements::mapScalars(
        destination, [](T value) { return double{value}; }, *this);
}

template <typename T>
bool Matrix<T>::allocate(unsigned int rows, unsigned int columns, TypeEnum type) {
    deallocate();
    if (rows > 0 && columns > 0) {
        const std::uint64_t stride = packedStride<T>(columns, type);
        const std::uint64_t count = stride / sizeof(T) * rows;
        if (stride <= std::numeric_limits<unsigned int>::max() &&
            stride * rows <= std::numeric_limits<std::ptrdiff_t>::max()) {
            if (count > kInlineCapacity) {
                _heap.reset(new (std::nothrow) T[count]);
                preferHugePages(_heap.get(), count * sizeof(T));
            }
            _data = count > kInlineCapacity ? _heap.get() : _inline;
        }
        if (!_data) {
            if constexpr (std::is_same_v<T, double>) throw std::bad_alloc();
            return false;
        }
        _stride = static_cast<unsigned int>(stride);
    }
    _rows = rows;
    _columns = columns;
    _type = type;
    return true;
}

template <typename T>
void Matrix<T>::deallocate() {
    _heap.reset();
    _data = nullptr;
    _rows = _columns = _stride = 0;
    _referenceAssigned = false;
}

template <typename T>
bool Matrix<T>::setParameters(unsigned int rows, unsigned int columns, TypeEnum type) {
    if (rows == _rows && columns == _columns && type == _type) return true;
    return !_referenceAssigned && allocate(rows, columns, type);
}

template <typename T>
bool Matrix<T>::setDimensions(unsigned int rows, unsigned int columns) {
    return setParameters(rows, columns, _type);
}

template <typename T>
bool Matrix<T>::setType(TypeEnum type) {
    return !_referenceAssigned && setParameters(_rows, _columns, type);
}

template <typename T>
bool Matrix<T>::setToZeros(unsigned int rows, unsigned int columns) {
    return setToZeros(rows, columns, _type);
}

template <typename T>
bool Matrix<T>::setToZeros(unsigned int rows, unsigned int columns, TypeEnum type) {
    if (!setParameters(rows, columns, type)) return false;
    clear();
    return true;
}

template <typename T>
bool Matrix<T>::setToIdentity(unsigned int order) {
    if (!setToZeros(order, order, REAL)) return false;
    for (unsigned int i = 0; i < order; ++i) setValue(i, i, 1);
    return true;
}

template <typename T>
void Matrix<T>::clear() {
    // Row by row: what lies between the rows of a reference belongs to the caller.
    for (unsigned int row = 0; _data && row < _rows; ++row) {
        std::fill_n(getRowAddress(row), elements::rowLength(*this), T{0});
    }
}

template <typename T>
bool Matrix<T>::assignReference(T* address, unsigned int rows, unsigned int columns, TypeEnum type,
                                unsigned int stride) {
    if (stride < packedStride<T>(columns, type)) return false;
    deallocate();
    _data = address;
    _rows = rows;
    _columns = columns;
    _type = type;
    _stride = stride;
    _referenceAssigned = true;
    return true;
}

template <typename T>
bool Matrix<T>::assignReference(T* address, unsigned int rows, unsigned int columns,
                                TypeEnum type) {
    const auto stride = static_cast<unsigned int>(packedStride<T>(columns, type));
    return assignReference(address, rows, columns, type, stride);
}

template <typename T>
bool Matrix<T>::releaseReference() {
    if (!_referenceAssigned) return false;
    deallocate();
    return true;
}

template <typename T>
void Matrix<T>::setValues(T value) {
    setRealValues(value);
}

template <typename T>
void Matrix<T>::setRealValues(T value) {
    elements::forEach(*this, [&](auto row, auto column) { setValue(row, column, value); });
}

template <typename T>
void Matrix<T>::setImaginaryValues(T value) {
    elements::forEach(*this, [&](auto row, auto column) { setImaginaryValue(row, column, value); });
}

template <typename T>
bool Matrix<T>::setRealValues(const T* source, unsigned int rows, unsigned int columns,
                              MajorEnum order) {
    return fillParts(*this, 0, source, rows, columns, order);
}

template <typename T>
bool Matrix<T>::setImaginaryValues(const T* source, unsigned int rows, unsigned int columns,
                                   MajorEnum order) {
    return fillParts(*this, 1, source, rows, columns, order);
}

template <typename T>
bool Matrix<T>::setValues(const T* real, const T* imaginary, unsigned int rows,
                          unsigned int columns, MajorEnum order) {
    if (imaginary && !setImaginaryValues(imaginary, rows, columns, order)) return false;
    return setRealValues(real, rows, columns, order);
}

template <typename T>
void Matrix<T>::set(const Matrix& other) {
    for (unsigned int row = 0; row < std::min(_rows, other._rows); ++row) {
        for (unsigned int column = 0; column < std::min(_columns, other._columns); ++column) {
            setValue(row, column, other.getValue(row, column));
        }
    }
}

template <typename T>
void Matrix<T>::setColumn(const Point<T>& point, unsigned int column) {
    if (column >= _columns) return;
    const T values[] = {point.getX(), point.getY(), point.getZ()};
    for (unsigned int row = 0; row < std::min(_rows, 3U); ++row) setValue(row, column, values[row]);
}

template <typename T>
void Matrix<T>::write(std::ostream& stream) const {
    elements::forEach(*this, [&](unsigned int row, unsigned int column) {
        stream << getValue(row, column) << ' ' << getImaginaryValue(row, column) << "i   ";
        if (column + 1 == _columns) stream << std::endl;
    });
}

}  // namespace quarnel
