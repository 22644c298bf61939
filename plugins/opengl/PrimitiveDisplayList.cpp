/*
 * Records primitives in an OpenGL display list when first drawn and replays that list afterwards.
 * New primitives drop the list, so that the next drawing records again.
 */
#include "quarnel/display/opengl/PrimitiveDisplayList.h"

#include <utility>

#include "plugins/gl/Objects.h"
#include "plugins/opengl/TransformationScope.h"

namespace quarnel::display::opengl {

namespace gl = plugins::gl;

PrimitiveDisplayList::~PrimitiveDisplayList() = default;

void PrimitiveDisplayList::setPrimitives(std::list<Primitive> primitives) {
    _primitives = std::move(primitives);
    // Ends this object's hold only; copies go on drawing the list they share.
    _displayList.reset();
}

void PrimitiveDisplayList::setTransformations(std::list<Transformation> transformations) {
    _transformations = std::move(transformations);
}

bool PrimitiveDisplayList::createDisplayList(const Size& displaySize) {
    _displayList = std::make_shared<gl::DisplayLists>(1);
    // The unusable list stays in the field, and the next drawing tries again.
    if (!_displayList->isUsable()) return false;
    glNewList(_displayList->getFirst(), GL_COMPILE);
    for (Primitive& primitive : _primitives) primitive.draw(displaySize);
    glEndList();
    return true;
}

bool PrimitiveDisplayList::draw(const Size& displaySize) {
    const bool isCompiled = _displayList && _displayList->isUsable();
    if (!isCompiled && !createDisplayList(displaySize)) return false;
    // Applied outside the list, whereas the primitives' own transformations are compiled into it.
    const TransformationScope scope(_transformations);
    glCallList(_displayList->getFirst());
    return true;
}

}  // namespace quarnel::display::opengl
