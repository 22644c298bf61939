/*
 * Measures grey levels along concentric rings in a square patch, interpolating between pixels.
 * Building turns each ring point into four weighted pixels, kept per ray, and also merges them
 * into one weight list per ring. The merged lists give quick ring means, from which the sharpest
 * fall is found or a given ring evaluated; the per-ray weights then show how much of the ring has
 * the edge. The rings must be built before any measurement.
 */
#include "capture/detection/tor/tor_ring_sampler.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double kTolerance = 1e-6;

/// Ring sums are divided by this, however many points a ring has.
constexpr double kNominalSamples = 32;

/// The lower of the two pixels that a coordinate is interpolated between.
int cell_start(double coordinate, int width, int centre) {
    // Snaps a coordinate such as 4.9999999 to 5, which truncation would otherwise put in cell 4.
    // The clamp leaves room for the right or lower neighbour: at width 11, coordinate 10 uses cell
    // 9 with all its weight on pixel 10.
    const double nearest = centre + std::round(coordinate - centre);
    const double start = std::abs(coordinate - nearest) < kTolerance ? nearest : coordinate;
    return std::clamp(static_cast<int>(start), 0, width - 2);
}

}  // namespace

tor_ring tor_make_circle_points(double centre, double radius, int count) {
    tor_ring points;
    // Counts points instead of testing the angle, so rounding can't add or lose one. A count of 0
    // gives an empty ring.
    for (double angle = 0; std::ssize(points) < count; angle += 2 * std::numbers::pi / count) {
        points.push_back({centre + radius * std::cos(angle), centre + radius * std::sin(angle)});
    }
    return points;
}

void tor_find_max_drop(std::span<const double> profile, int half_width, int& ring, double& best) {
    for (int j = half_width; j + half_width < std::ssize(profile); ++j) {
        const double drop = profile[j - half_width] - profile[j + half_width];
        // Raises the caller's `best`, and leaves both outputs alone if nothing exceeds it. Equal
        // falls keep the inner ring: {90, 80, 40, 30} with half-width 1 falls by 50 at rings 1 and
        // 2, and yields 1.
        if (drop > best) {
            best = drop;
            ring = j;
        }
    }
}

tor_ring_sampler::cell tor_ring_sampler::build_weights(tor_ring_point point, int width,
                                                       int centre) {
    const int column = cell_start(point.x, width, centre);
    const int row = cell_start(point.y, width, centre);
    const double right = point.x - column;
    const double down = point.y - row;
    const int first = row * width + column;
    // The weights add up to 1. At width 11, the point (5.25, 3.5) gives pixels 38 and 49 a weight
    // of 0.375 each, and 39 and 50 0.125 each.
    return {{{first, (1 - right) * (1 - down)},
             {first + width, (1 - right) * down},
             {first + 1, right * (1 - down)},
             {first + width + 1, right * down}}};
}

void tor_ring_sampler::build(const tor_ring_set& rings, int width, int centre, bool octant_only) {
    _cells.assign(rings.size(), {});
    _supports.assign(rings.size(), {});
    _profile.assign(rings.size(), 0.0);
    for (std::size_t ring = 0; ring < rings.size(); ++ring) {
        std::vector<double> weight_map(width * width);
        for (const tor_ring_point& point : rings[ring]) {
            _cells[ring].push_back(build_weights(point, width, centre));
            for (const auto& [pixel, weight] : _cells[ring].back()) weight_map[pixel] += weight;
        }
        for (int pixel = 0; pixel < width * width; ++pixel) {
            // The octant has rows from the centre down and columns from the diagonal rightwards.
            // When limited to it, the ring means need a patch whose octant pixels already stand
            // for their mirror images; the per-ray cells still cover the full ring.
            const bool in_octant = pixel / width >= centre && pixel % width >= pixel / width;
            if (weight_map[pixel] >= kTolerance && (in_octant || !octant_only)) {
                _supports[ring].push_back({pixel, weight_map[pixel]});
            }
        }
    }
}

double tor_ring_sampler::weighted_sum(tor_patch patch, std::span<const tap> taps) {
    double sum = 0;
    for (const auto& [pixel, weight] : taps) sum += patch[pixel] * weight;
    return sum;
}

double tor_ring_sampler::ring_mean(tor_patch patch, int ring) const {
    return weighted_sum(patch, _supports[ring]) / kNominalSamples;
}

tor_ring_edge tor_ring_sampler::find_best_ring(tor_patch patch) {
    for (int ring = 0; ring < std::ssize(_profile); ++ring) _profile[ring] = ring_mean(patch, ring);
    tor_ring_edge edge;
    tor_find_max_drop(_profile, 1, edge.ring, edge.score);
    // If no ring shows a fall, the edge keeps the ring it started with, and the mean is taken
    // there.
    edge.mean = _profile[edge.ring];
    return edge;
}

tor_ring_edge tor_ring_sampler::evaluate_ring(tor_patch patch, int ring) const {
    // Needs a ring on either side of the given one, as the indices aren't checked.
    return {ring, ring_mean(patch, ring - 1) - ring_mean(patch, ring + 1), ring_mean(patch, ring)};
}

bool tor_ring_sampler::contrast_test(tor_patch patch, int ring, unsigned threshold,
                                     int allowed_failures, float min_percent,
                                     float& blobness) const {
    // Needs two rings on either side, and reads the patch at all angles, so it must be given the
    // unfolded one.
    const std::vector<cell>& inner = _cells[ring - 2];
    const std::vector<cell>& outer = _cells[ring + 2];
    const int rays = static_cast<int>(inner.size());
    blobness = 0;
    int failures = 0;
    for (int ray = 0; ray < rays; ++ray) {
        const double fall = weighted_sum(patch, inner[ray]) - weighted_sum(patch, outer[ray]);
        // Stops early once too many rays fail, leaving blobness at 0. To learn the true percentage
        // of a failing ring, the caller must allow as many failures as there are rays.
        if (fall < threshold && ++failures > allowed_failures) return false;
    }
    blobness = static_cast<float>(rays - failures) * 100 / static_cast<float>(rays);
    // With 32 rays a single failure gives 96.875, which misses a minimum of 98 even if the failure
    // was allowed above.
    return blobness >= min_percent;
}
