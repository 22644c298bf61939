// The final stage, which measures each survivor on a finer level.

#include <cmath>
#include <numbers>

#include "capture/detection/tor/tor_blob_detector.h"
#include "capture/detection/tor/tor_ring_refiner.h"

namespace {

constexpr double kRefinerStep = 0.25;
constexpr double kRefinerRange = 5.0;

// Axes are full lengths, hence the factor 2, and the angle is that of the minor axis, a quarter
// turn from the ring's orientation. A ring of radius 4 with axis ratio 3 at scale 2 has a major
// axis of 16 and a minor one of 5.33.
tor_axes axes_of_ring(const tor_ring_fitter& fitter, int ring, int scale) {
    const double major = 2 * fitter.radii()[ring] * scale;
    return {static_cast<float>(major / fitter.axis_ratio()), static_cast<float>(major),
            static_cast<float>(fitter.orientation() - std::numbers::pi / 2)};
}

// Builds the symmetric matrix whose eigenvalues are the half axes, with the minor one along
// `angle`. For axes 5.33 and 16 at -90 degrees, xx is 8, yy is 2.67 and xy is 0, a blob that is
// long in x.
tor_shape shape_of(const tor_axes& axes) {
    const float cos = std::cos(axes.angle);
    const float sin = std::sin(axes.angle);
    return {(axes.minor * cos * cos + axes.major * sin * sin) / 2,
            (axes.minor * sin * sin + axes.major * cos * cos) / 2,
            (axes.minor - axes.major) * cos * sin / 2};
}

tor_point to_finer_level(tor_point point, int steps) {
    return {tor_to_finer_level(point.x, steps), tor_to_finer_level(point.y, steps)};
}

tor_point in_window(Blob::WindowOffset corner, tor_point point) {
    return {corner.x + point.x, corner.y + point.y};
}

/// Takes over as much as a centroid test has measured.
void adopt(const tor_region& region, Blob::WindowOffset window, tor_blob& blob) {
    // The centre is taken even from a failed test that got as far as a centroid, which matters
    // when disable_cull keeps such a blob. Shape and axes are taken only from a test that passed.
    if (region.centroid) blob.centre = in_window(window, *region.centroid);
    if (!region.passed) return;
    blob.shape = region.shape;
    blob.axes = region.axes;
}

tor_blob in_input_pixels(tor_blob blob, int level) {
    const auto scale = static_cast<float>(1 << level);
    blob.centre = to_finer_level(blob.centre, level);
    // The shape holds lengths, not squares of lengths, so it grows with the scale just as the axes
    // do. The angle does not depend on the level.
    blob.shape = {blob.shape.xx * scale, blob.shape.yy * scale, blob.shape.xy * scale};
    blob.axes = {blob.axes.minor * scale, blob.axes.major * scale, blob.axes.angle};
    return blob;
}

}  // namespace

// Measures on the finer level first and converts to input pixels last, since the centroid and ring
// tests work in pixels of `state.level`. An empty result means that the blob is dropped.
std::optional<tor_blob> tor_blob_detector::finish(const tor_stage2_hit& hit,
                                                  tor_polarity polarity) {
    refinement state = begin_refinement(hit, polarity);
    if (_params.disable_optimize) {
        // The ring check below reads centre and shape, so both must be filled in even when no
        // centroid is measured.
        state.blob.centre = to_finer_level({hit.x, hit.y}, state.step);
        state.blob.shape = shape_of(state.blob.axes);
    } else {
        const tor_region region = test_centroid(state, hit.threshold);
        if (!region.passed && !_params.disable_cull) return std::nullopt;
        adopt(region, state.window, state.blob);
    }
    if (_params.remove_false_positives && !check_ring(state)) return std::nullopt;

    tor_blob blob = in_input_pixels(state.blob, state.level);
    // Without the centroid test, centre and shape are reported straight from the hit, replacing
    // what served the ring check. A hit on level 2 gets the shape {4, 4, 4}, while the axes remain
    // those of its ring.
    if (_params.disable_optimize) {
        const auto scale = static_cast<float>(1 << hit.level);
        blob.centre = to_finer_level({hit.x, hit.y}, hit.level);
        blob.shape = {scale, scale, scale};
    }
    return blob;
}

/// Until something is measured, the blob lies amid its window and has the axes of its ring.
tor_blob_detector::refinement tor_blob_detector::begin_refinement(const tor_stage2_hit& hit,
                                                                  tor_polarity polarity) const {
    // There is nothing finer than level 0: with two levels down, a hit on level 1 moves just one
    // step.
    const int step = std::min(_levels_down, hit.level);
    const int scale = 1 << step;
    // Rounds the centre to a whole pixel by adding 0.5 and truncating, then goes back by the
    // window's centre offset, which grows with the window by `scale`.
    const auto corner = [&](float coordinate) {
        return static_cast<int>(tor_to_finer_level(coordinate, step) + 0.5f) -
               Blob::kWindowCentre * scale;
    };
    const Blob::WindowOffset window{corner(hit.x), corner(hit.y)};
    return {.level = hit.level - step,
            .step = step,
            .window = window,
            .blob = {.centre = in_window(window, _labellers[step].centre()),
                     .axes = axes_of_ring(*_fitters[hit.fitter], hit.ring, scale),
                     .score = hit.score,
                     .indices = {hit.fitter, hit.ring, hit.level},
                     .polarity = polarity}};
}

tor_region tor_blob_detector::test_centroid(const refinement& state, std::uint8_t threshold) {
    // The step selects the labeller and the templates, as the window's size depends on it, but the
    // level selects the image. Fitter and ring pick the template of the shape that was found.
    const tor_fit_indices& found = state.blob.indices;
    return _labellers[state.step].test(_pyramid[state.level], state.window.x, state.window.y,
                                       _templates[state.step][found.fitter][found.ring],
                                       state.blob.polarity, threshold, true);
}

/// Stage III. Where it finds a sharper edge than stage II did, the blob is measured again at that.
bool tor_blob_detector::check_ring(refinement& state) {
    tor_blob& blob = state.blob;
    tor_ring_refiner refiner(kRefinerStep, kRefinerRange);
    double score = 0;
    std::uint8_t threshold = 0;
    if (!refiner.refine(_pyramid[state.level], blob.polarity, blob.centre, blob.shape,
                        _params.s3_pass_percentage, _params.s3_grey_thresh,
                        tor_fitter_params().sample_count, score, threshold, _params.best_thresh)) {
        return false;
    }
    // The refined shape is kept even if the edge is no sharper. The centre and axes change only if
    // the second centroid test passes; if that fails, the blob stays with its raised score.
    blob.shape = refiner.refined_shape();
    if (static_cast<float>(score) > blob.score) {
        blob.score = static_cast<float>(score);
        const tor_region region = test_centroid(state, threshold);
        if (region.passed) adopt(region, state.window, blob);
    }
    return true;
}
