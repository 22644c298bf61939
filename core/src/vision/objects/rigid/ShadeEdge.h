#pragma once

#include <optional>

#include "core/src/vision/objects/Plane.h"
#include "core/src/vision/objects/rigid/Box.h"
#include "core/src/vision/objects/rigid/View.h"

namespace quarnel::vision::objects {

/// The edge of a shade that lies across an object and the ground beside it. It stays on the ground
/// when the object drives off, and is no part of its look.
class ShadeEdge {
public:
    /// The fourth value of `shown` tells how surely a pixel belongs to the object in `box`. Nothing
    /// unless the light changes alike on the object and around it.
    static std::optional<ShadeEdge> find(const View& shown, const Box& box);

    /// Relative to the mean on the object. The place counts from the middle of the box.
    float lightAt(double x, double y) const { return light(x, y) / _mean; }
    /// Shows the colours as in an even light.
    void removeFrom(View& shown) const;

private:
    class Spots;

    /// As a share of the light beside the shade.
    float light(double x, double y) const;
    /// Changes the edge until the object looks as even as it can without it.
    void fitTo(const Spots& object);

    Vector _centre;        ///< Of the box.
    Vector _way;           ///< Into the light, by a pixel.
    double _offset = 0;    ///< From the middle to the edge, that way.
    double _softness = 1;  ///< In pixels to each side.
    double _dark = 1;      ///< The light in the shade.
    float _mean = 1;
};

}  // namespace quarnel::vision::objects
