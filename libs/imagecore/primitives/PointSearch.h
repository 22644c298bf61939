#pragma once

#include <span>
#include <vector>

#include "libs/imagecore/primitives/tic_ipp_optical_flow.h"

namespace tic_ipp {

/// How points are sought by the method of Lucas and Kanade.
struct point_search {
    int window;  ///< The side of the square around a point that is compared.
    int top_level;
    int max_iterations;  ///< On each level.
    float threshold;     ///< A level's search ends with a step shorter than this, in pixels.
};

struct found_point {
    tic_ipp_point_32f position;
    bool is_found = false;
    /// Of a point that was found: the mean absolute difference of the windows, and the mean one.
    float error = 0;
    float brightening = 0;
};

/// Seeks what the first picture shows at each start in the second, from the guess on. Both have all
/// the levels that are searched, equally large.
std::vector<found_point> follow_points(const tic_grey_pyramid& first,
                                       const tic_grey_pyramid& second, const point_search& search,
                                       std::span<const tic_ipp_point_32f> starts,
                                       std::span<const tic_ipp_point_32f> guesses);

}  // namespace tic_ipp
