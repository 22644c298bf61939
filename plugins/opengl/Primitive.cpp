/*
 * Draws the vertices in one colour, joined as `_type` says, under transformations that end with
 * the call.
 */
#include "quarnel/display/opengl/Primitive.h"

#include "plugins/gl/Shapes.h"
#include "plugins/opengl/TransformationScope.h"

namespace quarnel::display::opengl {

namespace gl = plugins::gl;

bool Primitive::draw(const Size&) {
    const TransformationScope scope(getTransformations());
    gl::drawShape(_type, getVertices(), getColor());
    return true;
}

}  // namespace quarnel::display::opengl
