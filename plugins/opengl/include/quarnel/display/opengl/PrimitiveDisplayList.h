#pragma once

#include <list>
#include <memory>

#include "quarnel/Export.h"
#include "quarnel/base/Size.h"
#include "quarnel/display/opengl/Primitive.h"
#include "quarnel/display/opengl/Transformation.h"

namespace quarnel::plugins::gl {
class DisplayLists;
}

namespace quarnel::display::opengl {

/// Primitives that are sent to OpenGL once and then drawn as one.
class QUARNEL_API PrimitiveDisplayList {
public:
    PrimitiveDisplayList() = default;
    PrimitiveDisplayList(const PrimitiveDisplayList&) = default;
    PrimitiveDisplayList& operator=(const PrimitiveDisplayList&) = default;
    virtual ~PrimitiveDisplayList();

    std::list<Primitive> getPrimitives() const { return _primitives; }
    /// They are sent at the next drawing.
    void setPrimitives(std::list<Primitive> primitives);
    std::list<Transformation> getTransformations() const { return _transformations; }
    /// These act on all primitives, after their own, and can change without sending them again.
    void setTransformations(std::list<Transformation> transformations);

    virtual bool draw(const Size& displaySize);

private:
    bool createDisplayList(const Size& displaySize);

    std::shared_ptr<plugins::gl::DisplayLists> _displayList;  ///< Copies share it.
    std::list<Primitive> _primitives;
    std::list<Transformation> _transformations;
};

}  // namespace quarnel::display::opengl
