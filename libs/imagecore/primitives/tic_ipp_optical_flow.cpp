#include "libs/imagecore/primitives/tic_ipp_optical_flow.h"

#include <algorithm>
#include <cmath>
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

/// OpenCV takes a ready pyramid only if a margin of one window can be read around each level.
std::vector<cv::Mat> with_margins(const tic_grey_pyramid& pyramid, const cv::Rect& part,
                                  int top_level, int margin) {
    std::vector<cv::Mat> levels;
    cv::Point begin = part.tl();
    cv::Point end = part.br();
    for (int i = 0; i <= top_level; ++i) {
        const cv::Mat whole = tic_ipp::mat(pyramid[i]);
        const cv::Mat pixels = whole(cv::Rect(begin, end) & cv::Rect({}, whole.size()));
        begin = {begin.x / 2, begin.y / 2};
        end = {(end.x + 1) / 2, (end.y + 1) / 2};
        cv::Mat padded;
        cv::copyMakeBorder(pixels, padded, margin, margin, margin, margin, cv::BORDER_REFLECT_101);
        levels.push_back(padded(cv::Rect({margin, margin}, pixels.size())));
    }
    return levels;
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
        cv::calcOpticalFlowPyrLK(with_margins(*first, part, top_level, window),
                                 with_margins(*second, part, top_level, window), from, found_at,
                                 found, residues, {window, window}, top_level, stop,
                                 cv::OPTFLOW_USE_INITIAL_FLOW);
        for (int k = 0; k < count; ++k) {
            ends[k] = {found_at[k].x + corner.x, found_at[k].y + corner.y};
            lost[k] = !found[k];
            errors[k] = found[k] ? residues[k] : 0;
        }
    });
}
