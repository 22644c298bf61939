/*
 * Holds the colour and points that a derived class draws; the setters only store, and drawing is
 * left to the override of `draw`.
 */
#pragma once

#include <list>
#include <utility>

#include "quarnel/Export.h"
#include "quarnel/base/Color.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Size.h"

namespace quarnel::display {

/// A coloured list of vertices in display units, for a back-end to draw.
class QUARNEL_API Primitive {
public:
    Primitive() = default;
    Primitive(const Primitive&) = default;
    Primitive& operator=(const Primitive&) = default;
    virtual ~Primitive();

    virtual bool draw(const Size& displaySize) = 0;

    Color getColor() const { return _color; }
    void setColor(const Color& color) { _color = color; }
    // Returns a copy, so edits to it count only once passed to `setVertices`, which replaces the
    // whole list.
    std::list<Point<double>> getVertices() const { return _vertices; }
    void setVertices(std::list<Point<double>> vertices) { _vertices = std::move(vertices); }

private:
    Color _color{255, 255, 255, 0};
    std::list<Point<double>> _vertices;
};

}  // namespace quarnel::display
