/*
 * Supplies default axis directions and a bounding box, which it finds by asking for each point in
 * each frame and skipping the missing ones.
 */
#include "capture/formats/c3d/C3DSource.h"

#include <algorithm>
#include <limits>

void VC3DSource::GetAxisDirections(int& x, int& y, int& z) {
    x = 1;
    y = 3;
    z = 5;
}

void VC3DSource::GetBoundingBox(VC3DPosition& minimum, VC3DPosition& maximum) {
    minimum.fill(std::numeric_limits<double>::max());
    maximum.fill(std::numeric_limits<double>::lowest());
    Frame first = 0, last = 0;
    GetFrameRange(first, last);
    const Index points = GetPointCount();
    // The counter has 64 bits so that the loop also ends when the last frame is the largest 32-bit
    // number.
    for (std::uint64_t frame = first; frame <= last; ++frame) {
        for (Index point = 0; point < points; ++point) {
            VC3DPosition position{};
            double residual = 0;
            if (!GetPointPosition(frame, point, position, residual)) continue;
            for (std::size_t axis = 0; axis < position.size(); ++axis) {
                minimum[axis] = std::min(minimum[axis], position[axis]);
                maximum[axis] = std::max(maximum[axis], position[axis]);
            }
        }
    }
}
