/*
 * Holds the state that a tracked object starts from and carries along: its exact position, its
 * region in whole pixels and, if it was given one, its outline. An outline is reduced to the
 * rectangle around it, which then goes the same way as a plain region.
 */
#include "quarnel/vision/TrackedObject.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/src/vision/objects/Plane.h"

namespace quarnel::vision {

using objects::Vector;

TrackedObject::~TrackedObject() = default;

bool TrackedObject::initialize(const std::vector<Vector>& vertices, unsigned int id) {
    if (vertices.size() < 3) return false;
    // Widens to whole pixels: from 2.3 to 7.5 becomes 2 to 8, which is 7 pixels with both ends
    // counted.
    const auto extent = [&](auto coordinate) {
        const auto [low, high] = std::ranges::minmax(vertices, {}, coordinate);
        return std::pair(std::floor((low.*coordinate)()), std::ceil((high.*coordinate)()));
    };
    const auto [left, right] = extent(&Vector::getX);
    const auto [top, bottom] = extent(&Vector::getY);
    // Put as a negation, this also turns down bounds that are NaN.
    if (!(left < right && top < bottom)) return false;

    const Size size(truncateTo<unsigned int>(right - left + 1),
                    truncateTo<unsigned int>(bottom - top + 1));
    const bool initialized =
        initialize(Rectangle(truncateTo<int>(left), truncateTo<int>(top), size), id);
    // Has to follow the call above, whose reset() clears the vertices.
    _vertices = vertices;
    return initialized;
}

bool TrackedObject::initialize(const Rectangle& region, unsigned int id) {
    reset();
    _id = id;
    _position = objects::centreOf(region);
    _region = region;
    _initialized = true;
    return true;
}

void TrackedObject::reset() {
    _initialized = false;
    _position = _motionVector = {};
    _region = {};
    _vertices.clear();
    _trackConfidence = 1;
}

std::vector<Vector> TrackedObject::getVertices() {
    if (!_vertices.empty()) return _vertices;
    const double left = _region.getX();
    const double top = _region.getY();
    // The last pixel within the region, not the one after it: 7 pixels from 2 on end at 8.
    const double right = left + _region.getWidth() - 1;
    const double bottom = top + _region.getHeight() - 1;
    return {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
}

void TrackedObject::moveTo(const Vector& position) {
    _position = position;
    // Only the region is rounded. The position keeps its fraction, so that rounding does not add
    // up over many moves.
    _region = objects::centredOn(position, _region.getSize());
}

}  // namespace quarnel::vision
