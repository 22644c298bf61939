#pragma once

#include <vector>

#include "quarnel/base/Size.h"

namespace quarnel::vision {

/// A pixel of a region, with the strength of the corner there.
struct CornerCandidate {
    double value;
    int x;
    int y;
};

/// Orders the candidates of a region by how far each is from a clearly stronger one, farthest
/// first and otherwise as given. The values become those squared distances.
std::vector<CornerCandidate> rankByIsolation(const std::vector<CornerCandidate>& candidates,
                                             const Size& regionSize);

}  // namespace quarnel::vision
