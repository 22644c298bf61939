#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/display/TexturedPolygon.h"
#include "quarnel/display/opengl/Primitive.h"

namespace quarnel::plugins::gl {
class Texture;
}

namespace quarnel::display::opengl {

/// A textured polygon, drawn as quads unless its type is changed. Copies keep showing the picture
/// they were copied with.
class QUARNEL_API TexturedPolygon : public display::TexturedPolygon, public Primitive {
public:
    TexturedPolygon();
    TexturedPolygon(const TexturedPolygon&) = default;
    TexturedPolygon& operator=(const TexturedPolygon&) = default;
    ~TexturedPolygon() override;

    /// Between these two, the back faces of polygons are hidden.
    static void setRenderState();
    static void restoreRenderState();

    /// Copies the image into a texture whose sides are powers of two. False for a YUV or empty
    /// image and for one larger than OpenGL takes.
    bool setTexture(quarnel::Image& image) override;

    /// False without a texture, and unless each vertex has a texture coordinate.
    bool draw(const Size& displaySize) override;

private:
    std::shared_ptr<plugins::gl::Texture> _texture;
};

}  // namespace quarnel::display::opengl
