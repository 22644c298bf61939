#pragma once

#include <limits>

#include "libs/tracks/tft_track_set.h"

/// Figures that are not defined for a set keep these values.
struct tft_track_set_stats {
    // Over all frames from the first to the last, also those without tracks.
    int min_tracks_per_frame = 0;
    float mean_tracks_per_frame = 0;
    float median_tracks_per_frame = 0;
    int max_tracks_per_frame = 0;

    int min_points_per_track = 0;
    float mean_points_per_track = 0;
    float median_points_per_track = 0;
    int max_points_per_track = 0;
    float mean_spans_per_track = 0;

    // Of the tracks, by their number of points.
    float fraction_up_to_4 = 0;
    float fraction_5_to_9 = 0;
    float fraction_10_to_19 = 0;
    float fraction_20_to_49 = 0;
    float fraction_50_or_more = 0;

    /// Over windows of half a mean track, the least ratio of the tracks that cross one to those
    /// expected to. A window reaches over frames without tracks to the next that has some.
    float min_continuity = std::numeric_limits<float>::max();
    int weakest_first_frame = 0;
    int weakest_last_frame = 0;
};

tft_track_set_stats tft_track_set_collect_stats(const tft_track_set& set);
