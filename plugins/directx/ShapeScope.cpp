/*
 * Prepares OpenGL for one shape and undoes its transformations afterwards. The constructor picks
 * the drawing mode from the type and vertex count, saves the renderer's world matrix, lets the
 * transformations change it one after another and loads the result. The destructor puts the saved
 * matrix back, so the scope has to outlive the drawing call.
 */
#include "plugins/directx/ShapeScope.h"

#include "plugins/gl/GL.h"

namespace quarnel::display::directx {

unsigned int ShapeScope::getMode(Primitive::TypeEnum type, std::size_t vertices) {
    const auto choose = [](bool suits, unsigned int mode) { return suits ? mode : kNone; };
    // Zero would pass the remainder tests of both lists, so it is refused first. Seven vertices in
    // a triangle list leave 7 % 3 = 1 and give `kNone`, which cannot be 0 because that is
    // `GL_POINTS`.
    if (vertices == 0) return kNone;
    switch (type) {
        case Primitive::POINT_LIST: return GL_POINTS;
        case Primitive::LINE_LIST: return choose(vertices % 2 == 0, GL_LINES);
        case Primitive::LINE_STRIP: return choose(vertices >= 2, GL_LINE_STRIP);
        case Primitive::TRIANGLE_LIST: return choose(vertices % 3 == 0, GL_TRIANGLES);
        case Primitive::TRIANGLE_STRIP: return choose(vertices >= 3, GL_TRIANGLE_STRIP);
        case Primitive::TRIANGLE_FAN: return choose(vertices >= 3, GL_TRIANGLE_FAN);
    }
    return kNone;
}

ShapeScope::ShapeScope(const std::weak_ptr<Renderer>& renderer, Primitive::TypeEnum type,
                       std::size_t vertices, std::list<Transformation> transformations)
    : _renderer(gl::Objects::getCurrent() ? renderer.lock() : nullptr),
      _mode(getMode(type, vertices)) {
    if (!_renderer) return;
    _world = _renderer->getWorldTransform();
    for (Transformation& transformation : transformations) {
        // `apply` fails without a renderer, so it is given first.
        transformation.setDirect3DDevice(_renderer);
        transformation.apply();
    }
    _renderer->loadTransforms();
}

ShapeScope::~ShapeScope() {
    if (_renderer) _renderer->setWorldTransform(_world);
}

}  // namespace quarnel::display::directx
