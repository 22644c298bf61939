#pragma once

#include <array>

#include "quarnel/Export.h"

namespace quarnel::display::directx {

/// Matrices that transform row vectors, so that the first transformation stands on the left and
/// translations in the last row. Angles are in radians, and positive ones turn clockwise.
class QUARNEL_API MatrixUtilities {
public:
    using Matrix = std::array<std::array<float, 4>, 4>;

    static Matrix getIdentity();
    static Matrix getZero();
    /// The transformation `b` followed by `a`.
    static Matrix multiply(const Matrix& a, const Matrix& b);
    static Matrix getTranslation(float x, float y, float z);
    static Matrix getScale(float factor);
    static Matrix getXRotation(float angle);
    static Matrix getYRotation(float angle);
    static Matrix getZRotation(float angle);
};

}  // namespace quarnel::display::directx
