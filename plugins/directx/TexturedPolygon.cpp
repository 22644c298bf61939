/*
 * Draws a textured polygon, by default as a triangle fan. `setTexture` fills the texture and takes
 * over the image's size and origin; `draw` sends the vertices with colour, alpha and texture
 * coordinates while a `ShapeScope` holds the transformations.
 */
#include "quarnel/display/directx/TexturedPolygon.h"

#include "plugins/directx/ShapeScope.h"
#include "plugins/gl/Picture.h"
#include "plugins/gl/Shapes.h"

namespace quarnel::display::directx {

TexturedPolygon::TexturedPolygon() {
    setType(TRIANGLE_FAN);
}

TexturedPolygon::~TexturedPolygon() = default;

bool TexturedPolygon::setTexture(quarnel::Image& image) {
    quarnel::Image copy;
    const quarnel::Image* const pixels = gl::makeReadable(image, copy);
    if (!pixels || !gl::fillTexture(_texture, _textureSize, *pixels)) return false;
    // Reached only once the texture is filled, so a failure keeps the former size and origin.
    // Vertices that the caller has set are left alone.
    _imageSize = image.getSize();
    _imageOrigin = image.getOrigin();
    if (_defaultVerticesInUse) setDefaultVertices();
    return true;
}

bool TexturedPolygon::draw(const Size&) {
    const std::list<Point<double>> vertices = getVertices();
    const ShapeScope scope(_renderer, getType(), vertices.size(), getTransformations());
    // For a fan, this refuses fewer than three vertices.
    if (!scope) return false;
    return gl::drawShape(scope.getMode(), vertices, getColor(), getAlpha(), _texture.get(),
                         _textureCoordinates);
}

}  // namespace quarnel::display::directx
