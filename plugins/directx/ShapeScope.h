#pragma once

#include <cstddef>
#include <list>
#include <memory>

#include "plugins/directx/Renderer.h"
#include "quarnel/display/directx/Primitive.h"

namespace quarnel::display::directx {

/// Readies OpenGL for one shape, whose transformations go when this does.
class ShapeScope {
public:
    ShapeScope(const std::weak_ptr<Renderer>& renderer, Primitive::TypeEnum type,
               std::size_t vertices, std::list<Transformation> transformations);
    ShapeScope(const ShapeScope&) = delete;
    ShapeScope& operator=(const ShapeScope&) = delete;
    ~ShapeScope();

    /// False without a renderer, and when the vertices do not make whole lines or triangles.
    explicit operator bool() const { return _renderer && _mode != kNone; }
    /// OpenGL's name for the type.
    unsigned int getMode() const { return _mode; }

private:
    static constexpr unsigned int kNone = ~0U;
    static unsigned int getMode(Primitive::TypeEnum type, std::size_t vertices);

    std::shared_ptr<Renderer> _renderer;
    unsigned int _mode;
    MatrixUtilities::Matrix _world{};
};

}  // namespace quarnel::display::directx
