/*
 * Finds corners as local maxima of a response image, on one image or on the levels of a pyramid.
 * `detect` computes the response, breaks ties, collects the maxima, thins them to the wanted
 * number and may then refine their positions. The multiscale function runs one detector level by
 * level, adjusting the wanted number, and converts the results to the pixels of level 0.
 */
#include "libs/imagecore/features/tic_corner_detector.h"

#include <algorithm>
#include <cmath>

#include "libs/imagecore/features/tic_peaks.h"
#include "libs/imagecore/ops/Operands.h"
#include "libs/imagecore/ops/tic_crop.h"
#include "libs/imagecore/primitives/tic_ipp_filters.h"
#include "libs/imagecore/tic_truncate.h"

namespace {

constexpr int kAperture = 5;
constexpr int kWindow = 5;
/// How far the two reach together.
constexpr int kMargin = kAperture / 2 + kWindow / 2;

// Partitions by response without sorting, so the survivors come in no particular order. `wanted`
// must not be negative.
void keep_strongest(std::vector<tic_corner_candidate>& candidates, int wanted) {
    if (wanted >= std::ssize(candidates)) return;
    std::ranges::nth_element(candidates, candidates.begin() + wanted, std::greater(),
                             &tic_corner_candidate::response);
    candidates.resize(wanted);
}

tic_keypoint to_keypoint(const tic_corner_candidate& corner) {
    const double x = corner.x, y = corner.y;
    return {.x = x, .y = y, .scale = 1, .level_x = x, .level_y = y, .response = corner.response};
}

// When the fit fails, the keypoint keeps its whole-pixel position and measured response. `level_x`
// and `level_y` are left alone either way.
void refine(tic_keypoint& keypoint, const tnl_matrix_3x3& responses) {
    double dx = 0, dy = 0, value = 0;
    if (!tic_fit_quadratic_peak(responses, dx, dy, value, true)) return;
    keypoint.x += dx;
    keypoint.y += dy;
    keypoint.response = value;
}

// The level position is copied before the scaling and so includes any refinement. A corner at
// (10.5, 20) on level 2 has scale 4 and lands at (42, 80).
tic_keypoint on_level(tic_keypoint corner, int level) {
    corner.level = level;
    corner.scale = std::ldexp(1.0, level);
    corner.level_x = corner.x;
    corner.level_y = corner.y;
    corner.x *= corner.scale;
    corner.y *= corner.scale;
    return corner;
}

}  // namespace

void tic_corner_detector::compute_response(const tic_grey_image& image) {
    // Filters refuse one channel picked out of wider pixels.
    const tic_grey_image pixels = image.has_adjacent_pixels() ? image : image.clone();
    m_response.resize(image.width(), image.height());
    tic_detail::check_unless_empty(
        tic_ipp::min_eigen_val(pixels, m_response, tic_ipp_kernel_sobel, kAperture, kWindow));
    tic_clear_border(m_response, kMargin, kMargin, image.width() - kMargin,
                     image.height() - kMargin);
}

void tic_corner_detector::detect(const tic_grey_image& image,
                                 std::vector<tic_keypoint>& keypoints) {
    constexpr float kCellsOfLongerSide = 0.05F;
    constexpr float kRobustness = 1.2F;
    compute_response(image);
    std::vector<tic_corner_candidate> corners;
    // Must come before the search, which accepts a pixel only if it is strictly greater than its
    // neighbours. Two equal adjacent peaks would otherwise both be rejected.
    tic_settle_ties(m_response, threshold);
    tic_find_local_maxima(m_response, threshold, 1, corners);

    // A count other than 0 takes precedence over the density. At 640 x 480 pixels a density of
    // 0.001 asks for about 307 corners. Negative results become 0, as `keep_strongest` requires.
    const int wanted = std::max(
        max_count != 0 ? max_count : tic_truncate(static_cast<float>(image.size()) * density), 0);
    if (bucketed) {
        const float cell_size = kCellsOfLongerSide * std::max(image.width(), image.height());
        tic_select_corners_anms(wanted, cell_size, kRobustness, corners, corners);
    } else {
        keep_strongest(corners, wanted);
    }

    keypoints.clear();
    for (const tic_corner_candidate& corner : corners) {
        keypoints.push_back(to_keypoint(corner));
        // The 3 x 3 samples lie inside the image, because the search stays two pixels away from
        // its edges.
        if (subpixel) refine(keypoints.back(), tic_neighbourhood(m_response, corner.x, corner.y));
    }
}

void tic_detect_multiscale_corners(const tic_multiscale_corner_params& params,
                                   const tic_grey_pyramid& pyramid,
                                   std::vector<tic_keypoint>& keypoints) {
    keypoints.clear();
    tic_corner_detector detector;
    detector.set_threshold(params.threshold);
    detector.set_subpixel(params.subpixel);
    detector.set_bucketed(params.bucketed);

    const int coarsest = pyramid.n_levels() - 1;
    const int first = std::max(params.first_level, 0);
    const int last = params.last_level == 0 ? coarsest : std::min(params.last_level, coarsest);
    std::vector<tic_keypoint> corners;
    for (int level = first, count = params.max_count; level <= last; ++level, count /= 4) {
        const float boost = std::exp2(0.5F * (level - first));
        if (params.density != 0) detector.set_density(params.density * boost);
        // `count` drops to a quarter per level, as the number of pixels does, and the boost grows
        // by sqrt(2). From 1000 the levels are asked for 1000, 353 and 124 corners.
        if (params.max_count != 0) detector.set_max_count(tic_truncate(count * boost));
        detector.detect(pyramid[level], corners);
        for (const tic_keypoint& corner : corners) keypoints.push_back(on_level(corner, level));
    }
}
