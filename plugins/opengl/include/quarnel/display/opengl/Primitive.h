/*
 * Adds to the base class the way vertices are joined and a list of transformations, both used at
 * each drawing. The getter returns a copy of the list, so a changed one has to be set again.
 */
#pragma once

#include <list>
#include <utility>

#include "quarnel/Export.h"
#include "quarnel/display/Primitive.h"
#include "quarnel/display/opengl/Transformation.h"

namespace quarnel::display::opengl {

/// Vertices joined in one of OpenGL's ways.
class QUARNEL_API Primitive : public virtual display::Primitive {
public:
    // The numbers are those of GL_POINTS to GL_POLYGON, so a value can serve as OpenGL's mode
    // without conversion. They must not be renumbered.
    enum TypeEnum : unsigned int {
        POINTS = 0,
        LINES = 1,
        LINE_LOOP = 2,
        LINE_STRIP = 3,
        TRIANGLES = 4,
        TRIANGLE_STRIP = 5,
        TRIANGLE_FAN = 6,
        QUADS = 7,
        QUAD_STRIP = 8,
        POLYGON = 9,
    };

    TypeEnum getType() const { return _type; }
    void setType(TypeEnum type) { _type = type; }
    std::list<Transformation> getTransformations() const { return _transformations; }
    /// Each acts on what the ones after it give.
    void setTransformations(std::list<Transformation> transformations) {
        _transformations = std::move(transformations);
    }

    bool draw(const Size& displaySize) override;

private:
    TypeEnum _type = POINTS;
    std::list<Transformation> _transformations;
};

}  // namespace quarnel::display::opengl
