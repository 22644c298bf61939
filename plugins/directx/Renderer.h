#pragma once

#include <list>
#include <memory>
#include <string>

#include "plugins/gl/Context.h"
#include "plugins/gl/Font.h"
#include "plugins/gl/Picture.h"
#include "quarnel/base/Color.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/display/directx/MatrixUtilities.h"
#include "quarnel/image/Image.h"

namespace quarnel::display::directx {

namespace gl = plugins::gl;

/// How a caller leaves a rectangle out.
inline bool isEmpty(const Rectangle& rectangle) {
    return rectangle.getWidth() == 0 || rectangle.getHeight() == 0;
}

/// The back buffer of a display, its OpenGL context, and the transformation of its primitives.
///
/// The back buffer keeps its top row first, so that OpenGL's y is that of a picture. But for
/// `create` and the transformation, all needs the context to be current.
class Renderer {
public:
    /// Null when there is no such window or no OpenGL for it.
    static std::shared_ptr<Renderer> create(const WindowHandle& window);
    Renderer(const Renderer&) = delete;
    Renderer& operator=(const Renderer&) = delete;
    ~Renderer();

    gl::Context& getContext() { return *_context; }

    /// Makes the back buffer anew, black, and in the window's size if `size` is empty.
    bool setSize(const Size& size);
    Size getSize() const { return _size; }

    const MatrixUtilities::Matrix& getWorldTransform() const { return _world; }
    void setWorldTransform(const MatrixUtilities::Matrix& world) { _world = world; }
    /// Places the vertices drawn next.
    void loadTransforms() const;

    /// Scales the region `source` of the picture, or all of it if empty, to `destination`.
    /// `texture` serves again for the next image.
    bool draw(const quarnel::Image& image, gl::Picture& texture, const Rectangle& destination,
              const Rectangle& source);
    /// The same for the picture of a surface.
    bool drawSurface(const quarnel::Image& picture, const Rectangle& destination,
                     const Rectangle& source) {
        return draw(picture, _surfaceTexture, destination, source);
    }
    void fill(const Rectangle& region, const Color& color);
    /// Null when there is no font at all.
    gl::Font* getFont(const std::string& family, int height);

    /// Copies the back buffer to the window. False when that is gone.
    bool present();
    bool read(quarnel::Image& image);

private:
    struct NamedFont {
        std::string family;
        int height;
        std::unique_ptr<gl::Font> font;
    };

    Renderer() = default;

    std::unique_ptr<gl::Context> _context;
    unsigned int _framebuffer = 0;
    unsigned int _colors = 0;
    Size _size;
    MatrixUtilities::Matrix _world = MatrixUtilities::getIdentity();
    gl::Picture _surfaceTexture;
    std::list<NamedFont> _fonts;
};

}  // namespace quarnel::display::directx
