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

/// The gain of the light in which the most pixels are as they were.
float findGain(const std::vector<Change>& changes);
/// The light of that gain in which half of the pixels were brighter.
Light findLight(const std::vector<Change>& changes, float gain);

}  // namespace quarnel::vision::stabilization
