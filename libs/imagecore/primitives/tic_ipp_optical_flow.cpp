#include "libs/imagecore/primitives/tic_ipp_optical_flow.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

#include "libs/imagecore/primitives/PointSearch.h"
#include "libs/imagecore/primitives/Views.h"
#include "libs/numerics/tnl_median.h"

namespace {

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

/// Whether most points, wherever they went, are brighter or darker than before.
bool has_exposure_changed(const std::vector<tic_ipp::found_point>& points, int window) {
    std::vector<float> changes, errors;
    for (const tic_ipp::found_point& point : points) {
        if (!point.is_found) continue;
        changes.push_back(point.brightening);
        errors.push_back(point.error);
    }
    if (changes.empty()) return true;
    const double change = std::abs(tnl_median(changes));
    const double pixels = window * window * static_cast<double>(changes.size());
    const double noise = tnl_median(errors) / std::sqrt(pixels);
    // A change by fewer grey levels shifts points by a few hundredths of a pixel.
    return change > 0.25 && change > 3 * noise;
}

/// Takes off the local means, in which a change of exposure shows.
tic_grey_pyramid level_out(const tic_grey_pyramid& pyramid, int top_level, int window) {
    std::vector<tic_grey_image> levels;
    cv::Mat mean;
    for (int i = 0; i <= top_level; ++i) {
        const cv::Mat pixels = tic_ipp::mat(pyramid[i]);
        const cv::Mat levelled =
            tic_ipp::mat(levels.emplace_back(pyramid[i].width(), pyramid[i].height()));
        cv::blur(pixels, mean, {2 * window + 1, 2 * window + 1});
        cv::addWeighted(pixels, 1, mean, -1, 128, levelled);
    }
    return tic_grey_pyramid(std::move(levels));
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
        const auto follow = [&](const tic_grey_pyramid& from, const tic_grey_pyramid& to) {
            return tic_ipp::follow_points(from, to, {window, top_level, max_iterations, threshold},
                                          {starts, starts + count}, {ends, ends + count});
        };
        std::vector<tic_ipp::found_point> points = follow(*first, *second);
        if (has_exposure_changed(points, window)) {
            points =
                follow(level_out(*first, top_level, window), level_out(*second, top_level, window));
        }
        for (int k = 0; k < count; ++k) {
            ends[k] = points[k].position;
            lost[k] = !points[k].is_found;
            errors[k] = points[k].error;
        }
    });
}
