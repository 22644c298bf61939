/*
 * Draws images, labels and primitives into a Context, in coordinates of one unit per pixel around
 * the centre. OpenGL is set up lazily: setSize and startDrawing both initialize when needed, and
 * startDrawing does so again after the context has been reopened. A frame runs from startDrawing
 * through the draw calls to endDrawing, which swaps the buffers. The size of the last image drawn
 * shapes the display rectangle.
 */
#include "quarnel/display/opengl/Display.h"

#include "plugins/gl/GL.h"
#include "plugins/gl/Letterbox.h"
#include "plugins/gl/Objects.h"
#include "plugins/gl/Picture.h"
#include "plugins/gl/Shapes.h"
#include "quarnel/display/opengl/Context.h"
#include "quarnel/display/opengl/Image.h"
#include "quarnel/display/opengl/Label.h"
#include "quarnel/display/opengl/Primitive.h"
#include "quarnel/display/opengl/PrimitiveDisplayList.h"

namespace quarnel::display::opengl {

namespace gl = plugins::gl;

// Makes no OpenGL calls; the next setSize or startDrawing sets up the new context. Null is
// allowed, and initialize then fails.
void Display::setContext(Context* context) {
    _context = context;
    _initialized = false;
}

bool Display::initialize() {
    _initialized = _context && _context->makeCurrent();
    if (!_initialized) return false;
    // Remembered for startDrawing, which compares it to find out whether this setup still holds.
    _contextOpening = _context->_openings;
    glClearColor(0, 0, 0, 1);
    glShadeModel(GL_FLAT);
    setupViewportAndProjection();
    for (const GLenum capability :
         {GL_ALPHA_TEST, GL_BLEND, GL_COLOR_MATERIAL, GL_CULL_FACE, GL_DEPTH_TEST, GL_DITHER,
          GL_FOG, GL_LIGHTING, GL_LINE_SMOOTH, GL_LINE_STIPPLE, GL_COLOR_LOGIC_OP,
          GL_POLYGON_SMOOTH, GL_POLYGON_STIPPLE, GL_SCISSOR_TEST, GL_STENCIL_TEST, GL_TEXTURE_1D,
          GL_TEXTURE_2D}) {
        glDisable(capability);
    }
    return true;
}

void Display::setupViewportAndProjection() {
    glViewport(0, 0, static_cast<int>(_size.getWidth()), static_cast<int>(_size.getHeight()));
    glMatrixMode(GL_PROJECTION);
    glLoadIdentity();
    const double left = -gl::getOrigin(_size.getWidth());
    const double bottom = -gl::getOrigin(_size.getHeight());
    // Near and far are swapped, so a greater z lies farther away: z = 500 comes to 0.5 in
    // normalised coordinates, not -0.5.
    glOrtho(left, left + _size.getWidth(), bottom, bottom + _size.getHeight(), 1000, -1000);
    // The model-view matrix stays selected, as pushMatrix, popMatrix and the drawing rely on it.
    glMatrixMode(GL_MODELVIEW);
    glLoadIdentity();
}

void Display::setSize(const Size& size) {
    if (size == _size) return;
    _size = size;
    if (!_initialized) {
        // Sets the viewport from the new size itself. Should it fail, startDrawing tries again.
        initialize();
    } else if (_context->makeCurrent()) {
        setupViewportAndProjection();
    }
}

void Display::setAspectRatio(double aspectRatio) {
    // Negative values and NaN fail the comparison and leave the old ratio.
    if (aspectRatio >= 0) _aspectRatio = aspectRatio;
}

Rectangle Display::getDisplayRectangle() const {
    return gl::letterbox(_size, _stretchingEnabled ? Size() : _imageSize, _aspectRatio);
}

bool Display::startDrawing() {
    // Without a context _initialized is false, so the null pointer is not followed. A reopened
    // context has a higher count and goes through initialize again.
    const bool isReady = _initialized && _context->_openings == _contextOpening;
    if (!(isReady ? _context->makeCurrent() : initialize())) return false;
    // glClear obeys the colour mask. Alpha has to be writable here for the clear to set it to 1,
    // and is locked afterwards so that drawing cannot change it.
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    // Else one could see through a window that has alpha, as those of some toolkits do.
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_FALSE);
    return true;
}

void Display::endDrawing() {
    if (_initialized) _context->swapBuffers();
}

void Display::pushMatrix() {
    if (_initialized) glPushMatrix();
}

void Display::popMatrix() {
    if (_initialized) glPopMatrix();
}

template <class Drawable>
bool Display::drawIfInitialized(Drawable& drawable) {
    return _initialized && gl::Objects::getCurrent() && drawable.draw(getDisplaySize());
}

bool Display::draw(Primitive& primitive) {
    return drawIfInitialized(primitive);
}

bool Display::draw(PrimitiveDisplayList& list) {
    return drawIfInitialized(list);
}

bool Display::draw(Image& image) {
    // Noted even if drawing fails, so getDisplayRectangle follows the latest image that was
    // offered.
    if (_initialized && image.getImage()) _imageSize = image.getImage()->getSize();
    return drawIfInitialized(image);
}

bool Display::draw(Label& label) {
    return drawIfInitialized(label);
}

// Call it before endDrawing, since a swap leaves the back buffer undefined. Greyscale is read as
// RGB24 and then converted.
bool Display::captureBackBuffer(quarnel::Image& image, quarnel::Image::ColorSpaceEnum colorSpace) {
    if (colorSpace == quarnel::Image::GREYSCALE) {
        quarnel::Image colors;
        return captureBackBuffer(colors, quarnel::Image::RGB24) &&
               colors.convert(image, quarnel::Image::GREYSCALE);
    }
    unsigned int format = 0;
    int rowLength = 0;
    int alignment = 0;
    // The order matters: the image must have its new size and colour space before its stride can
    // be translated. Rows start at the bottom, as glReadPixels delivers them.
    if (!_initialized || !getColorFormat(format, colorSpace) || !_context->makeCurrent() ||
        !image.setParameters(_size, colorSpace, quarnel::Image::BOTTOM_LEFT) ||
        !getPixelStoreParameters(rowLength, alignment, image)) {
        return false;
    }
    image.clear();  // The window may be smaller than the viewport.
    glPushClientAttrib(GL_CLIENT_PIXEL_STORE_BIT);
    glPixelStorei(GL_PACK_ROW_LENGTH, rowLength);
    glPixelStorei(GL_PACK_ALIGNMENT, alignment);
    glReadPixels(0, 0, static_cast<int>(_size.getWidth()), static_cast<int>(_size.getHeight()),
                 format, GL_UNSIGNED_BYTE, image.getBaseAddress());
    glPopClientAttrib();
    return true;
}

// OpenGL knows no stride in bytes, just a row length in pixels and an alignment: rows of 5 RGB24
// pixels aligned to 4 take 16 bytes. A stride that cannot be put that way gives false.
bool Display::getPixelStoreParameters(int& rowLength, int& alignment, const quarnel::Image& image) {
    return gl::getPixelStore(rowLength, alignment, image.getStride(), image.getBytesPerPixel());
}

bool Display::getColorFormat(unsigned int& format, quarnel::Image::ColorSpaceEnum colorSpace) {
    gl::PixelFormat pixels{};
    if (!gl::getPixelFormat(pixels, colorSpace)) return false;
    format = pixels.format;
    return true;
}

}  // namespace quarnel::display::opengl
