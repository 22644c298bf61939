/*
 * Gathers weighted sums over each patch of two pictures and subtracts the patch means, so that
 * what remains shows contrast and structure but not local brightness. The constructor does this
 * once and keeps the patch means along with the totals. Correlation, overlap and contrast come
 * from the totals, while `subtractFirst` uses the means to bring a picture under the first one's
 * light. That call relies on visiting the patches in the constructor's order, so its picture must
 * have the same size.
 */
#include "core/src/vision/tracking/klt/PatchComparison.h"

#include <Eigen/Core>
#include <algorithm>
#include <cmath>

namespace quarnel::vision {
namespace {

auto rowOf(const cv::Mat& picture, int y, int x, int width) {
    using Row = Eigen::Array<float, 1, Eigen::Dynamic>;
    // A view and not a copy, so assigning to it writes into the picture. The cast lets one helper
    // serve pictures that are read and pictures that are changed.
    return Eigen::Map<Row>(const_cast<float*>(picture.ptr<float>(y)) + x, width);
}

/// Calls `visit(patch)` for the patches of a picture, by rows.
void forEachPatch(const cv::Size& size, int side, auto visit) {
    for (int y = 0; y < size.height; y += side) {
        for (int x = 0; x < size.width; x += side) {
            // The intersection trims patches at the right and bottom edges: a width of 20 with a
            // side of 8 gives widths 8, 8 and 4.
            visit(cv::Rect(x, y, side, side) & cv::Rect({}, size));
        }
    }
}

/// Weighted sums over pixels of two pictures.
struct Sums {
    // `weight` counts all pixels, `seen` and the other sums just those where the second picture is
    // not negative.
    double weight = 0, seen = 0;
    double a = 0, b = 0, aa = 0, bb = 0, ab = 0;
};

/// `Width` columns at once keep the sums in registers.
template <int Width>
void addColumns(Sums& sums, const cv::Mat& first, const cv::Mat& second, const cv::Mat& weights,
                const cv::Rect& area) {
    using Row = Eigen::Array<float, 1, Width>;
    const Row zero = Row::Zero();
    Row weight = zero, seen = zero, a = zero, b = zero, aa = zero, bb = zero, ab = zero;
    for (int y = area.y; y < area.br().y; ++y) {
        const auto row = [&](const cv::Mat& picture) {
            return Eigen::Map<const Row>(picture.ptr<float>(y) + area.x);
        };
        const Row here = row(first), there = row(second), all = row(weights);
        // An unseen pixel gets weight 0 here, which keeps its negative marker out of every sum but
        // `weight`.
        const Row w = (there >= 0).select(all, zero), wa = w * here, wb = w * there;
        weight += all;
        seen += w;
        a += wa;
        b += wb;
        aa += wa * here;
        bb += wb * there;
        ab += wa * there;
    }
    sums.weight += weight.sum();
    sums.seen += seen.sum();
    sums.a += a.sum();
    sums.b += b.sum();
    sums.aa += aa.sum();
    sums.bb += bb.sum();
    sums.ab += ab.sum();
}

Sums addUp(const cv::Mat& first, const cv::Mat& second, const cv::Mat& weights,
           const cv::Rect& patch) {
    constexpr int kLanes = 8;
    Sums sums;
    cv::Rect rest = patch;
    // A trimmed patch 20 wide takes two passes of 8 columns, then four of one.
    for (; rest.width >= kLanes; rest.x += kLanes, rest.width -= kLanes) {
        addColumns<kLanes>(sums, first, second, weights, rest);
    }
    for (; rest.width > 0; ++rest.x, --rest.width) {
        addColumns<1>(sums, first, second, weights, rest);
    }
    return sums;
}

}  // namespace

PatchComparison::PatchComparison(const cv::Mat& first, const cv::Mat& second,
                                 const cv::Mat& weights, int side)
    : _first(first), _side(side) {
    forEachPatch(first.size(), side, [&](const cv::Rect& patch) {
        const Sums sums = addUp(first, second, weights, patch);
        _weight += sums.weight;
        _patches.emplace_back();
        // The total weight and the empty entry come before this exit: unseen patches must lower
        // the overlap and keep `_patches` in step with the visits.
        if (!(sums.seen > 0)) return;
        const double a = sums.a / sums.seen, b = sums.b / sums.seen;
        _patches.back() = {static_cast<float>(a), static_cast<float>(b)};
        _seenWeight += sums.seen;
        // The weighted sum of squares about the mean, without a second pass: pixels 1 and 3 of
        // weight 1 give 10 - 4 * 2 = 2.
        _firstVariance += sums.aa - sums.a * a;
        _secondVariance += sums.bb - sums.b * b;
        _covariance += sums.ab - sums.a * b;
    });
}

double PatchComparison::getCorrelation() const {
    const double norm = std::sqrt(_firstVariance * _secondVariance);
    // A picture that is flat within its patches has no variance to divide by and counts as
    // uncorrelated.
    return norm > 0 ? _covariance / norm : 0;
}

double PatchComparison::getOverlap() const {
    return _weight > 0 ? _seenWeight / _weight : 0;
}

/// Of the second picture, relative to the first.
double PatchComparison::contrast() const {
    const double ratio = _secondVariance / _firstVariance;
    // Falls back to 1 when either variance is 0, so that the gain in `subtractFirst` stays finite.
    return ratio > 0 && std::isfinite(ratio) ? std::sqrt(ratio) : 1;
}

void PatchComparison::subtractFirst(cv::Mat& second) const {
    const auto gain = static_cast<float>(1 / contrast());
    auto means = _patches.begin();
    forEachPatch(second.size(), _side, [&](const cv::Rect& patch) {
        // Folds both means into one number. With means 10 and 30 and a gain of 0.5 it is -5, so a
        // second pixel of 34 against a first of 12 leaves 17 - 12 - 5 = 0.
        const float offset = means->first - gain * means->second;
        ++means;
        for (int y = patch.y; y < patch.br().y; ++y) {
            auto row = rowOf(second, y, patch.x, patch.width);
            const auto wanted = rowOf(_first, y, patch.x, patch.width);
            row = (row >= 0).select(row * gain - wanted + offset, 0.0F);
        }
    });
}

void PatchComparison::removeMeans(cv::Mat& picture, const cv::Mat& weights, int side) {
    forEachPatch(picture.size(), side, [&](const cv::Rect& patch) {
        float sum = 0, weight = 0;
        for (int y = patch.y; y < patch.br().y; ++y) {
            const auto w = rowOf(weights, y, patch.x, patch.width);
            sum += (w * rowOf(picture, y, patch.x, patch.width)).sum();
            weight += w.sum();
        }
        const float mean = weight > 0 ? sum / weight : 0;
        for (int y = patch.y; y < patch.br().y; ++y) {
            auto row = rowOf(picture, y, patch.x, patch.width);
            // Pixels 2, 4 and 9 with weights 1, 1 and 0 have the mean 3 and become -1, 1 and 0.
            row = (rowOf(weights, y, patch.x, patch.width) > 0).select(row - mean, 0.0F);
        }
    });
}

}  // namespace quarnel::vision
