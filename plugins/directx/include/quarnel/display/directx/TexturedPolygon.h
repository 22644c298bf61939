#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/display/TexturedPolygon.h"
#include "quarnel/display/directx/Primitive.h"

namespace quarnel::plugins::gl {
class Texture;
}

namespace quarnel::display::directx {

/// A textured polygon, drawn as a triangle fan unless its type is changed. Copies keep showing the
/// picture they were copied with.
class QUARNEL_API TexturedPolygon : public display::TexturedPolygon, public Primitive {
public:
    TexturedPolygon();
    TexturedPolygon(const TexturedPolygon&) = default;
    TexturedPolygon& operator=(const TexturedPolygon&) = default;
    ~TexturedPolygon() override;

    /// Use the display's `setTexture`. Copies the image into a texture whose sides are powers of
    /// two.
    bool setTexture(quarnel::Image& image) override;
    /// False without a texture, and unless each vertex has a texture coordinate.
    bool draw(const Size& displaySize) override;

private:
    std::shared_ptr<plugins::gl::Texture> _texture;
};

}  // namespace quarnel::display::directx
