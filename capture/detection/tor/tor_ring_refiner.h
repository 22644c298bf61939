#pragma once

#include <vector>

#include "capture/detection/tor/tor_ring_sampler.h"
#include "capture/detection/tor/tor_types.h"
#include "libs/imagecore/tic_image.h"

/// Grows and shrinks a blob's ellipse to find where the image falls most steeply, and accepts the
/// blob if that fall is strong and holds nearly all the way round.
class tor_ring_refiner {
public:
    /// The shape's `xx` is varied by up to `range` pixels either way, in steps of `step`, which
    /// must be positive.
    tor_ring_refiner(double step, double range);

    /// The mean must fall by half of `contrast`, and more than `spread_percentage` of the rays by
    /// all of it. `score` is the former fall and `threshold` the oriented grey level of the edge;
    /// both are 0 if no edge is found.
    bool refine(const ByteImage& image, tor_polarity polarity, tor_point centre, tor_shape shape,
                unsigned spread_percentage, unsigned contrast, int sample_count, double& score,
                std::uint8_t& threshold, bool find_best_threshold);

    const tor_shape& refined_shape() const { return _refined; }

    /// Nearly the weakest contrast along the edge, and at least 2, if `refine` was asked for it.
    std::uint8_t best_threshold() const { return _best_threshold; }

private:
    struct candidate {
        double gain;  ///< Of the blob's shape.
        std::vector<double> samples;
    };

    void sample_candidates(const ByteImage& image, tor_polarity polarity, tor_point centre,
                           tor_shape shape, int sample_count);
    std::vector<double> falls_across(int ring, int half_width) const;
    bool spread_test(unsigned percentage, unsigned contrast, int ring) const;
    std::uint8_t edge_percentile(int ring) const;

    double _step;
    double _range;
    std::vector<candidate> _candidates;
    std::vector<double> _means;
    tor_shape _refined;
    std::uint8_t _best_threshold = 0;
};
