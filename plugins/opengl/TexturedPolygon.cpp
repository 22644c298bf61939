/*
 * Draws polygons that carry a picture: setTexture fills the texture, and draw passes it on with
 * the vertices, coordinates, colour and alpha. The render state is set apart from this, once for a
 * whole group of polygons.
 */
#include "quarnel/display/opengl/TexturedPolygon.h"

#include "plugins/gl/Shapes.h"
#include "plugins/opengl/TransformationScope.h"

namespace quarnel::display::opengl {

namespace gl = plugins::gl;
TexturedPolygon::TexturedPolygon() {
    setType(QUADS);
}

TexturedPolygon::~TexturedPolygon() = default;

void TexturedPolygon::setRenderState() {
    // Saves all attribute groups on OpenGL's limited stack, so each call needs its
    // restoreRenderState.
    glPushAttrib(GL_ALL_ATTRIB_BITS);
    glEnable(GL_TEXTURE_2D);
    glEnable(GL_DEPTH_TEST);
    glDepthFunc(GL_LEQUAL);
    glEnable(GL_BLEND);
    glEnable(GL_CULL_FACE);
}

void TexturedPolygon::restoreRenderState() {
    glPopAttrib();
}

bool TexturedPolygon::setTexture(quarnel::Image& image) {
    // On failure the former image's size and origin stay.
    if (!gl::fillTexture(_texture, _textureSize, image)) return false;
    _imageSize = image.getSize();
    _imageOrigin = image.getOrigin();
    if (_defaultVerticesInUse) setDefaultVertices();
    return true;
}

bool TexturedPolygon::draw(const Size&) {
    const TransformationScope scope(getTransformations());
    return gl::drawShape(getType(), getVertices(), getColor(), getAlpha(), _texture.get(),
                         _textureCoordinates);
}

}  // namespace quarnel::display::opengl
