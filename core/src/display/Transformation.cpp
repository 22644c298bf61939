/*
 * Keeps a transformation either as a whole 4 x 4 matrix or as translation, scale and rotation,
 * with _matrixSet telling which one counts. getMatrix() returns the stored matrix or composes the
 * parts. Setting a part switches back to the parts, and those not set again keep their earlier
 * values.
 */
#include "quarnel/display/Transformation.h"

#include "core/src/image/matrix/Elements.h"
#include "quarnel/base/ConversionUtilities.h"

namespace quarnel::display {
namespace {

using Doubles = Matrix<double>;

constexpr double kZAxis[] = {0, 0, 1};

}  // namespace

Transformation::~Transformation() = default;

bool Transformation::setMatrix(const Doubles& matrix) {
    if (!matrix.isReal() || !elements::hasShape(matrix, 4, 4)) return false;
    elements::forEach(matrix, [&](unsigned int row, unsigned int column) {
        // Row 1, column 2 goes to index 6 by rows and to 9 by columns. getMatrix() reads with the
        // same flag.
        _matrix[_rowMajor ? 4 * row + column : 4 * column + row] = matrix(row, column);
    });
    _matrixSet = true;
    return true;
}

void Transformation::setMatrix(const double matrix[4][4]) {
    Doubles values;
    values.setRealValues(matrix[0], 4, 4, Doubles::ROW_MAJOR);
    Transformation::setMatrix(values);
}

void Transformation::setTranslation(double x, double y, double z) {
    _translation.set(x, y, z);
    _matrixSet = false;
}

void Transformation::setScale(double x, double y, double z) {
    _scale.set(x, y, z);
    _matrixSet = false;
}

void Transformation::setRotation(double angle) {
    setRotation(angle, kZAxis);
}

void Transformation::setRotation(double angle, const double axis[3]) {
    _rotationAngle = ConversionUtilities::convertRadiansToDegrees(angle);
    _rotationAxis.set(axis[0], axis[1], axis[2]);
    // If normalize() fails there is no direction to turn about, so the z axis stands in.
    if (!_rotationAxis.normalize()) _rotationAxis.set(0, 0, 1);
    _matrixSet = false;
}

void Transformation::setToIdentity() {
    setTranslation(0, 0, 0);
    setScale(1, 1, 1);
    setRotation(0);
}

bool Transformation::getMatrix(Doubles& matrix) const {
    if (!matrix.setToIdentity(4)) return false;
    if (_matrixSet) {
        return matrix.setRealValues(_matrix.data(), 4, 4,
                                    _rowMajor ? Doubles::ROW_MAJOR : Doubles::COLUMN_MAJOR);
    }
    Doubles rotation;
    // A twist vector points along the axis and is as long as the angle in radians.
    ConversionUtilities::getRotationMatrixFromTwistVector(
        rotation, _rotationAxis * ConversionUtilities::convertDegreesToRadians(_rotationAngle));
    const double scales[] = {_scale.getX(), _scale.getY(), _scale.getZ()};
    elements::forEach(rotation, [&](unsigned int row, unsigned int column) {
        // Scaling whole rows applies the scale after the rotation: with an x scale of 2, a unit
        // vector that the rotation turns onto the x axis comes out 2 long.
        matrix(row, column) = scales[row] * rotation(row, column);
    });
    matrix.setColumn(_translation, 3);
    return true;
}

}  // namespace quarnel::display
