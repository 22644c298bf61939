#pragma once

#include <vector>

namespace quarnel::vision::stabilization {

/// Of one pixel, in grey levels.
struct Change {
    float before;
    float now;
};

/// What makes a picture as bright as an earlier one. An exposure changes its contrast, too.
struct Light {
    float gain = 1;
    float offset = 0;

    float missOf(const Change& change) const { return gain * change.now + offset - change.before; }
};

/// The light in which the most pixels are as they were.
Light findLight(const std::vector<Change>& changes);

}  // namespace quarnel::vision::stabilization
