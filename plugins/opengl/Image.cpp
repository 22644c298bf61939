/*
 * Draws a picture centred on the model-view origin, by working out which viewport pixels it fills
 * and handing that rectangle to gl::Picture.
 */
#include "quarnel/display/opengl/Image.h"

#include <cmath>

#include "plugins/gl/GL.h"
#include "plugins/gl/Picture.h"

namespace quarnel::display::opengl {

namespace gl = plugins::gl;

namespace {

/// The viewport pixels that a picture around the origin fills. The model-view matrix moves its
/// corner, but neither scales nor turns it.
Rectangle place(const Size& size, bool fromTop) {
    GLdouble matrix[16];
    GLint viewport[4];
    glGetDoublev(GL_MODELVIEW_MATRIX, matrix);
    glGetIntegerv(GL_VIEWPORT, viewport);
    const double x = size.getWidth() / -2.0;
    const double y = size.getHeight() / (fromTop ? 2.0 : -2.0);
    // The matrix is stored by columns, with the shift in 12 and 13. Unshifted, 640 x 480 in a
    // viewport of 800 x 600 starts at -320 + 400 = 80 and -240 + 300 = 60.
    const double left = matrix[0] * x + matrix[4] * y + matrix[12] + viewport[2] / 2.0;
    const double edge = matrix[1] * x + matrix[5] * y + matrix[13] + viewport[3] / 2.0;
    const double bottom = fromTop ? edge - size.getHeight() : edge;
    // A cast alone would round -0.5 up to 0; floor gives -1, the same direction on both sides of
    // the edge.
    return {static_cast<int>(std::floor(left)), static_cast<int>(std::floor(bottom)), size};
}

}  // namespace

Image::Image() : _picture(std::make_shared<gl::Picture>()) {}

bool Image::draw(const Size& displaySize) {
    if (!_image || !_image->getBaseAddress()) {
        // Leaves no older picture standing when there is nothing to show.
        glClear(GL_COLOR_BUFFER_BIT);
        return false;
    }
    const bool topFirst = _image->getOrigin() == quarnel::Image::TOP_LEFT;
    return _image->isRGB() &&
           _picture->draw(*_image, Rectangle(0, 0, _image->getSize()), place(displaySize, topFirst),
                          topFirst ? gl::Picture::AT_HIGH_Y : gl::Picture::AT_LOW_Y);
}

}  // namespace quarnel::display::opengl
