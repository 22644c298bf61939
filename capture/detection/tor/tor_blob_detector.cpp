/*
 * Finds bright and dark blobs in an image pyramid. For each wanted polarity, run_pass has search
 * go through the levels, where stage1 leaves windows in _windows and stage2 turns them into
 * entries of _hits; what survives the suppression goes through finish into _blobs. These members
 * are reused from pass to pass, so one detector can serve only one compute at a time. The list
 * accessors describe the latest compute.
 */
#include "capture/detection/tor/tor_blob_detector.h"

#include <functional>
#include <iostream>

#include "libs/diagnostics/Log.h"

namespace {

constexpr int kMostLevelsDown = 6;

template <class Field>
auto list_of(const std::vector<tor_blob>& blobs, Field field) {
    // A member pointer yields a reference here; decaying it gives a plain value type that a vector
    // can hold.
    std::vector<std::decay_t<std::invoke_result_t<Field, const tor_blob&>>> values(blobs.size());
    std::ranges::transform(blobs, values.begin(), field);
    return values;
}

}  // namespace

tor_blob_detector::tor_blob_detector(const tor_blob_detector_params& params, int levels_down)
    : _params(params), _levels_down(levels_down), _timer(params.verbose) {
    if (levels_down < 0 || levels_down > kMostLevelsDown) {
        throw std::invalid_argument("tor_blob_detector: levels_down is out of range");
    }
    tor_make_fitters(_fitters, params.s2_pass_percentage, tor_fitter_params().sample_count,
                     Blob::kWindowSide, Blob::kWindowCentre);
    // The templates are made from the fitters, which therefore have to be filled first.
    tor_make_level_templates(_fitters, levels_down, _labellers, _templates);
}

// The fitters and templates stay as the constructor made them.
void tor_blob_detector::set_params(const tor_blob_detector_params& params) {
    _params = params;
    _timer.set_paused(!params.verbose);
}

void tor_blob_detector::compute(const ByteImage& image, std::vector<tor_point>& centres,
                                std::vector<tor_shape>& triples) {
    if (_params.verbose) {
        std::cerr << "tor_blob_detector::compute - image size = " << image.width() << "  "
                  << image.height() << std::endl;
    }
    _blobs.clear();
    if (_params.find_white_blobs) run_pass(image, tor_polarity::bright);
    if (_params.find_black_blobs) run_pass(image, tor_polarity::dark);
    for (const tor_blob& blob : _blobs) {
        // The caller's lists are added to, not cleared, so they match scores() and the other
        // accessors by index only if they were empty at the start.
        centres.push_back(blob.centre);
        triples.push_back(blob.shape);
    }
    if (_params.verbose) std::cout << "\nBlobs: found " << centres.size() << std::endl;
}

void tor_blob_detector::run_pass(const ByteImage& image, tor_polarity polarity) {
    // The dark pass adds to the blobs of the bright one, so only the growth counts as its hits.
    const std::size_t earlier = _blobs.size();
    for (const tor_stage2_hit& survivor : search(image, polarity)) {
        if (const auto blob = finish(survivor, polarity)) _blobs.push_back(*blob);
    }
    _timer.record_time_and_hits("TC", "HC", _blobs.size() - earlier);
    _timer.write(_paths.statistics_prefix);
}

const std::vector<tor_stage2_hit>& tor_blob_detector::search(const ByteImage& image,
                                                             tor_polarity polarity) {
    _timer.restart();
    // Each pass starts without hits, so bright and dark ones do not compete in the suppression.
    _hits.clear();
    const tor_scale_range range(_params.min_radius, _params.max_radius);
    _timer.record_time("TI", false);

    _pyramid.build(image, range.last_level, _params.lowpass_filter);
    _timer.record_time("TD", true);

    for (int level = range.first_level; level <= range.last_level; ++level) {
        // Higher levels are smaller still, so the first one that cannot hold a window ends the
        // search.
        if (std::min(_pyramid[level].width(), _pyramid[level].height()) < Blob::kWindowSide) break;
        search_level(level, polarity);
    }

    // Runs after all levels, so that hits of one blob at several scales can be compared.
    const auto& survivors = _suppressor.suppress(_hits, _params.suppress_nonmaxima);
    _timer.record_time_and_hits("TNMS", "HNMS", survivors.size());
    return survivors;
}

void tor_blob_detector::search_level(int level, tor_polarity polarity) {
    const ByteImage& image = _pyramid[level];
    const int scale = 1 << level;
    _timer.record_level(scale, image.height(), image.width());

    stage1(image, polarity);
    _timer.record_time_and_hits("T1", "H1", _windows.size());

    const std::size_t earlier = _hits.size();
    for (const Blob::WindowOffset window : _windows) stage2(image, window, scale, level, polarity);
    _timer.record_time_and_hits("T2", "H2", _hits.size() - earlier);
    VANTRACE_DEBUG("tor", "scale [%d] level [%d] : hits s1[%d] s2[%d]", scale, level,
                   _windows.size(), _hits.size() - earlier);
}

// Bright blobs come before dark ones, and an index means the same blob in each of these lists.
std::vector<float> tor_blob_detector::scores() const {
    return list_of(_blobs, &tor_blob::score);
}

std::vector<tor_fit_indices> tor_blob_detector::fit_indices() const {
    return list_of(_blobs, &tor_blob::indices);
}

std::vector<int> tor_blob_detector::polarities() const {
    return list_of(_blobs, [](const tor_blob& blob) { return static_cast<int>(blob.polarity); });
}

std::vector<tor_axes> tor_blob_detector::shapes() const {
    return list_of(_blobs, &tor_blob::axes);
}
