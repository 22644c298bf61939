/*
 * Pairs the corners of a polygon with points of a texture, either as given by the caller or as a
 * rectangle that shows the whole image.
 */
#include <utility>

#include "quarnel/display/Primitive.h"
#include "quarnel/display/TexturedPolygon.h"

namespace quarnel::display {

Primitive::~Primitive() = default;

TexturedPolygon::~TexturedPolygon() = default;

bool TexturedPolygon::mapVertices(std::list<Point<double>> vertices,
                                  std::list<Point<double>> textureCoordinates) {
    // Checked before anything changes, so a refused call leaves the polygon as it was.
    if (vertices.size() != textureCoordinates.size()) return false;
    setVertices(std::move(vertices));
    _textureCoordinates = std::move(textureCoordinates);
    _defaultVerticesInUse = false;
    return true;
}

void TexturedPolygon::useDefaultVertices() {
    setDefaultVertices();
    _defaultVerticesInUse = true;
}

void TexturedPolygon::setDefaultVertices() {
    // Avoids a division by zero and keeps the former vertices.
    if (_textureSize.getWidth() == 0 || _textureSize.getHeight() == 0) return;
    const double width = _imageSize.getWidth();
    const double height = _imageSize.getHeight();
    // The image may fill only part of the texture: 640 of 1024 columns end at 0.625.
    const double u = width / _textureSize.getWidth();
    const double v = height / _textureSize.getHeight();

    // Either way the corners run anticlockwise.
    if (_imageOrigin == Image::TOP_LEFT) {
        setVertices({{0, 0}, {0, -height}, {width, -height}, {width, 0}});
        _textureCoordinates = {{0, 0}, {0, v}, {u, v}, {u, 0}};
    } else {
        setVertices({{0, 0}, {width, 0}, {width, height}, {0, height}});
        _textureCoordinates = {{0, 0}, {u, 0}, {u, v}, {0, v}};
    }
}

}  // namespace quarnel::display
