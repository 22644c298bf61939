/*
 * Reduces a set of tracks to a flat record of figures: how many tracks each frame has, how long
 * the tracks are, and where the fewest of them carry on. The observations are counted per frame
 * once, into an ordered map that serves both the frame figures and the search for the weakest
 * window. That search reads the mean track length, so it has to run after describe_tracks. A set
 * without points returns before any helper runs, which is why the helpers may take front() and
 * back() and divide by counts.
 */
#include "libs/tracks/tft_track_set_stats.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <map>

namespace {

/// The number of tracks in each frame that has any.
using frame_counts = std::map<int, int>;

/// Of `zeros` zeros and then `values`, which ascend.
float median_of_sorted(const std::vector<int>& values, std::int64_t zeros = 0) {
    const auto at = [&](std::int64_t i) { return i < zeros ? 0 : values[i - zeros]; };
    const std::int64_t count = zeros + std::ssize(values);
    // An odd count makes both indices the same, an even one averages the two middle values. Two
    // zeros before {3, 5} give a count of 4, so the elements at 1 and 2, which are 0 and 3, and a
    // median of 1.5.
    return 0.5f * static_cast<float>(at((count - 1) / 2) + at(count / 2));
}

frame_counts count_by_frame(const tft_track_set& set) {
    frame_counts counts;
    for (const tft_track& track : set) {
        for (const tft_observation& seen : track) ++counts[seen.frame];
    }
    return counts;
}

void describe_frames(const tft_track_set& set, const frame_counts& by_frame,
                     tft_track_set_stats& stats) {
    std::vector<int> counts;
    for (const auto& [frame, count] : by_frame) counts.push_back(count);
    std::ranges::sort(counts);

    // Widened to 64 bits before the subtraction, as the distance between two int frames may not
    // fit an int.
    const std::int64_t frames = std::int64_t{set.max_v()} - set.min_v() + 1;
    // Frames without tracks have no entry in the map. With tracks in frames 10, 11 and 14 only,
    // there are 5 frames and 2 of them are empty.
    const std::int64_t empty = frames - std::ssize(counts);
    stats.min_tracks_per_frame = empty > 0 ? 0 : counts.front();
    stats.max_tracks_per_frame = counts.back();
    stats.median_tracks_per_frame = median_of_sorted(counts, empty);
    stats.mean_tracks_per_frame = static_cast<float>(set.n_points()) / static_cast<float>(frames);
}

void describe_tracks(const tft_track_set& set, tft_track_set_stats& stats) {
    std::vector<int> counts;
    int spans = 0;
    for (const tft_track& track : set) {
        counts.push_back(track.n_points());
        spans += track.n_spans();
    }
    std::ranges::sort(counts);
    const auto per_track = [&](auto total) {
        return static_cast<float>(total) / static_cast<float>(counts.size());
    };
    stats.min_points_per_track = counts.front();
    stats.max_points_per_track = counts.back();
    stats.median_points_per_track = median_of_sorted(counts);
    stats.mean_points_per_track = per_track(set.n_points());
    stats.mean_spans_per_track = per_track(spans);

    // The position found is the number of tracks with fewer than `least` points, so two positions
    // differ by the size of a class. Sorted counts {3, 5, 9, 12} give 1 for 5 and 3 for 10, hence
    // a fraction of 0.5 from 5 to 9.
    const auto from = [&](int least) { return std::ranges::lower_bound(counts, least); };
    stats.fraction_up_to_4 = per_track(from(5) - counts.begin());
    stats.fraction_5_to_9 = per_track(from(10) - from(5));
    stats.fraction_10_to_19 = per_track(from(20) - from(10));
    stats.fraction_20_to_49 = per_track(from(50) - from(20));
    stats.fraction_50_or_more = per_track(counts.end() - from(50));
}

void find_weakest_window(const tft_track_set& set, const frame_counts& by_frame,
                         tft_track_set_stats& stats) {
    const float mean = stats.mean_points_per_track;
    // At least 1, since a step of 0 would find `first` again and the loop would not advance.
    const int step = std::max(1, static_cast<int>(0.5f * mean));
    // Each window begins where the one before it ends, so that no break lies between two.
    for (auto first = by_frame.begin(), last = first; std::next(first) != by_frame.end();
         first = last) {
        // The reach is cut at the last frame, so that the search finds an entry instead of end()
        // and the sum cannot overflow. With a step of 5 and tracks in frames 0, 3 and 9, the
        // window from 0 ends at 9.
        last = by_frame.lower_bound(first->first + std::min(step, set.max_v() - first->first));
        // A gap without tracks does not count as extra length, which also keeps the expected share
        // above zero.
        const int length = std::min(step, last->first - first->first);
        // With a mean of 9 and a length of 4 the share is 6 / 10. If the thinner end has 20
        // tracks, 12 are expected, and 9 that cross give a ratio of 0.75.
        const float expected_share = (mean + 1 - static_cast<float>(length)) / (mean + 1);
        const float expected =
            static_cast<float>(std::min(first->second, last->second)) * expected_share;
        const float ratio =
            static_cast<float>(set.tracks_in_frames(first->first, last->first).size()) / expected;
        // On a tie the earlier window stays.
        if (stats.min_continuity <= ratio) continue;
        stats.min_continuity = ratio;
        stats.weakest_first_frame = first->first;
        stats.weakest_last_frame = last->first;
    }
}

}  // namespace

tft_track_set_stats tft_track_set_collect_stats(const tft_track_set& set) {
    tft_track_set_stats stats;
    if (set.n_points() == 0) return stats;
    const frame_counts by_frame = count_by_frame(set);
    describe_frames(set, by_frame, stats);
    describe_tracks(set, stats);
    find_weakest_window(set, by_frame, stats);
    return stats;
}
