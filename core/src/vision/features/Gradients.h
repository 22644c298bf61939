#pragma once

#include <algorithm>
#include <array>
#include <vector>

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

/// Counts the values in a hundred equal bins up to the positive `largest`, and gives the upper edge
/// of the first bins that hold `count` of them.
inline double binnedQuantile(const std::vector<double>& values, double largest, double count) {
    std::array<int, 100> counts{};
    for (const double value : values)
        ++counts[std::min(static_cast<int>(100 * value / largest), 99)];
    int bins = 0;
    for (double held = 0; bins < 100 && held < count; ++bins) held += counts[bins];
    return bins * 0.01 * largest;
}

}  // namespace quarnel::vision
