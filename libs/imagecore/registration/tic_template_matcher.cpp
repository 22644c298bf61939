#include "libs/imagecore/registration/tic_template_matcher.h"

#include <cmath>
#include <limits>

#include "libs/imagecore/features/tic_peaks.h"
#include "libs/imagecore/primitives/Views.h"
#include "libs/imagecore/pyramid/tic_level_conversions.h"

namespace {

constexpr float kWorst = std::numeric_limits<float>::infinity();

/// The pixels of `rect`, and none for an image that is optional and absent.
cv::Mat window_of(const tic_image_base& image, const tic_rectangle<int>& rect,
                  bool optional = false) {
    if (optional && image.empty()) return {};
    if (!image.bounds().contains(rect)) tic_ipp_check(tic_ipp_bad_rectangle);
    const tic_image_base window = image.view(rect.x0, rect.y0, rect.width(), rect.height());
    tic_ipp_check(tic_ipp::validate(window));
    return tic_ipp::mat(window);
}

/// A template, against which placements are scored.
struct pattern {
    cv::Mat pixels;
    cv::Mat mask;
    double norm = cv::norm(pixels, cv::NORM_L2, mask);

    /// A placement with nothing to compare is the worst of all.
    float cost(const cv::Mat& window, const cv::Mat& window_mask) const {
        const cv::Mat selected = window_mask.empty() ? mask
                                 : mask.empty()      ? window_mask
                                                     : cv::Mat(mask & window_mask);
        if (!selected.empty() && cv::countNonZero(selected) == 0) return kWorst;
        const double cost = cv::norm(pixels, window, cv::NORM_L2SQR, selected) /
                            (cv::norm(window, cv::NORM_L2, window_mask) * norm);
        return cost <= std::numeric_limits<float>::max() ? static_cast<float>(cost) : kWorst;
    }
};

/// Whether no place beside (u, v) is as good but for noise. What is left of the difference at the
/// best place is noise, and differs by so much from one place to the next.
bool is_distinct(const tic_float_image& costs, int u, int v, double pixels) {
    constexpr int kPeak = 3;
    constexpr double kDeviations = 2;
    const double bar = costs(u, v) * (1 + kDeviations * std::sqrt(3 / pixels));
    for (int y = 0; y < costs.height(); ++y) {
        for (int x = 0; x < costs.width(); ++x) {
            const bool is_beside = std::abs(x - u) >= kPeak || std::abs(y - v) >= kPeak;
            if (is_beside && costs(x, y) <= bar) return false;
        }
    }
    return true;
}

template <class Pyramid>
const auto& level_of(const Pyramid& pyramid, int level) {
    if (level < 0 || level >= pyramid.n_levels()) tic_ipp_check(tic_ipp_bad_argument);
    return pyramid[level];
}

}  // namespace

void tic_template_match::place(const tic_rectangle<int>& template_rect, const tnl_vector_2& shift) {
    displacement = shift;
    matched_rect = tic_rectangle<double>::from_corners(
        template_rect.x0 + shift.x(), template_rect.y0 + shift.y(), template_rect.x1 + shift.x(),
        template_rect.y1 + shift.y());
}

tic_float_image tic_template_matcher::compute_costs() const {
    const pattern wanted{window_of(template_image, template_rect),
                         window_of(template_mask, template_rect, true)};
    const cv::Mat area = window_of(search_image, search_rect);
    const cv::Mat area_mask = window_of(search_mask, search_rect, true);
    const cv::Size size = wanted.pixels.size();
    if (size.width > area.cols || size.height > area.rows) tic_ipp_check(tic_ipp_bad_size);

    auto costs = tic_float_image::packed(area.cols - size.width + 1, area.rows - size.height + 1);
    for (int v = 0; v < costs.height(); ++v) {
        for (int u = 0; u < costs.width(); ++u) {
            const cv::Rect placement({u, v}, size);
            costs(u, v) =
                wanted.cost(area(placement), area_mask.empty() ? area_mask : area_mask(placement));
        }
    }
    return costs;
}

bool tic_template_matcher::refine(const tic_float_image& costs, int u, int v,
                                  tnl_vector_2& offset) {
    curvatures = {-1, -1};
    if (!costs.bounds().grown(-1).contains(u, v)) return false;
    const tnl_matrix_3x3 scores = -tic_neighbourhood(costs, u, v);
    if (!scores.allFinite()) return false;

    double peak = 0, smaller = 0, larger = 0;
    const bool fitted =
        tic_fit_quadratic_peak(scores, offset.x(), offset.y(), peak, smaller, larger, true);
    curvatures = {-smaller, -larger};
    if (fitted) score = peak;
    return fitted;
}

bool tic_template_matcher::run() {
    const tic_float_image costs = compute_costs();
    const std::ptrdiff_t best =
        std::min_element(costs.data(), costs.data() + costs.size()) - costs.data();
    const int u = static_cast<int>(best % costs.width()),
              v = static_cast<int>(best / costs.width());
    score = -costs(u, v);

    tnl_vector_2 offset = tnl_vector_2::Zero();
    const bool fitted = refine(costs, u, v, offset);
    place(template_rect, offset + tnl_vector_2(search_rect.x0 + u - template_rect.x0,
                                               search_rect.y0 + v - template_rect.y0));
    return fitted && is_distinct(costs, u, v, 1.0 * template_rect.width() * template_rect.height());
}

tic_template_matcher tic_multiscale_template_matcher::matcher_for(
    int level, const tic_rectangle<int>& area) const {
    tic_template_matcher matcher;
    matcher.set_template(
        level_of(template_pyramid, level),
        tic_dyadic_pyramid_covering_rect(tic_rectangle_to_double(template_rect), level));
    matcher.set_search(level_of(search_pyramid, level), area);
    if (!template_mask_pyramid.is_empty()) {
        matcher.set_template_mask(level_of(template_mask_pyramid, level));
    }
    if (!search_mask_pyramid.is_empty()) {
        matcher.set_search_mask(level_of(search_mask_pyramid, level));
    }
    return matcher;
}

int tic_multiscale_template_matcher::first_level() const {
    if (start_level != -1) return start_level;
    // A template of fewer pixels resembles many places.
    constexpr int kShortestSide = 12;
    const int side = std::min(template_rect.width(), template_rect.height());
    int level = search_pyramid.n_levels() - 1;
    while (level > std::max(stop_level, 0) && (side >> level) < kShortestSide) --level;
    return level;
}

bool tic_multiscale_template_matcher::run() {
    constexpr int kSlack = 3;
    const int first = first_level();
    score = 0;
    for (int level = first; level >= stop_level; --level) {
        const tic_rectangle<int> area =
            level == first
                ? tic_dyadic_pyramid_covering_rect(tic_rectangle_to_double(search_rect), level)
                : tic_rectangle<int>::intersect(
                      tic_dyadic_pyramid_covering_rect(matched_rect, level).grown(kSlack),
                      level_of(search_pyramid, level).bounds());
        tic_template_matcher matcher = matcher_for(level, area);
        const bool found = matcher.run();
        score = matcher.get_score();
        curvatures = matcher.get_curvatures();
        place(template_rect, matcher.get_displacement() * std::ldexp(1.0, level));
        if (!found) return false;
    }
    return first >= stop_level;
}
