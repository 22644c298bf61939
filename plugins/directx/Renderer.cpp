/*
 * Draws into a framebuffer of its own, whose size need not be the window's, and copies it to the
 * window in present. Row 0 of that framebuffer is the top of the picture, contrary to OpenGL's
 * custom, so fill and read need no flip but present does. After create, setSize must succeed
 * before anything is drawn, and the context has to be current for all OpenGL work.
 */
#include "plugins/directx/Renderer.h"

#include <algorithm>

#include "plugins/gl/GL.h"
#include "plugins/gl/Shapes.h"

namespace quarnel::display::directx {
namespace {

constexpr double kDepth = 1000;  ///< What is seen has a z from 0 to this.

}  // namespace

std::shared_ptr<Renderer> Renderer::create(const WindowHandle& window) {
    const std::shared_ptr<Renderer> renderer(new Renderer);
    renderer->_context = gl::Context::create(window, "", nullptr);
    return renderer->_context ? renderer : nullptr;
}

Renderer::~Renderer() = default;

bool Renderer::setSize(const Size& size) {
    // Changed before the checks, so after a failure the renderer no longer matches its framebuffer
    // and should not be used further.
    _size = size;
    _world = MatrixUtilities::getIdentity();
    if (size == Size() && !_context->getSize(_size)) return false;
    const auto width = static_cast<int>(_size.getWidth());
    const auto height = static_cast<int>(_size.getHeight());
    GLint largest = 0;
    glGetIntegerv(GL_MAX_RENDERBUFFER_SIZE, &largest);
    // Also refuses sizes too large for an int, which turn negative in the cast.
    if (width <= 0 || height <= 0 || width > largest || height > largest) return false;

    // The names are made once; later calls only give them new storage.
    if (_framebuffer == 0) {
        glGenFramebuffers(1, &_framebuffer);
        glGenRenderbuffers(1, &_colors);
    }
    glBindFramebuffer(GL_FRAMEBUFFER, _framebuffer);
    glBindRenderbuffer(GL_RENDERBUFFER, _colors);
    glRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, width, height);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, _colors);
    if (glCheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE) return false;
    glViewport(0, 0, width, height);
    glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    // An earlier call has left alpha writes off, and the mask applies to clearing too. They must
    // be on here for the fill to set alpha to 1.
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    fill({0, 0, _size}, {});
    // Else one could see through a window that has alpha, as those of some toolkits do.
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_FALSE);
    return true;
}

// Maps z from 0 to 1000 onto -1 to 1. The y scale is negative because low rows are at the top, so
// a growing y moves up the picture. Divides by the size, which setSize has ensured is not zero.
void Renderer::loadTransforms() const {
    const double xScale = 2.0 / _size.getWidth();
    const double yScale = -2.0 / _size.getHeight();
    const double x = xScale * gl::getOrigin(_size.getWidth()) - 1;
    const double y = yScale * gl::getOrigin(_size.getHeight()) + 1;
    const double projection[] = {xScale, 0, 0,          0, 0, yScale, 0,  0,
                                 0,      0, 2 / kDepth, 0, x, y,      -1, 1};
    glMatrixMode(GL_PROJECTION);
    glLoadMatrixd(projection);
    glMatrixMode(GL_MODELVIEW);
    // A matrix for row vectors, stored by rows, is one for column vectors stored by columns.
    glLoadMatrixf(_world.data()->data());
}

bool Renderer::draw(const quarnel::Image& image, gl::Picture& texture, const Rectangle& destination,
                    const Rectangle& source) {
    const bool topFirst = image.getOrigin() == quarnel::Image::TOP_LEFT;
    Rectangle rows = isEmpty(source) ? Rectangle(0, 0, image.getSize()) : source;
    // Rows stored from the bottom are counted from the other end: at a height of 480, a source
    // whose getTop is 150 begins at row 330.
    if (!topFirst) rows.setY(static_cast<int>(image.getHeight()) - rows.getTop());
    return texture.draw(image, rows, destination,
                        topFirst ? gl::Picture::AT_LOW_Y : gl::Picture::AT_HIGH_Y);
}

void Renderer::fill(const Rectangle& region, const Color& color) {
    // Clearing ignores the viewport, so the scissor is what limits it to the region.
    glEnable(GL_SCISSOR_TEST);
    glScissor(region.getX(), region.getY(), static_cast<int>(region.getWidth()),
              static_cast<int>(region.getHeight()));
    const auto level = [](unsigned char value) { return static_cast<float>(value) / 255; };
    glClearColor(level(color.getRed()), level(color.getGreen()), level(color.getBlue()), 1);
    glClear(GL_COLOR_BUFFER_BIT);
    // Left on, it would clip later drawing and the copy in present.
    glDisable(GL_SCISSOR_TEST);
}

gl::Font* Renderer::getFont(const std::string& family, int height) {
    auto font = std::ranges::find_if(_fonts, [&](const NamedFont& known) {
        return known.family == family && known.height == height;
    });
    if (font == _fonts.end()) {
        // The result of opening is kept even if it is null, so a font that fails is not tried
        // again for every label.
        font = _fonts.insert(
            font,
            {family, height, gl::Font::open(family, height, gl::Font::REGULAR, gl::Font::SMOOTH)});
    }
    return font->font.get();
}

bool Renderer::present() {
    if (_context->isOffScreen()) return true;
    Size window;
    // Asked each time, as the window may have been resized; the copy then scales to fit.
    if (!_context->getSize(window)) return false;
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    // The target's top and bottom are swapped, which puts row 0 at the top of the window.
    glBlitFramebuffer(0, 0, static_cast<int>(_size.getWidth()), static_cast<int>(_size.getHeight()),
                      0, static_cast<int>(window.getHeight()), static_cast<int>(window.getWidth()),
                      0, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    const bool shown = _context->swapBuffers();
    // Restored even if the swap failed, or later drawing would go to the window. The binding for
    // reading was never changed.
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, _framebuffer);
    return shown;
}

bool Renderer::read(quarnel::Image& image) {
    int rowLength = 0;
    int alignment = 0;
    if (!image.setParameters(_size, quarnel::Image::BGR32, quarnel::Image::TOP_LEFT) ||
        !gl::getPixelStore(rowLength, alignment, image.getStride(), image.getBytesPerPixel())) {
        return false;
    }
    // These make OpenGL step through memory by the image's own stride, so that padded rows land
    // where they belong.
    glPixelStorei(GL_PACK_ROW_LENGTH, rowLength);
    glPixelStorei(GL_PACK_ALIGNMENT, alignment);
    glReadPixels(0, 0, static_cast<int>(_size.getWidth()), static_cast<int>(_size.getHeight()),
                 GL_BGRA, GL_UNSIGNED_BYTE, image.getBaseAddress());
    return true;
}

}  // namespace quarnel::display::directx
