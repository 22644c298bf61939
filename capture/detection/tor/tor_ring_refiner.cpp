/*
 * Samples the image along scaled copies of an ellipse and picks the copy across which the mean
 * grey level falls most. The candidates and their means are parallel lists, ordered from small to
 * large, so one ring index serves both. The chosen ring gives the refined shape and threshold,
 * after which the rays are checked one by one. These lists and results are members, rewritten by
 * later calls.
 */
#include "capture/detection/tor/tor_ring_refiner.h"

#include <functional>
#include <numeric>

namespace {

tor_ring tor_map_points(tor_ring points, tor_point centre, tor_shape shape, double gain) {
    for (tor_ring_point& p : points) {
        p = {centre.x + gain * (shape.xx * p.x + shape.xy * p.y),
             centre.y + gain * (shape.yy * p.y + shape.xy * p.x)};
    }
    return points;
}

// The margin keeps all four pixels that interpolation reads inside the image, and the coordinates
// positive, so that the cast to int rounds down.
bool is_well_inside(const ByteImage& image, tor_ring_point p) {
    return p.x > 1 && p.x < image.width() - 2 && p.y > 1 && p.y < image.height() - 2;
}

double interpolate(const ByteImage& image, tor_polarity polarity, tor_ring_point p) {
    const int x = static_cast<int>(p.x);
    const int y = static_cast<int>(p.y);
    const auto along_row = [&](int row) {
        const int left = tor_oriented(image(x, row), polarity);
        return left + (tor_oriented(image(x + 1, row), polarity) - left) * (p.x - x);
    };
    const double upper = along_row(y);
    return upper + (along_row(y + 1) - upper) * (p.y - y);
}

}  // namespace

tor_ring_refiner::tor_ring_refiner(double step, double range) : _step(step), _range(range) {
    // Written as a negation so that NaN is rejected too; a step of 0 would never end the sampling
    // loop.
    if (!(step > 0)) throw std::invalid_argument("tor_ring_refiner: the step must be positive");
}

bool tor_ring_refiner::refine(const ByteImage& image, tor_polarity polarity, tor_point centre,
                              tor_shape shape, unsigned spread_percentage, unsigned contrast,
                              int sample_count, double& score, std::uint8_t& threshold,
                              bool find_best_threshold) {
    threshold = 0;
    score = 0;
    sample_candidates(image, polarity, centre, shape, sample_count);
    int ring = 0;
    tor_find_max_drop(_means, 2, ring, score);
    // The search starts at ring 2, so 0 can only mean that no ring had a positive fall.
    if (ring == 0 || score < 0.5 * contrast) return false;

    const auto scaled = [&](float entry) {
        return static_cast<float>(_candidates[ring].gain * entry);
    };
    // Stored before the spread test, so a call that then returns false has still replaced the
    // refined shape.
    _refined = {scaled(shape.xx), scaled(shape.yy), scaled(shape.xy)};
    threshold = static_cast<std::uint8_t>(_means[ring]);
    if (find_best_threshold) _best_threshold = edge_percentile(ring);
    return contrast == 0 || spread_percentage == 0 ||
           spread_test(spread_percentage, contrast, ring);
}

/// From the smallest, as far as the ellipses stay inside the image.
void tor_ring_refiner::sample_candidates(const ByteImage& image, tor_polarity polarity,
                                         tor_point centre, tor_shape shape, int sample_count) {
    _candidates.clear();
    _means.clear();
    if (sample_count < 1) return;
    const tor_ring unit_circle = tor_make_circle_points(0, 1, sample_count);
    // With xx 5, range 2 and step 0.5 the sizes run from 3 to 6.5, the upper limit being excluded,
    // and the gains from 0.6 to 1.3.
    for (double size = std::max(shape.xx - _range, 0.0); size < shape.xx + _range; size += _step) {
        candidate next{.gain = size / shape.xx};
        for (const tor_ring_point& point : tor_map_points(unit_circle, centre, shape, next.gain)) {
            // Drops the unfinished candidate and stops, since larger ellipses about the same
            // centre would leave the image as well.
            if (!is_well_inside(image, point)) return;
            next.samples.push_back(interpolate(image, polarity, point));
        }
        _means.push_back(std::accumulate(next.samples.begin(), next.samples.end(), 0.0) /
                         sample_count);
        _candidates.push_back(std::move(next));
    }
}

std::vector<double> tor_ring_refiner::falls_across(int ring, int half_width) const {
    // Sample k of each candidate lies on the same ray from the centre, so the difference is that
    // ray's own fall.
    std::vector<double> falls = _candidates[ring - half_width].samples;
    std::ranges::transform(falls, _candidates[ring + half_width].samples, falls.begin(),
                           std::minus());
    return falls;
}

bool tor_ring_refiner::spread_test(unsigned percentage, unsigned contrast, int ring) const {
    constexpr int kHalfWidth = 4;
    // Compares rings four steps either side, twice as far as the search did, so an edge near
    // either end of the candidates is rejected.
    if (ring < kHalfWidth || ring + kHalfWidth >= std::ssize(_candidates)) return false;
    const std::vector<double> falls = falls_across(ring, kHalfWidth);
    const auto successes =
        std::ranges::count_if(falls, [&](double fall) { return fall >= contrast; });
    // Strictly more is needed: 26 of 32 rays make 81.25, which passes at 80 but not at 82.
    return 100.0f * successes / falls.size() > percentage;
}

std::uint8_t tor_ring_refiner::edge_percentile(int ring) const {
    constexpr double kLeast = 2;
    std::vector<double> falls = falls_across(ring, 2);
    std::erase_if(falls, [](double fall) { return fall <= 0; });
    std::ranges::sort(falls);
    // Below 100 rising rays were removed, index 0 takes the weakest positive fall; 250 remaining
    // rays give index 2. The mean fall at this ring was positive, so at least one ray remains.
    return static_cast<std::uint8_t>(std::max(falls.at(falls.size() / 100), kLeast));
}
