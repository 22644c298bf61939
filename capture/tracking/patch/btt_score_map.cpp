/*
 * Scores an exemplar at every place where it fits whole in an image, by normalised
 * cross-correlation, and finds the best place to a fraction of a pixel. One score map comes from a
 * library matcher; the other takes each window's sum and sum of squares from integral images and
 * correlates the rest directly. The peak search passes over scores that are not numbers, so both
 * kinds of map can go through it and on to the sub-pixel step.
 */
#include "capture/tracking/patch/btt_score_map.h"

#include <cmath>
#include <numeric>

#include "capture/utils/IntegralImages.h"
#include "libs/imagecore/patches/ncc_match.h"
#include "libs/multiview/tmv_subpixel_peak.h"

namespace {

// The number of values must match as well, since the copy into the patch fills width * height
// places.
bool fits(const btt_exemplar& exemplar, const ByteImage& image) {
    return exemplar.width > 0 && exemplar.width <= image.width() && exemplar.height > 0 &&
           exemplar.height <= image.height() &&
           std::ssize(exemplar.values) == std::ptrdiff_t{exemplar.width} * exemplar.height;
}

// Entry (row, column) of the table holds the total of all pixels above and to the left of it. The
// unsigned sums wrap modulo 2^32 and come right at the end: 10 - 4 - 8 + 3 gives 1 although it
// dips below zero. This holds while the window's own total is below 2^32.
double window_total(const VIntegralImage& table, int column, int row, int width, int height) {
    const auto at = [&](int i, int j) { return static_cast<std::uint32_t>(table(j, i)); };
    return at(column + width, row + height) - at(column, row + height) - at(column + width, row) +
           at(column, row);
}

}  // namespace

tnl_matrix btt_score_map(const btt_exemplar& exemplar, const ByteImage& image) {
    tnl_matrix scores;
    if (!fits(exemplar, image)) return scores;
    auto patch = tic_image<float>::packed(exemplar.width, exemplar.height);
    std::ranges::copy(exemplar.values, patch.row(0));
    ncc_match(patch, image, scores);
    return scores;
}

tnl_matrix btt_score_map_from_sums(const btt_exemplar& exemplar, const ByteImage& image) {
    if (!fits(exemplar, image)) return {};
    VIntegralImage sums, squares;
    ComputeIntegralImages(image, sums, squares);

    const int width = exemplar.width;
    const int height = exemplar.height;
    // A patch 21 wide has 80 possible columns in an image 100 wide.
    tnl_matrix scores(image.height() - height + 1, image.width() - width + 1);
    std::vector<double> window(exemplar.values.size());
    for (int row = 0; row < scores.rows(); ++row) {
        for (int column = 0; column < scores.cols(); ++column) {
            auto value = window.begin();
            for (int j = 0; j < height; ++j) {
                for (int i = 0; i < width; ++i) *value++ = image(column + i, row + j);
            }
            scores(row, column) =
                ncc_from_sums(exemplar, window, window_total(sums, column, row, width, height),
                              window_total(squares, column, row, width, height));
        }
    }
    return scores;
}

double ncc_from_sums(const btt_exemplar& exemplar, std::span<const double> window, double sum,
                     double sum_of_squares) {
    const auto n = static_cast<double>(exemplar.values.size());
    const double variances = (n * exemplar.sum_of_squares - exemplar.sum * exemplar.sum) *
                             (n * sum_of_squares - sum * sum);
    // Rounding can leave a covariance where there is no variance, which must not score infinity.
    if (window.size() != exemplar.values.size() || variances <= 0) return std::nan("");
    const double products =
        std::transform_reduce(window.begin(), window.end(), exemplar.values.begin(), 0.0);
    // Both parts carry the same factor n * n, which cancels. For values {1, 3} and window {2, 6},
    // variances is (20 - 16) * (80 - 64) = 64 and products is 20, so the score is (40 - 32) / 8 =
    // 1.
    return (n * products - exemplar.sum * sum) / std::sqrt(variances);
}

double ncc_with_sums(const btt_exemplar& exemplar, std::span<const double> window) {
    return ncc_from_sums(exemplar, window, std::reduce(window.begin(), window.end()),
                         std::transform_reduce(window.begin(), window.end(), window.begin(), 0.0));
}

btt_peak best_in_matrix(const tnl_matrix& scores) {
    btt_peak best;
    for (int column = 0; column < scores.cols(); ++column) {
        for (int row = 0; row < scores.rows(); ++row) {
            // A comparison with NaN is false, so flat windows never win, and the strict test keeps
            // the first of equal scores.
            if (scores(row, column) > best.score) best = {column, row, scores(row, column)};
        }
    }
    return best;
}

tnl_vector_2 refine_peak(const tnl_matrix& scores, const btt_peak& peak) {
    tnl_vector_2 position(peak.column, peak.row);
    if (peak.column < 1 || peak.row < 1 || peak.column + 1 >= scores.cols() ||
        peak.row + 1 >= scores.rows()) {
        return position;
    }
    const tnl_matrix_3x3 block = scores.block<3, 3>(peak.row - 1, peak.column - 1);
    tnl_vector_2 offset = tnl_vector_2::Zero();
    // A flat window next to the peak leaves a NaN in the block; the whole-pixel position then
    // stands.
    if (block.allFinite() && tmv_subpixel_peak(std::span<const double, 9>(block.data(), 9),
                                               offset.x(), offset.y(), /*smoothed=*/false)) {
        position += offset;
    }
    return position;
}
