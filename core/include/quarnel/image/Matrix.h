#pragma once

#include <cmath>
#include <cstddef>
#include <iosfwd>
#include <memory>
#include <type_traits>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"

namespace quarnel {

class Image;

/// A dense, row-major matrix of real or complex `float` or `double` elements.
///
/// A matrix owns its storage or refers to the caller's (`assignReference`). A reference is never
/// reshaped: an operation that would have to do so returns false. Results go to an `out` matrix,
/// which is given the shape it needs and may be one of the operands. The "value" of a complex
/// element is its real part. Element accessors do not check their indices.
///
/// Matrices up to 4 x 4 do not allocate. Const members may be called from several threads.
template <typename T>
class QUARNEL_API Matrix {
    static_assert(std::is_same_v<T, float> || std::is_same_v<T, double>);
    using Other = std::conditional_t<std::is_same_v<T, float>, double, float>;

public:
    enum TypeEnum : unsigned int {
        REAL = 0,
        COMPLEX = 1,  ///< Each element is a real part followed by an imaginary part.
    };

    /// The order of a caller's array.
    enum MajorEnum : unsigned int { ROW_MAJOR = 0, COLUMN_MAJOR = 1 };

    Matrix() {}  // Not defaulted, so that constants need no initialiser.
    Matrix(const Matrix& other);
    Matrix(Matrix&& other);
    virtual ~Matrix();

    /// Assigning to a reference writes the referenced memory, or nothing if the shapes differ.
    Matrix& operator=(const Matrix& other);
    Matrix& operator=(Matrix&& other);
    Matrix& operator=(const Matrix<Other>& other);
    bool copy(Matrix<float>& destination) const;
    bool copy(Matrix<double>& destination) const;

    // Shape and storage

    unsigned int getNumberOfRows() const { return _rows; }
    unsigned int getNumberOfColumns() const { return _columns; }
    /// Bytes from one row to the next.
    unsigned int getStride() const { return _stride; }
    TypeEnum getType() const { return _type; }
    bool isReal() const { return _type == REAL; }
    bool isComplex() const { return _type == COMPLEX; }
    bool isReferenceAssigned() const { return _referenceAssigned; }
    T* getBaseAddress() { return _data; }
    const T* getBaseAddress() const { return _data; }
    T* getRowAddress(unsigned int row) {
        return reinterpret_cast<T*>(reinterpret_cast<char*>(_data) + std::size_t{row} * _stride);
    }
    const T* getRowAddress(unsigned int row) const {
        return const_cast<Matrix*>(this)->getRowAddress(row);
    }

    /// The elements are kept if nothing changes, and are undefined otherwise. A matrix for which
    /// there is no memory is left empty: `Matrix<float>` returns false and `Matrix<double>` throws
    /// `std::bad_alloc`.
    bool setParameters(unsigned int rows, unsigned int columns, TypeEnum type);
    bool setDimensions(unsigned int rows, unsigned int columns);
    /// Keeps the dimensions but not the elements. Always false for a reference.
    bool setType(TypeEnum type);
    bool setToZeros(unsigned int rows, unsigned int columns);
    bool setToZeros(unsigned int rows, unsigned int columns, TypeEnum type);
    bool setToIdentity(unsigned int order);
    /// Sets every element to zero.
    void clear();

    /// Refers to the caller's memory, which must outlive the reference. `stride` is in bytes.
    bool assignReference(T* address, unsigned int rows, unsigned int columns, TypeEnum type,
                         unsigned int stride);
    bool assignReference(T* address, unsigned int rows, unsigned int columns, TypeEnum type);
    bool releaseReference();

    // Elements

    T& operator()(unsigned int row, unsigned int column) { return *element(row, column); }
    T operator()(unsigned int row, unsigned int column) const { return *element(row, column); }
    T getValue(unsigned int row, unsigned int column) const { return *element(row, column); }
    void getValue(unsigned int row, unsigned int column, T& real, T& imaginary) const {
        real = getValue(row, column);
        imaginary = getImaginaryValue(row, column);
    }
    T getRealValue(unsigned int row, unsigned int column) const { return getValue(row, column); }
    T getImaginaryValue(unsigned int row, unsigned int column) const {
        return isReal() ? T{0} : element(row, column)[1];
    }
    /// The modulus of a complex element; a real element itself, sign included.
    T getMagnitude(unsigned int row, unsigned int column) const {
        const T* parts = element(row, column);
        return isReal() ? parts[0] : std::hypot(parts[0], parts[1]);
    }
    /// The argument of a complex element, in [-pi, pi]; 0 for a real matrix.
    T getPhase(unsigned int row, unsigned int column) const {
        const T* parts = element(row, column);
        return isReal() ? T{0} : std::atan2(parts[1], parts[0]);
    }

    /// Leaves the imaginary part as it is.
    void setValue(unsigned int row, unsigned int column, T value) { *element(row, column) = value; }
    void setValue(unsigned int row, unsigned int column, T real, T imaginary) {
        setValue(row, column, real);
        setImaginaryValue(row, column, imaginary);
    }
    /// Sets the imaginary part to zero.
    void setRealValue(unsigned int row, unsigned int column, T value) {
        setValue(row, column, value, T{0});
    }
    void setImaginaryValue(unsigned int row, unsigned int column, T value) {
        if (!isReal()) element(row, column)[1] = value;
    }

    // Filling

    /// Sets every real part.
    void setValues(T value);
    void setRealValues(T value);
    void setImaginaryValues(T value);
    /// Takes the shape and the real parts from an array, keeping the type.
    bool setRealValues(const T* source, unsigned int rows, unsigned int columns, MajorEnum order);
    /// Takes the shape and the imaginary parts from an array, becoming complex.
    bool setImaginaryValues(const T* source, unsigned int rows, unsigned int columns,
                            MajorEnum order);
    /// `imaginary` may be null.
    bool setValues(const T* real, const T* imaginary, unsigned int rows, unsigned int columns,
                   MajorEnum order);
    /// Copies the values of the top-left block that the two matrices have in common.
    void set(const Matrix& other);
    /// Writes x, y and z to as many of the first three rows as exist.
    void setColumn(const Point<T>& point, unsigned int column);

    /// Writes one row a line, each element as its real and imaginary part.
    void write(std::ostream& stream) const;

    // Arithmetic. Where the named operation returns false, its operator gives an empty matrix.

    bool add(Matrix& out, const Matrix& other) const;
    bool add(Matrix& out, T real, T imaginary) const;
    bool subtract(Matrix& out, const Matrix& other) const;
    bool multiply(Matrix& out, T value) const;
    bool multiply(Matrix& out, T real, T imaginary) const;
    void multiply(T value);
    /// The matrix product. The types must agree, and `Matrix<float>` must be real.
    bool multiply(Matrix& out, const Matrix& other) const;
    /// out = this * x, for a real matrix.
    bool multiply(std::vector<T>& out, const std::vector<T>& x) const;
    /// out = transpose(x) * this, for a real matrix.
    bool multiplyLeft(std::vector<T>& out, const std::vector<T>& x) const;
    /// Adds a * transpose(b) to a 3 x 3 matrix; an empty matrix starts from zeros.
    bool addOuterProduct(const Point<T>& a, const Point<T>& b);
    bool transpose(Matrix& out) const;
    Matrix transpose() const;

    Matrix operator+(const Matrix& other) const;
    Matrix operator+(T value) const;
    Matrix operator-(const Matrix& other) const;
    Matrix operator*(const Matrix& other) const;
    /// (0, 0, 0) unless the matrix is real with three columns.
    Point<T> operator*(const Point<T>& point) const;
    void operator*=(T value) { multiply(value); }

    // Reductions. In a region x is the column and y the row.

    /// The sums ignore whatever lies outside the matrix.
    T sum() const;
    T sumRow(unsigned int row) const;
    T sumColumn(unsigned int column) const;
    T sumRegion(const Rectangle& region) const;
    /// False unless the matrix is real and `region` lies inside it.
    bool getMinimum(T& value, const Rectangle& region) const;
    bool getMaximum(T& value, const Rectangle& region) const;
    /// The squared difference of each element's magnitude from the mean magnitude.
    bool energy(Matrix& out) const;

    // Spectra and filters

    /// The unscaled 2-D Fourier transform, after padding with zeros to powers of two.
    bool fft(Matrix& out) const;
    /// The inverse of `fft`, with the same padding. The result is complex.
    bool ifft(Matrix& out) const;
    /// Exchanges the quadrants diagonally, which moves the zero frequency to the centre.
    void fftShift();
    /// Convolves with a kernel of odd dimensions, repeating the edge values.
    bool filter(Matrix& out, const Matrix& kernel) const;
    /// Becomes a Gaussian kernel that sums to 1. `size` must be odd and at least 3.
    bool setToGaussianFilter(double sigma, unsigned int size);

    // Linear algebra, for real matrices

    /// Fails if singular, as far as rounding lets that be told, or if it or its inverse is not
    /// finite. Ignores `tolerance`.
    bool invert(Matrix& out, double tolerance) const;
    bool determinant(T& value) const;
    /// this = u * s * transpose(v), with s diagonal and descending. Needs finite elements and at
    /// least as many rows as columns.
    bool svd(Matrix& u, Matrix& s, Matrix& v) const;
    /// The Moore-Penrose inverse, under the conditions of `svd`. It too must be finite.
    bool pseudoinvert(Matrix& out) const;

    // Pictures

    /// A grey image of a real matrix, with `low` black and `high` white.
    bool toImage(Image& image, T low, T high) const;
    /// The range is 0 to 255 if `direct`, and otherwise that of the elements.
    bool toImage(Image& image, bool direct) const;
    /// The logarithm of the magnitudes, in the image's own (not YUV) colour space. Magnitudes up
    /// to 1 are black.
    bool toMagnitudeImage(Image& image) const;
    /// The phases, from black at -pi to white at pi, in the image's own (not YUV) colour space.
    bool toPhaseImage(Image& image) const;

private:
    static constexpr std::size_t kInlineCapacity = 16;

    T* element(unsigned int row, unsigned int column) const {
        T* first = const_cast<Matrix*>(this)->getRowAddress(row);
        return first + (isReal() ? std::size_t{column} : std::size_t{column} * 2);
    }
    bool allocate(unsigned int rows, unsigned int columns, TypeEnum type);
    void deallocate();

    T* _data = nullptr;
    unsigned int _rows = 0;
    unsigned int _columns = 0;
    TypeEnum _type = REAL;
    unsigned int _stride = 0;
    bool _referenceAssigned = false;
    std::unique_ptr<T[]> _heap;
    T _inline[kInlineCapacity];
};

}  // namespace quarnel
