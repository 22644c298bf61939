#pragma once

#include "quarnel/image/Image.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::vision {

/// The size to which regions are cut before they are copied, so that any colour space allows it.
inline Size roundDownToEven(const Size& size) {
    return {size.getWidth() & ~1U, size.getHeight() & ~1U};
}

/// False unless `region` has pixels and lies inside the image.
inline bool toGreyMatrix(Matrix<double>& grey, const Image& image, const Rectangle& region) {
    Image part;
    return image.clip(part, region) && part.toMatrix(grey);
}

/// Convolves with the two unscaled Sobel kernels, which gives left minus right and upper minus
/// lower values.
inline bool applySobel(Matrix<double>& alongX, Matrix<double>& alongY, const Matrix<double>& grey) {
    constexpr double kWeights[] = {-1, 0, 1, -2, 0, 2, -1, 0, 1};
    Matrix<double> kernel;
    return kernel.setRealValues(kWeights, 3, 3, Matrix<double>::ROW_MAJOR) &&
           grey.filter(alongX, kernel) && grey.filter(alongY, kernel.transpose());
}

}  // namespace quarnel::vision
