#pragma once

#include <set>
#include <span>
#include <utility>

#include "libs/numerics/tnl_matrix.h"

namespace quarnel::vision::sim {

/// The edges of the Delaunay triangulation of distinct points, each with its lower index first.
/// Points in one line, such as any two, are chained.
std::set<std::pair<int, int>> findDelaunayEdges(std::span<const tnl_vector_2> points);

}  // namespace quarnel::vision::sim
