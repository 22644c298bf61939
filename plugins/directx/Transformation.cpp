/*
 * Combines a transformation with the world matrix that the renderer holds. Either a whole matrix
 * or a rotation, scale and translation is multiplied in, and the result is stored in the renderer.
 * Vertices are placed by it only after `loadTransforms`, and a second `apply` adds the
 * transformation once more.
 */
#include "quarnel/display/directx/Transformation.h"

#include "plugins/directx/Renderer.h"
#include "quarnel/base/ConversionUtilities.h"

namespace quarnel::display::directx {
namespace {

using Matrix = MatrixUtilities::Matrix;

/// Identity for any axis but x, y and z.
Matrix getRotation(const Point<double>& axis, double degrees) {
    const auto angle = static_cast<float>(ConversionUtilities::convertDegreesToRadians(degrees));
    // The axis has to equal a unit vector: (0, 0, 2) does not turn anything.
    if (axis == Point<double>(1, 0, 0)) return MatrixUtilities::getXRotation(angle);
    if (axis == Point<double>(0, 1, 0)) return MatrixUtilities::getYRotation(angle);
    if (axis == Point<double>(0, 0, 1)) return MatrixUtilities::getZRotation(angle);
    return MatrixUtilities::getIdentity();
}

Matrix getScale(const Point<double>& factors) {
    Matrix matrix = MatrixUtilities::getIdentity();
    matrix[0][0] = static_cast<float>(factors.getX());
    matrix[1][1] = static_cast<float>(factors.getY());
    matrix[2][2] = static_cast<float>(factors.getZ());
    return matrix;
}

}  // namespace

bool Transformation::apply() {
    const std::shared_ptr<Renderer> renderer = _renderer.lock();
    if (!renderer) return false;
    Matrix world = renderer->getWorldTransform();
    if (_matrixSet) {
        Matrix matrix{};
        // The sixteen values are stored row by row, so `_matrix[7]` goes to row 1, column 3.
        for (int i = 0; i < 16; ++i) matrix[i / 4][i % 4] = static_cast<float>(_matrix[i]);
        // Unlike the parts below, a matrix acts before the transformations so far.
        world = MatrixUtilities::multiply(world, matrix);
    } else {
        // The order matters: rotation, then scale, then translation, each acting after what
        // `world` holds already. With no rotation, a scale of 2 and a translation of 10, x = 1
        // becomes 12 and not 22.
        world = MatrixUtilities::multiply(getRotation(_rotationAxis, _rotationAngle), world);
        world = MatrixUtilities::multiply(getScale(_scale), world);
        world = MatrixUtilities::multiply(
            MatrixUtilities::getTranslation(static_cast<float>(_translation.getX()),
                                            static_cast<float>(_translation.getY()),
                                            static_cast<float>(_translation.getZ())),
            world);
    }
    renderer->setWorldTransform(world);
    return true;
}

}  // namespace quarnel::display::directx
