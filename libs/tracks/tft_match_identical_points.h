#pragma once

#include <span>
#include <utility>
#include <vector>

#include "libs/tracks/tft_track.h"

/// Pairs exactly equal points one to one, as (index into `added`, index into `existing`), in the
/// order of their cells on a fine grid. Repeated points pair in their order; those that are not
/// finite never do.
std::vector<std::pair<int, int>> tft_match_identical_points(std::span<const tft_point> added,
                                                            std::span<const tft_point> existing);
