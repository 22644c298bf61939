#pragma once

#include <list>

#include "quarnel/base/Point.h"

namespace quarnel::plugins::gl {

/// Whether the corners, seen from the front, turn to one side only. OpenGL fills no other polygons
/// as they should be.
bool isConvex(const std::list<Point<double>>& polygon);

/// Cuts a polygon into triangles of three corners each. Edges that cross leave a part of it out.
std::list<Point<double>> cutIntoTriangles(const std::list<Point<double>>& polygon);

}  // namespace quarnel::plugins::gl
