#pragma once

#include <span>
#include <vector>

#include "libs/numerics/tnl_matrix.h"

/// One sighting of a scene point.
struct tbl_observation {
    tnl_vector_2 position;
    int camera;
    int track;
    double weight;
    double threshold;  ///< The residual length from which its cost grows linearly; 0 for never.
};

/// The observations of a scene. Track t holds those of point t.
///
/// Lists of unequal length, bad indices, a negative common threshold and a negative new weight
/// throw tnl_exception and change nothing.
class tbl_track_set {
public:
    using position_list = std::vector<tnl_vector_2>;

    /// Weights are 1 where none are given.
    void add_track(const position_list& positions, const std::vector<int>& cameras,
                   double threshold = 0.0);
    void add_track(const position_list& positions, const std::vector<int>& cameras,
                   const std::vector<double>& weights, double threshold = 0.0);
    void add_track(const position_list& positions, const std::vector<int>& cameras,
                   const std::vector<double>& weights, const std::vector<double>& thresholds);

    void set_track_weight(int track, double weight);
    void set_track_weights(int track, const std::vector<double>& weights);

    int n_tracks() const { return static_cast<int>(_starts.size()) - 1; }
    int n_observations() const { return _starts.back(); }
    /// The index of the track's first observation.
    int track_start(int track) const;
    int track_length(int track) const;

    /// Track after track.
    std::span<const tbl_observation> observations() const { return _observations; }

private:
    std::vector<tbl_observation> _observations;
    std::vector<int> _starts{0};  ///< One for each track, then the end.
};
