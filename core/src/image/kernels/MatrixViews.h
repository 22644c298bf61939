#pragma once

#include <opencv2/core.hpp>

#include "quarnel/image/Matrix.h"

namespace quarnel::elements {

/// A matrix as OpenCV sees it, sharing its memory. The caller keeps the matrix's constness.
template <typename T>
cv::Mat view(const Matrix<T>& matrix) {
    return cv::Mat(static_cast<int>(matrix.getNumberOfRows()),
                   static_cast<int>(matrix.getNumberOfColumns()),
                   CV_MAKETYPE(cv::traits::Depth<T>::value, matrix.isReal() ? 1 : 2),
                   const_cast<T*>(matrix.getBaseAddress()), matrix.getStride());
}

/// A copy of the values, which for a complex matrix are the real parts.
template <typename T>
cv::Mat valuesOf(const Matrix<T>& matrix) {
    cv::Mat values;
    cv::extractChannel(view(matrix), values, 0);
    return values;
}

/// OpenCV's filters correlate, so to convolve they need the kernel turned round.
template <typename T>
cv::Mat toCorrelationKernel(const Matrix<T>& kernel) {
    cv::Mat flipped;
    cv::flip(valuesOf(kernel), flipped, -1);
    return flipped;
}

}  // namespace quarnel::elements
