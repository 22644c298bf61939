// Stages I and II, which find and confirm candidates on one level of the pyramid.

#include <iostream>

#include "capture/detection/tor/tor_blob_detector.h"

using Blob::kWindowSide;

namespace {

// Dark blobs are inverted here (grey 30 becomes 225), so the fitters look for a fall from the
// centre outwards in either polarity. The window must lie wholly inside the image, for which
// stage1 bounds its rows and columns.
auto cut_patch(const ByteImage& image, Blob::WindowOffset window, tor_polarity polarity) {
    std::array<float, kWindowSide * kWindowSide> patch;
    for (int y = 0; y < kWindowSide; ++y) {
        const std::uint8_t* row = image.row(window.y + y) + window.x;
        for (int x = 0; x < kWindowSide; ++x) {
            patch[y * kWindowSide + x] = static_cast<float>(tor_oriented(row[x], polarity));
        }
    }
    return patch;
}

}  // namespace

Blob::BorderTest tor_blob_detector::stage1_test(tor_polarity polarity) const {
    // The percentage becomes a count out of 8, rounded down: 75 gives 7 - 6 = 1 and 50 gives 7 - 4
    // = 3. At 100 the result is -1, which must be raised to 0 before the cast, or it would turn
    // into 255.
    const std::int64_t allowed = 7 - 8 * std::int64_t{_params.s1_pass_percentage} / 100;
    return {.darkCentre = polarity == tor_polarity::dark,
            .margin = static_cast<std::uint8_t>(_params.s1_grey_thresh),
            .allowedPerGroup = static_cast<std::uint8_t>(std::max<std::int64_t>(allowed, 0))};
}

/// Lists the windows from top to bottom, and within a row from right to left.
void tor_blob_detector::stage1(const ByteImage& image, tor_polarity polarity) {
    const Blob::BorderTest test = stage1_test(polarity);
    _windows.clear();
    std::vector<int> columns;
    for (int y = 0; y + kWindowSide <= image.height(); ++y) {
        test.ScanRow(image.row(y), image.y_step(), image.width() - kWindowSide + 1, columns);
        for (auto x = columns.rbegin(); x != columns.rend(); ++x) _windows.push_back({*x, y});
    }
}

/// The first fitter with the highest positive score. If none passes, `best` has the last blobness.
std::optional<int> tor_blob_detector::choose_fitter(tor_patch patch, tor_ring_fit& best) {
    // Skipping the circle brings in the other shapes even when `ellipse_fitter` is off, as the
    // loop then begins at 1. With neither flag set, only index 0 is tried.
    const bool all_shapes = _params.ellipse_fitter || _params.skip_circle_model;
    const int end = all_shapes ? static_cast<int>(_fitters.size()) : 1;
    std::optional<int> chosen;
    tor_ring_fit fit;
    for (int i = _params.skip_circle_model ? 1 : 0; i < end; ++i) {
        if (_params.verbose) {
            std::cout << "stage II model " << i << " ; thr = " << _params.s2_grey_thresh
                      << std::endl;
        }
        if (!_fitters[i]->fit(patch, _params.s2_pass_percentage, _params.s2_grey_thresh, fit)) {
            if (_params.verbose) std::cout << "Stage II model " << i << "not passed." << std::endl;
        } else if (fit.score > best.score) {
            best = fit;
            chosen = i;
        }
    }
    // stage2 compares this value with the pass percentage to tell a failed contrast test from a
    // missing edge, so it is handed over even without a chosen fit.
    if (!chosen) best.blobness = fit.blobness;
    return chosen;
}

/// Appends a hit if the window passes.
tor_blob_detector::stage2_outcome tor_blob_detector::stage2(const ByteImage& image,
                                                            Blob::WindowOffset window, int scale,
                                                            int level, tor_polarity polarity) {
    tor_ring_fit fit;
    const std::optional<int> fitter = choose_fitter(cut_patch(image, window, polarity), fit);
    if (!fitter) {
        return fit.blobness < _params.s2_pass_percentage ? stage2_outcome::failed_tests
                                                         : stage2_outcome::no_edge;
    }

    // The limits apply to the scaled radius, so 5 at scale 4 is tested as 20. A radius equal to
    // either limit passes.
    const float radius = fit.radius * scale;
    if (radius < _params.min_radius || radius > _params.max_radius) {
        if (_params.verbose) std::cout << "radius out of param range :" << radius << std::endl;
        return stage2_outcome::radius_out_of_range;
    }

    // Entry 0 of both lists is made for scale 1, which suits a window taken from the level pixel
    // for pixel. The fitter's index must mean the same here as when the templates were made.
    const tor_region region =
        _labellers[0].test(image, window.x, window.y, _templates[0][*fitter][fit.ring], polarity,
                           fit.threshold, false);
    if (!region.passed) {
        if (_params.verbose) std::cout << "centroid test failed in stage II" << std::endl;
        return stage2_outcome::failed_centroid;
    }

    // The centroid counts from the window's corner. The sum stays in pixels of the level, unlike
    // the radius above.
    const float x = window.x + region.centroid->x;
    const float y = window.y + region.centroid->y;
    // Adding 0.5 before the cast rounds to the nearest pixel: a `y` of 51.6 becomes 52.1 and so
    // row 52.
    _hits.push_back({.row = static_cast<int>(y + 0.5),
                     .column = static_cast<int>(x + 0.5),
                     .level = level,
                     .x = x,
                     .y = y,
                     .score = fit.score,
                     .fitter = *fitter,
                     .ring = fit.ring,
                     .threshold = fit.threshold,
                     .window_column = window.x,
                     .window_row = window.y,
                     .blobness = fit.blobness});
    return stage2_outcome::passed;
}
