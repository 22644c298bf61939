#include "libs/imagecore/primitives/tic_ipp_optical_flow.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <opencv2/video/tracking.hpp>

#include "libs/imagecore/primitives/Views.h"

namespace {

/// The part of the pictures that the points may be sought in, or all if no point is inside them.
/// Its corner is a whole pixel at each level.
cv::Rect neighbourhood(const std::vector<cv::Point2f>& starts, const std::vector<cv::Point2f>& ends,
                       cv::Size size, int window, int top_level) {
    const cv::Rect whole({}, size);
    cv::Rect around;
    for (const auto* points : {&starts, &ends}) {
        for (const cv::Point2f& point : *points) {
            if (!cv::Rect2f(whole).contains(point)) continue;
            around |= cv::Rect(cv::Point(point), cv::Size(1, 1));
        }
    }
    // No search goes farther than two windows of the coarsest level.
    const double reach = std::ldexp(2.0 * window, top_level);
    if (around.empty() || reach >= std::max(size.width, size.height)) return whole;
    const int margin = static_cast<int>(reach);
    around = (around + cv::Size(2 * margin, 2 * margin) - cv::Point(margin, margin)) & whole;
    const int step = 1 << top_level;
    return {cv::Point(around.x / step * step, around.y / step * step), around.br()};
}

std::vector<cv::Mat> parts_of(const tic_grey_pyramid& pyramid, const cv::Rect& part,
                              int top_level) {
    std::vector<cv::Mat> levels;
    cv::Point begin = part.tl();
    cv::Point end = part.br();
    for (int i = 0; i <= top_level; ++i) {
        const cv::Mat whole = tic_ipp::mat(pyramid[i]);
        levels.push_back(whole(cv::Rect(begin, end) & cv::Rect({}, whole.size())));
        begin = {begin.x / 2, begin.y / 2};
        end = {(end.x + 1) / 2, (end.y + 1) / 2};
    }
    return levels;
}

/// OpenCV takes a ready pyramid only if a margin of one window can be read around each level.
void add_margins(std::vector<cv::Mat>& levels, int margin) {
    for (cv::Mat& pixels : levels) {
        cv::Mat padded;
        cv::copyMakeBorder(pixels, padded, margin, margin, margin, margin, cv::BORDER_REFLECT_101);
        pixels = padded(cv::Rect({margin, margin}, pixels.size()));
    }
}

/// Takes off the local means, in which a change of exposure shows.
void level_out(std::vector<cv::Mat>& levels, int window) {
    cv::Mat mean;
    for (cv::Mat& pixels : levels) {
        cv::Mat levelled;
        cv::blur(pixels, mean, {2 * window + 1, 2 * window + 1});
        cv::addWeighted(pixels, 1, mean, -1, 128, levelled);
        pixels = levelled;
    }
}

/// Half of the pixels became brighter by more than this many grey levels, which may be a fraction.
double median_change(const cv::Mat& before, const cv::Mat& after) {
    const cv::Size sample(160, 120);
    cv::Mat1b from, to;
    cv::resize(before, from, sample, 0, 0, cv::INTER_NEAREST);
    cv::resize(after, to, sample, 0, 0, cv::INTER_NEAREST);
    std::array<int, 511> counts{};
    for (int i = 0; i < sample.area(); ++i) ++counts[255 + to.data[i] - from.data[i]];
    const double half = sample.area() / 2.0;
    int bin = 0, below = 0;
    while (below + counts[bin] < half) below += counts[bin++];
    return bin - 255.5 + (half - below) / counts[bin];
}

/// Motion alone makes as many pixels darker as brighter.
bool has_exposure_changed(const cv::Mat& before, const cv::Mat& after) {
    // Less than this shifts points by a few hundredths of a pixel.
    return std::abs(median_change(before, after)) > 0.25;
}

int validate_levels(const tic_grey_pyramid& first, const tic_grey_pyramid& second, int top_level) {
    if (top_level < 0 || top_level >= std::min(first.n_levels(), second.n_levels())) {
        return tic_ipp_bad_size;
    }
    for (int i = 0; i <= top_level; ++i) {
        if (const int status =
                std::min(tic_ipp::validate(first[i]), tic_ipp::validate(second[i]))) {
            return status;
        }
        if (first[i].ipp_size() != second[i].ipp_size()) return tic_ipp_bad_size;
    }
    return tic_ipp_ok;
}

std::vector<cv::Point2f> to_points(const tic_ipp_point_32f* points, int count) {
    std::vector<cv::Point2f> converted(count);
    for (int k = 0; k < count; ++k) converted[k] = {points[k].x, points[k].y};
    return converted;
}

}  // namespace

int tic_ipp_optical_flow_pyr_lk_init_alloc_8u_C1R(tic_ipp_optical_flow_state** state,
                                                  tic_ipp_size size, int window) {
    if (!state) return tic_ipp_null_pointer;
    if (size.width <= 0 || size.height <= 0 || window <= 0) return tic_ipp_bad_size;
    *state = new tic_ipp_optical_flow_state{window};
    return tic_ipp_ok;
}

int tic_ipp_optical_flow_pyr_lk_free_8u_C1R(tic_ipp_optical_flow_state* state) {
    if (!state) return tic_ipp_null_pointer;
    delete state;
    return tic_ipp_ok;
}

int tic_ipp_optical_flow_pyr_lk_8u_C1R(const tic_grey_pyramid* first,
                                       const tic_grey_pyramid* second,
                                       const tic_ipp_point_32f* starts, tic_ipp_point_32f* ends,
                                       std::int8_t* lost, float* errors, int count, int window,
                                       int top_level, int max_iterations, float threshold,
                                       const tic_ipp_optical_flow_state* state) {
    if (!first || !second || !state) return tic_ipp_null_pointer;
    if (count <= 0 || window < 3 || window > state->largest_window) return tic_ipp_bad_size;
    if (const int status = validate_levels(*first, *second, top_level)) return status;

    return tic_ipp::attempt({}, {starts, ends, lost, errors}, [&] {
        std::vector<cv::Point2f> from = to_points(starts, count);
        std::vector<cv::Point2f> found_at = to_points(ends, count);
        // OpenCV differentiates all that it is given, which takes longer than the search.
        const cv::Rect part =
            neighbourhood(from, found_at, tic_ipp::mat((*first)[0]).size(), window, top_level);
        const cv::Point2f corner = part.tl();
        for (cv::Point2f& point : from) point -= corner;
        for (cv::Point2f& point : found_at) point -= corner;
        std::vector<std::uint8_t> found;
        std::vector<float> residues;
        const cv::TermCriteria stop(cv::TermCriteria::COUNT | cv::TermCriteria::EPS, max_iterations,
                                    threshold);
        std::vector<cv::Mat> before = parts_of(*first, part, top_level);
        std::vector<cv::Mat> after = parts_of(*second, part, top_level);
        const bool changed = has_exposure_changed(tic_ipp::mat((*first)[top_level]),
                                                  tic_ipp::mat((*second)[top_level]));
        for (std::vector<cv::Mat>* levels : {&before, &after}) {
            if (changed) level_out(*levels, window);
            add_margins(*levels, window);
        }
        cv::calcOpticalFlowPyrLK(before, after, from, found_at, found, residues, {window, window},
                                 top_level, stop, cv::OPTFLOW_USE_INITIAL_FLOW);
        for (int k = 0; k < count; ++k) {
            ends[k] = {found_at[k].x + corner.x, found_at[k].y + corner.y};
            lost[k] = !found[k];
            errors[k] = found[k] ? residues[k] : 0;
        }
    });
}
