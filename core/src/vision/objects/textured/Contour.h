#pragma once

#include <list>
#include <optional>
#include <vector>

#include "core/src/vision/objects/Plane.h"
#include "quarnel/image/Feature.h"

namespace quarnel::vision::objects {

using Edges = std::list<std::list<Vector>>;

/// The outline of an object.
struct Contour {
    std::vector<Vector> points;  ///< The last is the first again.
    Vector centroid;
    double area = 0;  ///< As a share of the object's region.

    /// Points on the outline count as inside.
    bool contains(const Vector& point) const;
    /// A `fraction` of 0.5 asks for the feature's centre, and 1 for all of its patch.
    bool contains(const Feature& feature, double fraction) const;
    /// Drops the tracked features that lie outside.
    std::list<Feature> filter(std::list<Feature> features, double fraction) const;
};

/// Joins the edge points that lie farthest from the region's centre in each direction. Those behind
/// a moving object are moved along by `motion`, since a difference image also shows where it was.
/// Nothing if they enclose next to no area.
std::optional<Contour> getContour(const Edges& edges, const Rectangle& region,
                                  const Vector& motion);

}  // namespace quarnel::vision::objects
