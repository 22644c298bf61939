#include "quarnel/display/opengl/Transformation.h"

#include "plugins/gl/GL.h"

namespace quarnel::display::opengl {

bool Transformation::apply() {
    if (_matrixSet) {
        glMultMatrixd(_matrix.data());
        return true;
    }
    // OpenGL applies the last of these to a vertex first.
    glTranslated(_translation.getX(), _translation.getY(), _translation.getZ());
    glScaled(_scale.getX(), _scale.getY(), _scale.getZ());
    glRotated(_rotationAngle, _rotationAxis.getX(), _rotationAxis.getY(), _rotationAxis.getZ());
    return true;
}

}  // namespace quarnel::display::opengl
