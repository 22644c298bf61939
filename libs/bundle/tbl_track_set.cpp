/*
 * Keeps the observations of all tracks in one flat list, with `_starts` marking where each track
 * begins and the last one ends. The shorter `add_track` overloads fill in constant weights or
 * thresholds and end in the last one, which does the appending. Tracks can only be added at the
 * end, so earlier indices stay valid.
 */
#include "libs/bundle/tbl_track_set.h"

#include <algorithm>

void tbl_track_set::add_track(const position_list& positions, const std::vector<int>& cameras,
                              double threshold) {
    add_track(positions, cameras, std::vector<double>(positions.size(), 1.0), threshold);
}

void tbl_track_set::add_track(const position_list& positions, const std::vector<int>& cameras,
                              const std::vector<double>& weights, double threshold) {
    tnl_require(threshold >= 0);
    add_track(positions, cameras, weights, std::vector<double>(positions.size(), threshold));
}

void tbl_track_set::add_track(const position_list& positions, const std::vector<int>& cameras,
                              const std::vector<double>& weights,
                              const std::vector<double>& thresholds) {
    const std::size_t length = positions.size();
    tnl_require(cameras.size() == length && weights.size() == length &&
                thresholds.size() == length);
    for (std::size_t i = 0; i < length; ++i) {
        // `n_tracks()` is the new track's own number until its end is pushed below.
        _observations.push_back({positions[i], cameras[i], n_tracks(), weights[i], thresholds[i]});
    }
    // Tracks of 3 and 2 observations give starts 0, 3, 5; an empty track repeats the last number.
    _starts.push_back(static_cast<int>(_observations.size()));
}

void tbl_track_set::set_track_weight(int track, double weight) {
    tnl_require(weight >= 0);
    set_track_weights(track, std::vector<double>(track_length(track), weight));
}

void tbl_track_set::set_track_weights(int track, const std::vector<double>& weights) {
    tnl_require(std::ssize(weights) == track_length(track));
    // All checks precede the first write, so a rejected list changes nothing. A NaN weight fails
    // this comparison as well.
    tnl_require(std::ranges::all_of(weights, [](double weight) { return weight >= 0; }));
    int index = _starts[track];
    for (const double weight : weights) _observations[index++].weight = weight;
}

int tbl_track_set::track_start(int track) const {
    tnl_require_index(track, n_tracks());
    return _starts[track];
}

int tbl_track_set::track_length(int track) const {
    tnl_require_index(track, n_tracks());
    return _starts[track + 1] - _starts[track];
}
