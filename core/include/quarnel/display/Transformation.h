#pragma once

#include <array>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::display {

/// A model transformation for a back-end to apply: an explicit 4 x 4 matrix, or a rotation followed
/// by a scale and a translation.
///
/// Whichever was set last is in force. The three parts are kept while a matrix is.
class QUARNEL_API Transformation {
public:
    /// `rowMajor` is the order in which the back-end wants `_matrix` stored.
    explicit Transformation(bool rowMajor = true) : _rowMajor(rowMajor) {}
    Transformation(const Transformation&) = default;
    Transformation& operator=(const Transformation&) = default;
    virtual ~Transformation();

    virtual bool apply() = 0;

    /// False, with nothing changed, unless the matrix is real and 4 x 4.
    virtual bool setMatrix(const Matrix<double>& matrix);
    virtual void setMatrix(const double matrix[4][4]);

    void setTranslation(double x, double y, double z);
    void setScale(double x, double y, double z);
    /// About the z axis, in radians.
    void setRotation(double angle);
    /// An axis without a direction means the z axis.
    void setRotation(double angle, const double axis[3]);
    void setToIdentity();

    /// The transformation in force, whatever the order in which it is stored.
    bool getMatrix(Matrix<double>& matrix) const;

protected:
    bool _rowMajor;
    bool _matrixSet = false;
    std::array<double, 16> _matrix{};
    Point<double> _translation;
    Point<double> _scale{1, 1, 1};
    double _rotationAngle = 0;             ///< In degrees.
    Point<double> _rotationAxis{0, 0, 1};  ///< Of unit length.
};

}  // namespace quarnel::display
