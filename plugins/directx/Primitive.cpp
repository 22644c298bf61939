/*
 * Draws the vertices in one colour while a ShapeScope is held; if the scope cannot be set up,
 * nothing is drawn.
 */
#include "quarnel/display/directx/Primitive.h"

#include "plugins/directx/ShapeScope.h"
#include "plugins/gl/Shapes.h"

namespace quarnel::display::directx {

bool Primitive::draw(const Size&) {
    const std::list<Point<double>> vertices = getVertices();
    const ShapeScope scope(_renderer, _type, vertices.size(), _transformations);
    if (!scope) return false;
    gl::drawShape(scope.getMode(), vertices, getColor());
    return true;
}

}  // namespace quarnel::display::directx
