/*
 * Finds the ring on which a small square patch has its strongest edge, and then checks the
 * contrast along that ring. Each fitter lays out concentric circles or ellipses once, in its
 * constructor, and gives them to a sampler that scores them against a patch. A fit searches all
 * rings, while a fit at a given ring evaluates only that one; both then pass through the same
 * usability check and edge test. Fitters keep the percentage, the failure allowance and, for
 * circles, a folded patch between calls, so one object must not serve two threads at once.
 */
#include "capture/detection/tor/tor_fitters.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <stdexcept>

namespace {

constexpr double kSmallestRadius = 2;
// Stands in for the computed number of allowed failures when the ring is given by the caller.
constexpr int kNeverStopEarly = 100;

double to_radians(int degrees) {
    return degrees * std::numbers::pi * (1.0 / 180);
}

/// Rings reach as many whole steps along the direction as stay inside the patch.
tor_patch_geometry geometry_along(int degrees) {
    tor_patch_geometry geometry;
    if (degrees <= 0) return geometry;
    const double cos = std::cos(to_radians(degrees));
    const double sin = std::sin(to_radians(degrees));
    const int reach = geometry.width - geometry.centre - 1;
    double x = 0;
    double y = 0;
    // Taking off 1e-6 keeps a step whose positive product was rounded to just above the reach.
    // With a reach of 5 and steps of 0.5, 45 degrees gets to step 7 (4.95 in x and y), since 7.5
    // would need 5.30; diagonal ellipses thus have more rings than upright ones.
    for (double step = 0; std::abs(cos * step - 1e-6) <= reach; step += geometry.ring_step) {
        x = std::abs(cos * step);
        if (std::abs(sin * step - 1e-6) > reach) break;
        y = std::abs(sin * step);
    }
    geometry.set_direction(x, y);
    return geometry;
}

// Stretches a unit circle to the half axes, turns it by the orientation and moves it to the
// centre. With major 6, ratio 3 and no rotation, the point (1, 0) lands 6 to the right of the
// centre and (0, 1) lands 2 from it in y. The order of the samples is the same on every ring.
tor_ring_set tor_make_ellipse_rings(double centre, const std::vector<double>& majors, double ratio,
                                    double orientation, int sample_count) {
    const double cos = std::cos(orientation);
    const double sin = std::sin(orientation);
    const tor_ring unit_circle = tor_make_circle_points(0, 1, sample_count);
    tor_ring_set rings;
    for (const double major : majors) {
        tor_ring& ring = rings.emplace_back();
        for (const tor_ring_point& unit : unit_circle) {
            const double along = major * unit.x;
            const double across = major / ratio * unit.y;
            ring.push_back(
                {centre + along * cos - across * sin, centre + along * sin + across * cos});
        }
    }
    return rings;
}

}  // namespace

tor_patch_geometry::tor_patch_geometry(int width, int centre) : width(width), centre(centre) {
    set_direction(0, centre);
}

// Sets the extent together with the direction, because the number of rings follows from the
// extent.
void tor_patch_geometry::set_direction(double x, double y) {
    dx = x;
    dy = y;
    extent = std::sqrt(x * x + y * y);
}

std::vector<double> tor_patch_geometry::radii() const {
    // The extra entry is ring 0 with radius 0, and a partial last step is dropped. An extent of 5
    // in steps of 0.5 gives 11 radii, from 0 to 5.
    std::vector<double> result(static_cast<std::size_t>(extent / ring_step) + 1);
    for (std::size_t ring = 0; ring < result.size(); ++ring) result[ring] = ring * ring_step;
    return result;
}

tor_ring_fitter::tor_ring_fitter(const tor_patch_geometry& geometry,
                                 const tor_fitter_params& params, double orientation,
                                 double axis_ratio, bool folded)
    : _geometry(geometry),
      _params(params),
      _orientation(orientation),
      _axis_ratio(axis_ratio),
      _allowed_failures(failures_allowed(0)) {
    // A centre past the middle would let rings and mirrored pixels leave the patch; for a width of
    // 11 it may be 5 at most. Writing the ratio test as a negation refuses NaN too.
    if (geometry.centre < 1 || geometry.centre > (geometry.width - 1) / 2 ||
        params.sample_count < 1 || !(axis_ratio >= 1)) {
        throw std::invalid_argument("tor_ring_fitter: the rings do not fit the patch");
    }
    _radii = geometry.radii();
    _rings = tor_make_ellipse_rings(geometry.centre, _radii, axis_ratio, orientation,
                                    params.sample_count);
    _sampler.build(_rings, geometry.width, geometry.centre, folded);
}

int tor_ring_fitter::failures_allowed(float rounding) const {
    // Limits the percentage to 0 to 200, with NaN becoming 0. Of 32 samples, 80 percent is 25.6:
    // rounding 0 truncates to 25 and allows 7 failures, whereas 0.5 makes it 26 and allows 6.
    // Above 100 percent the allowance can turn negative.
    const float percent = std::fmin(std::fmax(_params.min_percent, 0.0f), 200.0f);
    return _params.sample_count -
           static_cast<int>(_params.sample_count * percent * 0.01f + rounding);
}

void tor_ring_fitter::begin_fit(tor_patch patch, float min_percent) {
    if (std::ssize(patch) != _geometry.width * _geometry.width) {
        throw std::invalid_argument("tor_ring_fitter: the patch has the wrong size");
    }
    if (min_percent == _params.min_percent) return;
    // Must be stored before the next line, which reads it from `_params`.
    _params.min_percent = min_percent;
    _allowed_failures = failures_allowed(0.5f);
}

void tor_ring_fitter::begin_fit_at(tor_patch patch, float min_percent) {
    begin_fit(patch, min_percent);
    // Has to follow begin_fit, which may set the allowance itself.
    _allowed_failures = kNeverStopEarly;
}

bool tor_ring_fitter::is_usable(int ring) const {
    // Leaves out the two outermost rings and those below radius 2. Of 11 radii in steps of 0.5,
    // rings 4 to 8 remain, with radii 2 to 4. The bounds are tested before the radius is read.
    return ring >= 0 && ring < std::ssize(_radii) - 2 && _radii[ring] >= kSmallestRadius;
}

bool tor_ring_fitter::test_edge(tor_patch patch, const tor_ring_edge& edge, unsigned contrast,
                                tor_ring_fit& result) const {
    // These fields are filled in before the test, so a rejected fit still reports them. The
    // threshold is the edge's mean rounded to the nearest grey level and held within a byte, so
    // 127.6 becomes 128. The ring must already be known to be usable.
    result.radius = static_cast<float>(_radii[edge.ring]);
    result.score = static_cast<float>(edge.score);
    result.threshold = static_cast<std::uint8_t>(std::clamp(edge.mean + 0.5, 0.0, 255.0));
    return _sampler.contrast_test(patch, edge.ring, contrast, _allowed_failures,
                                  _params.min_percent, result.blobness);
}

tor_circle_fitter_bilinear::tor_circle_fitter_bilinear(int width, int centre,
                                                       const tor_fitter_params& params)
    : tor_ring_fitter(tor_patch_geometry(width, centre), params, 0, 1, /*folded=*/true),
      _folded(width * width) {
    build_symmetry_groups();
}

tor_circle_fitter_bilinear::tor_circle_fitter_bilinear(const tor_fitter_params& params)
    : tor_circle_fitter_bilinear(tor_patch_geometry().width, tor_patch_geometry().centre, params) {}

// Groups the pixels that mirroring and swapping the axes map onto each other, which lie equally
// far from the centre. Offset (3, 1) has 8 such pixels, (3, 0) and (2, 2) have 4, and the centre
// has 1.
void tor_circle_fitter_bilinear::build_symmetry_groups() {
    const int centre = _geometry.centre;
    for (int i = 0; i <= centre; ++i) {
        for (int j = 0; j <= i; ++j) {
            std::vector<int>& group = _symmetry_groups.emplace_back();
            for (const auto& [dx, dy] : {std::pair{i, j},
                                         {-i, j},
                                         {i, -j},
                                         {-i, -j},
                                         {j, i},
                                         {-j, i},
                                         {j, -i},
                                         {-j, -i}}) {
                const int pixel = (centre + dy) * _geometry.width + centre + dx;
                // On the axes and diagonals some of the eight offsets coincide; a pixel listed
                // twice would be added twice when folding.
                if (std::ranges::count(group, pixel) == 0) group.push_back(pixel);
            }
        }
    }
}

tor_patch tor_circle_fitter_bilinear::fold(tor_patch patch) {
    for (const std::vector<int>& group : _symmetry_groups) {
        float sum = 0;
        for (const int pixel : group) sum += patch[pixel];
        // Only the first pixel of each group is written, and it holds the sum, not the average.
        // The buffer is reused, so the next call overwrites the result.
        _folded[group.front()] = sum;
    }
    return _folded;
}

bool tor_circle_fitter_bilinear::fit(tor_patch patch, float min_percent, unsigned contrast,
                                     tor_ring_fit& result) {
    begin_fit(patch, min_percent);
    // The search runs on the folded patch, but the edge test gets the original one, because the
    // sums no longer show how the contrast varies around the ring.
    const tor_ring_edge edge = _sampler.find_best_ring(fold(patch));
    result.ring = edge.ring;
    return is_usable(edge.ring) && test_edge(patch, edge, contrast, result);
}

bool tor_circle_fitter_bilinear::fit_at(tor_patch patch, float min_percent, unsigned contrast,
                                        int ring, tor_ring_fit& result) {
    begin_fit_at(patch, min_percent);
    result.ring = ring;
    return is_usable(ring) &&
           test_edge(patch, _sampler.evaluate_ring(fold(patch), ring), contrast, result);
}

tor_ellipse_fitter_bilinear::tor_ellipse_fitter_bilinear(const tor_fitter_params& params,
                                                         int degrees, double axis_ratio)
    : tor_ring_fitter(geometry_along(degrees), params, to_radians(degrees), axis_ratio,
                      /*folded=*/false) {}

bool tor_ellipse_fitter_bilinear::fit(tor_patch patch, float min_percent, unsigned contrast,
                                      tor_ring_fit& result) {
    begin_fit(patch, min_percent);
    const tor_ring_edge edge = _sampler.find_best_ring(patch);
    result.ring = edge.ring;
    // Set ahead of the usability check, so the caller learns the radius of a rejected ring as
    // well. The circle fitter reports it only for usable rings.
    result.radius = static_cast<float>(radii()[edge.ring]);
    return is_usable(edge.ring) && test_edge(patch, edge, contrast, result);
}

bool tor_ellipse_fitter_bilinear::fit_at(tor_patch patch, float min_percent, unsigned contrast,
                                         int ring, tor_ring_fit& result) {
    begin_fit_at(patch, min_percent);
    // Guards the radius lookup below; for a ring out of range the result stays untouched.
    if (ring < 0 || ring >= std::ssize(radii())) return false;
    result.ring = ring;
    result.radius = static_cast<float>(radii()[ring]);
    if (!is_usable(ring)) return false;
    const tor_ring_edge edge = _sampler.evaluate_ring(patch, ring);
    // Unlike in the other fits, the ring's score must itself reach the contrast, as no search has
    // picked this ring as the best one.
    return edge.score >= contrast && test_edge(patch, edge, contrast, result);
}

// Appends the circle first and then ellipses at 0, 45, 90 and 135 degrees, three times as long as
// wide; 180 would repeat 0. Hits refer to fitters by their index in the detector's list, so the
// order matters. Width and centre apply to the circle only, while the ellipses use the default
// geometry.
void tor_make_fitters(tor_fitter_list& fitters, unsigned min_percent, int sample_count, int width,
                      int centre) {
    const tor_fitter_params params{sample_count, static_cast<float>(min_percent)};
    fitters.push_back(std::make_shared<tor_circle_fitter_bilinear>(width, centre, params));
    for (int degrees = 0; degrees < 180; degrees += 45) {
        fitters.push_back(std::make_shared<tor_ellipse_fitter_bilinear>(params, degrees, 3.0));
    }
}
