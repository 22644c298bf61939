#include "libs/tracks/tft_track_set_stats.h"

#include <algorithm>
#include <numeric>

namespace {

float median_of_sorted(const std::vector<int>& values) {
    return 0.5f * static_cast<float>(values[(values.size() - 1) / 2] + values[values.size() / 2]);
}

int count_in_frame(const tft_track_set& set, int v) {
    return static_cast<int>(set.tracks_in_frame(v).size());
}

void describe_frames(const tft_track_set& set, tft_track_set_stats& stats) {
    std::vector<int> counts;
    for (int v = set.min_v(); v < set.max_v(); ++v) counts.push_back(count_in_frame(set, v));
    if (counts.empty()) return;
    std::ranges::sort(counts);
    stats.min_tracks_per_frame = counts.front();
    stats.max_tracks_per_frame = counts.back();
    stats.median_tracks_per_frame = median_of_sorted(counts);
    stats.mean_tracks_per_frame = static_cast<float>(std::reduce(counts.begin(), counts.end())) /
                                  static_cast<float>(counts.size() + 1);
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

    const auto from = [&](int least) { return std::ranges::lower_bound(counts, least); };
    stats.fraction_up_to_4 = per_track(from(5) - counts.begin());
    stats.fraction_5_to_9 = per_track(from(10) - from(5));
    stats.fraction_10_to_19 = per_track(from(20) - from(10));
    stats.fraction_20_to_49 = per_track(from(50) - from(20));
    stats.fraction_50_or_more = per_track(counts.end() - from(50));
}

void find_weakest_window(const tft_track_set& set, tft_track_set_stats& stats) {
    const float mean = stats.mean_points_per_track;
    const int step = static_cast<int>(0.5f * mean);
    if (step == 0) return;
    const float expected_share = (mean + 1 - static_cast<float>(step)) / (mean + 1);
    for (int first = set.min_v(); first < set.max_v() - step; first += step) {
        const int last = first + step;
        const int candidates = std::min(count_in_frame(set, first), count_in_frame(set, last));
        const float ratio = static_cast<float>(set.tracks_in_frames(first, last).size()) /
                            (static_cast<float>(candidates) * expected_share);
        if (stats.min_continuity <= ratio) continue;
        stats.min_continuity = ratio;
        stats.weakest_first_frame = first;
        stats.weakest_last_frame = last;
    }
}

}  // namespace

tft_track_set_stats tft_track_set_collect_stats(const tft_track_set& set) {
    tft_track_set_stats stats;
    if (set.n_tracks() == 0) return stats;
    describe_frames(set, stats);
    describe_tracks(set, stats);
    find_weakest_window(set, stats);
    return stats;
}
