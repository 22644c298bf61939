#pragma once

#include <array>
#include <span>
#include <vector>

struct tor_ring_point {
    double x;
    double y;
};

/// Concentric rings, smallest first. Points with one index lie on one ray from the centre.
using tor_ring = std::vector<tor_ring_point>;
using tor_ring_set = std::vector<tor_ring>;

/// A square of grey levels, row after row.
using tor_patch = std::span<const float>;

/// `count` points evenly round a circle about (centre, centre), the first on the x axis.
tor_ring tor_make_circle_points(double centre, double radius, int count);

/// Looks for a fall from `profile[j - half_width]` to `profile[j + half_width]` that exceeds
/// `best`, and leaves the first of the largest in `ring` and `best`.
void tor_find_max_drop(std::span<const double> profile, int half_width, int& ring, double& best);

/// How a patch's mean grey level behaves at one ring.
struct tor_ring_edge {
    int ring = 0;
    double score = 0;  ///< The fall from the ring inside to the ring outside.
    double mean = 0;
};

/// Samples patches along fixed rings, with all bilinear weights worked out in advance. It serves
/// one caller at a time.
class tor_ring_sampler {
public:
    /// With `octant_only`, profiles are taken of patches folded into the octant x >= y >= centre.
    void build(const tor_ring_set& rings, int width, int centre, bool octant_only);

    /// The steepest fall; ring 0 with score 0 when the profile never falls.
    tor_ring_edge find_best_ring(tor_patch patch);

    /// `ring` must have a neighbour on either side.
    tor_ring_edge evaluate_ring(tor_patch patch, int ring) const;

    /// `blobness` is the percentage of rays along which the unfolded patch falls by `threshold`
    /// from two rings inside `ring` to two outside, or 0 once more than `allowed_failures` do not.
    bool contrast_test(tor_patch patch, int ring, unsigned threshold, int allowed_failures,
                       float min_percent, float& blobness) const;

private:
    struct tap {
        int pixel;
        double weight;
    };
    using cell = std::array<tap, 4>;

    static cell build_weights(tor_ring_point point, int width, int centre);
    static double weighted_sum(tor_patch patch, std::span<const tap> taps);
    double ring_mean(tor_patch patch, int ring) const;

    std::vector<std::vector<cell>> _cells;    ///< For each point of each ring.
    std::vector<std::vector<tap>> _supports;  ///< For each ring, its points' weights added up.
    std::vector<double> _profile;
};
