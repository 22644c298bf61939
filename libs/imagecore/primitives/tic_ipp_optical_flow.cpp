#include "libs/imagecore/primitives/tic_ipp_optical_flow.h"

#include <algorithm>
#include <array>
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

/// In grey levels. As a camera adapts to the light, points drift by some hundredths of a pixel for
/// each, always the same way.
constexpr double kVisibleChange = 0.05;
/// Points are followed as well through a smaller change of contrast.
constexpr double kBearableContrast = 1.25;
/// Beyond it a dark picture holds too few grey levels to be followed.
constexpr double kMaximumContrast = 16;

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

/// Whether the picture became brighter or darker, and most points too, wherever they went, or are
/// lost. Motion may make a picture brighter but not its points, and a shadow the points alone.
bool has_exposure_changed(const cv::Mat& before, const cv::Mat& after,
                          const std::vector<tic_ipp::found_point>& points, int window) {
    std::vector<float> changes, errors;
    for (const tic_ipp::found_point& point : points) {
        if (!point.is_found) continue;
        changes.push_back(point.brightening);
        errors.push_back(point.error);
    }
    // After a flash the few that are found lie wherever the greys suit.
    const bool are_lost = 2 * changes.size() <= points.size();
    double change = 0;
    if (!are_lost) {
        const double pixels = window * window * static_cast<double>(changes.size());
        change = tnl_median(changes);
        const double noise = tnl_median(errors) / std::sqrt(pixels);
        if (!(std::abs(change) > std::max(kVisibleChange, 3 * noise))) return false;
    }
    const double change_of_picture = median_change(before, after);
    return std::abs(change_of_picture) > kVisibleChange &&
           (are_lost || change * change_of_picture > 0);
}

/// The part of the pictures that the points are sought in. No search goes farther than two windows
/// of the coarsest level.
cv::Rect neighbourhood(std::span<const tic_ipp_point_32f> starts,
                       std::span<const tic_ipp_point_32f> guesses, const cv::Rect& whole,
                       int window, int top_level) {
    cv::Rect around;
    for (const auto& points : {starts, guesses}) {
        for (const tic_ipp_point_32f& point : points) {
            const cv::Point2f position(point.x, point.y);
            if (!cv::Rect2f(whole).contains(position)) continue;
            around |= {cv::Point(position), cv::Size(1, 1)};
        }
    }
    const int margin = static_cast<int>(
        std::min<double>(std::ldexp(2.0 * window, top_level), whole.width + whole.height));
    const cv::Rect part =
        (around + cv::Size(2 * margin, 2 * margin) - cv::Point(margin, margin)) & whole;
    // Whole pixels of every level.
    const cv::Point begin(part.x >> top_level << top_level, part.y >> top_level << top_level);
    return {begin, part.br()};
}

/// A picture's means around each pixel. Its brightness shows in them, and its contrast in how the
/// pixels differ from them.
void find_local_means(const cv::Mat& picture, int window, cv::Mat& means) {
    cv::blur(picture, means, {2 * window + 1, 2 * window + 1});
}

/// By how much the second picture's contrast must grow to be that of the first.
double compare_contrast(const cv::Mat& first, const cv::Mat& second, int window) {
    cv::Mat means;
    find_local_means(first, window, means);
    const double wanted = cv::norm(first, means, cv::NORM_L1);
    find_local_means(second, window, means);
    const double present = cv::norm(second, means, cv::NORM_L1);
    const bool differs = std::max(wanted, present) > kBearableContrast * std::min(wanted, present);
    return differs && present > 0 ? std::min(wanted / present, kMaximumContrast) : 1;
}

/// That part of the pictures without its local means, and with its contrast changed by a factor.
tic_grey_pyramid level_out(const tic_grey_pyramid& pyramid, const cv::Rect& part, int top_level,
                           int window, double contrast) {
    constexpr int kUnitBits = 8, kUnit = 1 << kUnitBits;
    const int factor = cvRound(contrast * kUnit);
    tic_grey_pyramid levels(part.width, part.height, top_level + 1);
    cv::Mat mean;
    for (int i = 0; i <= top_level; ++i) {
        const cv::Mat levelled = tic_ipp::mat(levels[i]);
        const cv::Mat here =
            tic_ipp::mat(pyramid[i])({{part.x >> i, part.y >> i}, levelled.size()});
        find_local_means(here, window, mean);
        // cv::addWeighted would take many times as long.
        for (int y = 0; y < here.rows; ++y) {
            std::transform(
                here.ptr(y), here.ptr(y) + here.cols, mean.ptr(y),
                const_cast<unsigned char*>(levelled.ptr(y)), [factor](int grey, int local) {
                    const int scaled = ((grey - local) * factor + kUnit / 2) >> kUnitBits;
                    return static_cast<unsigned char>(std::clamp(scaled + 128, 0, 255));
                });
        }
    }
    return levels;
}

/// Seeks the points in both pictures without their local means, and with the first one's contrast.
std::vector<tic_ipp::found_point> follow_levelled(const tic_grey_pyramid& first,
                                                  const tic_grey_pyramid& second,
                                                  const tic_ipp::point_search& search,
                                                  std::vector<tic_ipp_point_32f> starts,
                                                  std::vector<tic_ipp_point_32f> guesses) {
    const cv::Rect whole({}, tic_ipp::mat(first[0]).size());
    const cv::Rect part = neighbourhood(starts, guesses, whole, search.window, search.top_level);
    const auto shift = [&](tic_ipp_point_32f& point, int way) {
        point.x += static_cast<float>(way * part.x);
        point.y += static_cast<float>(way * part.y);
    };
    for (auto* points : {&starts, &guesses}) {
        for (tic_ipp_point_32f& point : *points) shift(point, -1);
    }
    const double contrast = compare_contrast(tic_ipp::mat(first[0])(part),
                                             tic_ipp::mat(second[0])(part), search.window);
    std::vector<tic_ipp::found_point> found =
        tic_ipp::follow_points(level_out(first, part, search.top_level, search.window, 1),
                               level_out(second, part, search.top_level, search.window, contrast),
                               search, starts, guesses);
    for (tic_ipp::found_point& point : found) shift(point.position, 1);
    return found;
}

}  // namespace

int tic_ipp_optical_flow_pyr_lk_init_alloc_8u_C1R(tic_ipp_optical_flow_state** state,
                                                  tic_ipp_size size, int window) {
    if (!state) return tic_ipp_null_pointer;
    if (size.width <= 0 || size.height <= 0 || window <= 0) return tic_ipp_bad_size;
    *state = new tic_ipp_optical_flow_state{.largest_window = window};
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
        const std::span<const tic_ipp_point_32f> from(starts, count), guesses(ends, count);
        const tic_ipp::point_search search{window, top_level, max_iterations, threshold};
        std::vector<tic_ipp::found_point> points =
            tic_ipp::follow_points(*first, *second, search, from, guesses);
        if (!state->is_exposure_constant &&
            has_exposure_changed(tic_ipp::mat((*first)[top_level]),
                                 tic_ipp::mat((*second)[top_level]), points, window)) {
            points = follow_levelled(*first, *second, search, {from.begin(), from.end()},
                                     {guesses.begin(), guesses.end()});
        }
        for (int k = 0; k < count; ++k) {
            ends[k] = points[k].position;
            lost[k] = !points[k].is_found;
            errors[k] = points[k].error;
        }
    });
}
