// Matrix: values, magnitudes and phases as 8-bit pictures.

#include <algorithm>
#include <numbers>

#include "core/src/image/Planes.h"
#include "core/src/image/matrix/Elements.h"
#include "core/src/image/matrix/Truncate.h"

namespace quarnel {
namespace {

/// Gives the image the matrix's size and draws `levelOf(row, column)`, rounded, as grey.
template <typename T, typename Level>
bool paint(Image& image, const Matrix<T>& matrix, Level levelOf) {
    // A failed resize ends the painting here, before any pixel is written.
    if (!image.setSize(elements::bounds(matrix).getSize())) return false;
    elements::forEach(matrix, [&](unsigned int row, unsigned int column) {
        // Adding one half before the cut rounds to the nearest level, so 127.5 becomes 128 while
        // 255.5 still ends at 255.
        const auto level = truncateTo<unsigned char>(levelOf(row, column) + 0.5);
        image.setRGBA(column, row, level, level, level, 0);
    });
    return true;
}

}  // namespace

template <typename T>
bool Matrix<T>::toImage(Image& image, T low, T high) const {
    // The negated comparison also refuses limits that are NaN, and it keeps the divisor of the
    // gain above zero. The image is set up before the test for emptiness, so a failed call can
    // leave it changed.
    if (!isReal() || !(low < high) ||
        !image.setParameters(Size(_columns, _rows), Image::GREYSCALE, Image::TOP_LEFT) ||
        elements::isEmpty(*this)) {
        return false;
    }
    const double gain = 255 / (double{high} - low);
    // Float matrices round to the nearest level and double ones cut the fraction off. With limits
    // 0 and 510 the gain is 0.5, so a value of 3 scales to 1.5 and becomes 2 for float but 1 for
    // double.
    const double rounding = std::is_same_v<T, float> ? 0.5 : 0;
    for (unsigned int y = 0; y < _rows; ++y) {
        const T* values = getRowAddress(y);
        std::transform(values, values + _columns, planes::row(image, y), [=](double value) {
            return truncateTo<unsigned char>(value >= high ? 255 : gain * (value - low) + rounding);
        });
    }
    return true;
}

template <typename T>
bool Matrix<T>::toImage(Image& image, bool direct) const {
    // These limits stand for a direct picture. Otherwise the matrix's own extremes replace them,
    // and if all elements are equal the two limits coincide, which the other overload refuses.
    T low = 0;
    T high = 255;
    const Rectangle whole = elements::bounds(*this);
    return (direct || (getMinimum(low, whole) && getMaximum(high, whole))) &&
           toImage(image, low, high);
}

template <typename T>
bool Matrix<T>::toMagnitudeImage(Image& image) const {
    // Starting at 1 keeps the logarithm from going negative. If no magnitude exceeds 1 the gain is
    // 0, which avoids dividing by log 1 and gives a black picture. With a largest magnitude of
    // 100, a magnitude of 10 lands halfway, at about 127.5.
    T largest = 1;
    elements::forEach(*this, [&](unsigned int row, unsigned int column) {
        largest = std::max(largest, getMagnitude(row, column));
    });
    const double gain = largest > 1 ? 255 / std::log(largest) : 0;
    return paint(image, *this, [&](unsigned int row, unsigned int column) {
        return gain * std::log(std::max<T>(1, getMagnitude(row, column)));
    });
}

template <typename T>
bool Matrix<T>::toPhaseImage(Image& image) const {
    return paint(image, *this, [&](unsigned int row, unsigned int column) {
        // Phases from -pi to pi spread over 0 to 255, and a phase of 0 gives 127.5, which is
        // painted as 128.
        return (getPhase(row, column) / std::numbers::pi + 1) * 127.5;
    });
}

// The member templates are defined in this source, so a further element type needs its own
// instantiations here to link.
template bool Matrix<float>::toImage(Image&, float, float) const;
template bool Matrix<float>::toImage(Image&, bool) const;
template bool Matrix<float>::toMagnitudeImage(Image&) const;
template bool Matrix<float>::toPhaseImage(Image&) const;
template bool Matrix<double>::toImage(Image&, double, double) const;
template bool Matrix<double>::toImage(Image&, bool) const;
template bool Matrix<double>::toMagnitudeImage(Image&) const;
template bool Matrix<double>::toPhaseImage(Image&) const;

}  // namespace quarnel
