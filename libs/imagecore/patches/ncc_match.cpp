/*
 * Scores how well a patch matches an image at every placement, by normalised cross-correlation.
 * The matcher copies both into float matrices, takes off their means, and fills the score matrix
 * with plain sums of products, which a second pass replaces by scores. Those sums come from a fast
 * single-precision routine or from a direct double-precision one, and the self-test compares the
 * two. Rows of the score matrix are y offsets of the patch, and columns are x offsets.
 */
#include "libs/imagecore/patches/ncc_match.h"

#include <algorithm>
#include <cmath>
#include <iostream>
#include <random>

namespace {

using pixel_matrix = tnl_matrix_fixed<Eigen::Dynamic, Eigen::Dynamic, float>;

pixel_matrix to_matrix(const tic_image<float>& image) {
    return pixel_matrix::NullaryExpr(image.height(), image.width(),
                                     [&](Eigen::Index y, Eigen::Index x) {
                                         return image(static_cast<int>(x), static_cast<int>(y));
                                     });
}

/// Turns the sum of products at every placement into its score. The sums over each window are taken
/// afresh, which costs little beside the products and lets no rounding add up.
void normalise(const pixel_matrix& patch, const pixel_matrix& image, tnl_matrix& scores) {
    // `scores` holds the sums of products on entry, and each is overwritten by its score. For each
    // y, the patch's height of image rows is added up by column, so the sums of a window are those
    // of one segment of `columns` and `squares`.
    const double sum_t = patch.cast<double>().sum();
    const double sum_tt = patch.cast<double>().squaredNorm();
    tnl_vector columns(image.cols()), squares(image.cols());
    for (Eigen::Index y = 0; y < scores.rows(); ++y) {
        columns.setZero();
        squares.setZero();
        for (Eigen::Index v = y; v < y + patch.rows(); ++v) {
            const auto row = image.row(v).cast<double>().transpose();
            columns += row;
            squares += row.cwiseAbs2();
        }
        for (Eigen::Index x = 0; x < scores.cols(); ++x) {
            scores(y, x) = ncc_score(static_cast<double>(patch.size()), scores(y, x),
                                     columns.segment(x, patch.cols()).sum(),
                                     squares.segment(x, patch.cols()).sum(), sum_t, sum_tt);
        }
    }
}

/// The sum of products at every placement, one window at a time.
void correlate_directly(const pixel_matrix& patch, const pixel_matrix& image, tnl_matrix& sums) {
    for (Eigen::Index y = 0; y < sums.rows(); ++y) {
        for (Eigen::Index x = 0; x < sums.cols(); ++x) {
            const auto window = image.block(y, x, patch.rows(), patch.cols());
            sums(y, x) = window.cast<double>().cwiseProduct(patch.cast<double>()).sum();
        }
    }
}

/// The same for a run of neighbouring placements at a time, whose sums stay in registers.
void correlate_in_runs(const pixel_matrix& patch, const pixel_matrix& image, tnl_matrix& sums) {
    constexpr int kRun = 16;
    using run = tnl_matrix_fixed<1, kRun, float>;
    // The spare columns let a run read past the right edge. An image 31 wide and a patch 19 wide
    // leave 13 placements, yet the load at u = 18 covers columns 18 to 33.
    pixel_matrix padded = pixel_matrix::Zero(image.rows(), image.cols() + kRun);
    padded.leftCols(image.cols()) = image;

    for (Eigen::Index y = 0; y < sums.rows(); ++y) {
        for (Eigen::Index x = 0; x < sums.cols(); x += kRun) {
            run total = run::Zero();
            for (Eigen::Index v = 0; v < patch.rows(); ++v) {
                for (Eigen::Index u = 0; u < patch.cols(); ++u) {
                    // Entry k of the run belongs to placement x + k. The map takes 16 floats in a
                    // row from memory as neighbouring columns, so the matrix must store its rows
                    // contiguously.
                    total += patch(v, u) * run::Map(&padded(y + v, x + u));
                }
            }
            // Entries past the last placement were computed partly from padding and are dropped,
            // the last three of 16 in that example.
            const Eigen::Index count = std::min<Eigen::Index>(kRun, sums.cols() - x);
            sums.row(y).segment(x, count) = total.head(count).cast<double>();
        }
    }
}

}  // namespace

bool ncc_match(const tic_image<float>& patch, const tic_image<float>& image, tnl_matrix& scores,
               int method) {
    const bool fits = !patch.empty() && !image.empty() && patch.width() <= image.width() &&
                      patch.height() <= image.height();
    if (!fits || (method != ncc_production && method != ncc_reference)) return false;

    // An offset does not change the score, and without one single precision suffices.
    pixel_matrix t = to_matrix(patch);
    pixel_matrix i = to_matrix(image);
    t.array() -= t.mean();
    i.array() -= i.mean();
    // One NaN or infinite pixel spoils the mean and with it the whole matrix, so testing after the
    // subtraction still finds it. `scores` is unchanged whenever false is returned.
    if (!t.allFinite() || !i.allFinite()) return false;

    scores.resize(i.rows() - t.rows() + 1, i.cols() - t.cols() + 1);
    (method == ncc_production ? correlate_in_runs : correlate_directly)(t, i, scores);
    normalise(t, i, scores);
    return true;
}

tic_image<float> ncc_patch_image(const tnl_matrix& patch) {
    auto image =
        tic_image<float>::packed(static_cast<int>(patch.rows()), static_cast<int>(patch.cols()));
    // A packed image has no gaps between its rows, so one map from the first row covers it all.
    pixel_matrix::Map(image.row(0), patch.rows(), patch.cols()) = patch.cast<float>();
    return image;
}

double ncc_score(double n, double sum_ti, double sum_i, double sum_ii, double sum_t,
                 double sum_tt) {
    constexpr double kRoundingNoise = 1e-10;
    // Both spreads are n squared times a variance. Pixels 1, 2, 3, 4 against a patch of 2, 4, 6, 8
    // give spreads of 20 and 80 and a numerator of 4 * 60 - 10 * 20 = 40, so the score is 40 /
    // sqrt(1600) = 1.
    const double spread_i = n * sum_ii - sum_i * sum_i;
    const double spread_t = n * sum_tt - sum_t * sum_t;
    // A flat window or patch has no defined score and gets 0. The limit grows with the squared
    // values, so it works alike for any brightness scale, and a window of zeros meets it with
    // equality.
    if (spread_i <= kRoundingNoise * n * std::abs(sum_ii) ||
        spread_t <= kRoundingNoise * n * sum_tt) {
        return 0.0;
    }
    return std::clamp((n * sum_ti - sum_i * sum_t) / std::sqrt(spread_i * spread_t), -1.0, 1.0);
}

bool ttt_ncc_test() {
    std::mt19937 generator(123);
    // Scales 32 random bits to the range from 0 up to, but not including, 256. The fixed seed and
    // the order of the two fills make each run use the same data.
    const auto draw = [&] { return std::ldexp(static_cast<double>(generator()), 8 - 32); };
    auto image = ByteImage::packed(27, 31);
    auto patch = tic_image<float>::packed(15, 19);
    std::generate_n(image.row(0), image.size(), draw);
    std::generate_n(patch.row(0), patch.size(), draw);

    tnl_matrix production, reference;
    ncc_match(patch, image, production, ncc_production);
    ncc_match(patch, image, reference, ncc_reference);
    const tnl_matrix difference = (production - reference).cwiseAbs();
    // The largest single difference decides, and the rms is only printed. The tolerance is there
    // because the production sums are formed in single precision.
    const bool passed = difference.maxCoeff() < 5e-6;
    std::cerr << std::endl
              << "ttt_ncc_test (0..255), score rms = " << std::sqrt(difference.cwiseAbs2().mean())
              << ",   maximum difference is " << difference.maxCoeff()
              << (passed ? ", pass\n" : ", fail\n") << std::endl;
    return passed;
}
