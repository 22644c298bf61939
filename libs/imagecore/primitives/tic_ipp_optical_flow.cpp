#include "libs/imagecore/primitives/tic_ipp_optical_flow.h"

#include <opencv2/video/tracking.hpp>

#include "libs/imagecore/primitives/Views.h"

namespace {

/// OpenCV takes a ready pyramid only if a margin of one window can be read around each level.
std::vector<cv::Mat> with_margins(const tic_grey_pyramid& pyramid, int top_level, int margin) {
    std::vector<cv::Mat> levels;
    for (int i = 0; i <= top_level; ++i) {
        const cv::Mat pixels = tic_ipp::mat(pyramid[i]);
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
        std::vector<cv::Point2f> found_at = to_points(ends, count);
        std::vector<std::uint8_t> found;
        std::vector<float> residues;
        const cv::TermCriteria stop(cv::TermCriteria::COUNT | cv::TermCriteria::EPS, max_iterations,
                                    threshold);
        cv::calcOpticalFlowPyrLK(with_margins(*first, top_level, window),
                                 with_margins(*second, top_level, window), to_points(starts, count),
                                 found_at, found, residues, {window, window}, top_level, stop,
                                 cv::OPTFLOW_USE_INITIAL_FLOW);
        for (int k = 0; k < count; ++k) {
            ends[k] = {found_at[k].x, found_at[k].y};
            lost[k] = !found[k];
            errors[k] = found[k] ? residues[k] : 0;
        }
    });
}
