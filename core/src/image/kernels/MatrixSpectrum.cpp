// Matrix: Fourier transforms and convolution.

#include <algorithm>
#include <bit>
#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/image/kernels/MatrixViews.h"
#include "core/src/image/matrix/Elements.h"
#include "libs/checks/Guarded.h"

namespace quarnel {
namespace {

// Copies the input into the corner of a zeroed matrix whose extents are powers of two, then
// transforms that into `out`. A 5 x 6 input therefore gives an 8 x 8 spectrum, and the inverse
// does not cut the padding off again. The input is not read after the copy, so `out` may be the
// same matrix.
template <typename T>
bool transformPadded(Matrix<T>& out, const Matrix<T>& in, bool inverse) {
    constexpr unsigned int kLargestExtent = 1U << 30;
    // Rounding up anything larger would give at least 2^31, which the int extents of a cv::Mat
    // cannot hold.
    if (std::max(in.getNumberOfRows(), in.getNumberOfColumns()) > kLargestExtent) return false;
    const unsigned int rows = std::bit_ceil(in.getNumberOfRows());
    const unsigned int columns = std::bit_ceil(in.getNumberOfColumns());

    // A real input halves the work, but the inverse would take it for a packed spectrum.
    const bool staysReal = in.isReal() && !inverse && columns > 1;
    Matrix<T> padded;
    if (!padded.setToZeros(rows, columns, staysReal ? Matrix<T>::REAL : Matrix<T>::COMPLEX)) {
        return false;
    }
    elements::forEach(in, [&](unsigned int row, unsigned int column) {
        padded.setValue(row, column, in(row, column), in.getImaginaryValue(row, column));
    });
    // The output gets its final size and two channels first, because cv::dft keeps a destination
    // that already fits and would otherwise allocate a buffer apart from the matrix. DFT_SCALE
    // divides by the number of elements; without it, a forward and inverse pass over 8 x 8
    // elements would return values 64 times too large.
    return out.setParameters(rows, columns, Matrix<T>::COMPLEX) && checks::guarded([&] {
               cv::dft(elements::view(padded), elements::view(out),
                       inverse ? cv::DFT_INVERSE | cv::DFT_SCALE : cv::DFT_COMPLEX_OUTPUT);
           });
}

}  // namespace

template <typename T>
bool Matrix<T>::fft(Matrix& out) const {
    return transformPadded(out, *this, false);
}

template <typename T>
bool Matrix<T>::ifft(Matrix& out) const {
    return transformPadded(out, *this, true);
}

template <typename T>
void Matrix<T>::fftShift() {
    // Swaps diagonally opposite quadrants, which moves the zero frequency from the corner to the
    // middle. In a 4 x 4 matrix, row 0, column 1 trades places with row 2, column 3. Walking just
    // the upper half swaps each pair once; a second visit would undo it.
    const unsigned int halfHeight = _rows / 2;
    const unsigned int halfWidth = _columns / 2;
    for (unsigned int row = 0; row < halfHeight; ++row) {
        for (unsigned int column = 0; column < _columns; ++column) {
            const unsigned int opposite =
                column < halfWidth ? column + halfWidth : column - halfWidth;
            T* parts = element(row, column);
            T* others = element(row + halfHeight, opposite);
            // A complex element is two adjacent values, and both must move.
            std::swap_ranges(parts, parts + (isReal() ? 1 : 2), others);
        }
    }
}

template <typename T>
bool Matrix<T>::filter(Matrix& out, const Matrix& kernel) const {
    // Odd extents give the kernel a middle element, which the anchor of {-1, -1} below selects.
    if (kernel._rows % 2 == 0 || kernel._columns % 2 == 0 || elements::isEmpty(*this)) return false;
    return elements::throughTemporary(out, [&](Matrix& result) {
        return result.setParameters(_rows, _columns, REAL) && checks::guarded([&] {
                   // A complex matrix contributes its real parts alone, in keeping with the real
                   // result. Beyond the border the nearest edge element is repeated, so a constant
                   // matrix stays constant up to its edges if the kernel sums to 1.
                   cv::filter2D(isReal() ? elements::view(*this) : elements::valuesOf(*this),
                                elements::view(result), -1, elements::toCorrelationKernel(kernel),
                                {-1, -1}, 0, cv::BORDER_REPLICATE);
               });
    });
}

template <typename T>
bool Matrix<T>::setToGaussianFilter(double sigma, unsigned int size) {
    if (!(sigma > 0) || size < 3 || size % 2 == 0 || !setParameters(size, size, REAL)) return false;
    // The whole-number division gives the middle index, 2 for a size of 5. It is stored as a
    // double so that subtracting it from an unsigned row or column can go below zero instead of
    // wrapping.
    const double centre = size / 2;
    elements::forEach(*this, [&](unsigned int row, unsigned int column) {
        const double deviations = std::hypot(row - centre, column - centre) / sigma;
        setValue(row, column, static_cast<T>(std::exp(-deviations * deviations / 2)));
    });
    // Makes the weights sum to 1, so that filtering keeps the overall level. The middle weight is
    // 1 before this, so the sum cannot be 0. For size 3 and sigma 1 the sum is about 4.9 and the
    // middle weight ends near 0.2.
    multiply(1 / sum());
    return true;
}

template bool Matrix<float>::fft(Matrix&) const;
template bool Matrix<float>::ifft(Matrix&) const;
template void Matrix<float>::fftShift();
template bool Matrix<float>::filter(Matrix&, const Matrix&) const;
template bool Matrix<float>::setToGaussianFilter(double, unsigned int);
template bool Matrix<double>::fft(Matrix&) const;
template bool Matrix<double>::ifft(Matrix&) const;
template void Matrix<double>::fftShift();
template bool Matrix<double>::filter(Matrix&, const Matrix&) const;
template bool Matrix<double>::setToGaussianFilter(double, unsigned int);

}  // namespace quarnel
