/*
 * Measures how much of a frame stays in view between two sets of matched points. Each point
 * becomes a complex number, so that one factor holds both turn and scale and one shift holds the
 * move. A robust fit over the pairs rejects bad tracks, and the resulting similarity goes as a 3x3
 * matrix to the overlap computation. Nothing is kept between calls.
 */
#include "core/src/vision/georegistration/keyframes/GeoTrackerUtils.h"

#include <complex>
#include <numeric>
#include <vector>

#include "libs/checks/Check.h"
#include "libs/multiview/geometry/HomographyErrorMetrics.h"
#include "libs/numerics/tnl_median.h"
#include "libs/numerics/tnl_random.h"

namespace quarnel::vision {
namespace {

constexpr std::size_t kMinPairs = 10;
constexpr int kTrials = 10;

using Complex = std::complex<double>;

struct Pair {
    Complex from, to;
};

struct Similarity {
    Complex factor = 1, shift = 0;

    double squaredError(const Pair& pair) const {
        return std::norm(factor * pair.from + shift - pair.to);
    }
};

/// The scale is the ratio of the two spreads. Not finite for points that coincide.
Similarity fitSimilarity(const std::vector<Pair>& pairs) {
    Pair mean;
    for (const auto& [from, to] : pairs) {
        mean.from += from / double(pairs.size());
        mean.to += to / double(pairs.size());
    }
    Complex turn;
    double spreadFrom = 0, spreadTo = 0;
    for (const auto& [from, to] : pairs) {
        // Each product has the angle from one offset to the other, and long offsets weigh more. An
        // offset of 1 that goes to 2i adds 2i, which gives a quarter turn, and the spreads 1 and 4
        // give a scale of 2.
        turn += std::conj(from - mean.from) * (to - mean.to);
        spreadFrom += std::norm(from - mean.from);
        spreadTo += std::norm(to - mean.to);
    }
    const Complex factor = std::sqrt(spreadTo / spreadFrom) * std::polar(1.0, std::arg(turn));
    return {factor, mean.to - factor * mean.from};
}

double medianError(const Similarity& model, const std::vector<Pair>& pairs) {
    std::vector<double> errors;
    for (const Pair& pair : pairs) errors.push_back(model.squaredError(pair));
    return tnl_median(errors);
}

/// By least median of squares, and then again to the better half of the pairs.
Similarity fitRobustly(std::vector<Pair> pairs) {
    std::vector<int> order(pairs.size());
    std::iota(order.begin(), order.end(), 0);
    tnl_index_sampler sampler;

    Similarity best;
    // A model must beat this median squared error, so one that is not finite never wins.
    double bestScore = 1e8;
    for (int trial = 0; trial < kTrials; ++trial) {
        sampler.shuffle_front(order, 2);
        const Pair &a = pairs[order[0]], &b = pairs[order[1]];
        // Two equal starting points have no spread to divide by.
        if (a.from == b.from) continue;
        const Similarity model = fitSimilarity({a, b});
        if (const double score = medianError(model, pairs); score < bestScore) {
            best = model;
            bestScore = score;
        }
    }
    // The limit is the median itself, so pairs that lie exactly on it stay for the final fit.
    std::erase_if(pairs, [&](const Pair& pair) { return best.squaredError(pair) > bestScore; });
    return fitSimilarity(pairs);
}

}  // namespace

double estimateOverlap(int width, int height, tmv_points_2d pts0, tmv_points_2d pts1) {
    // Too few pairs count as full overlap, so a caller must test the number of tracks itself, as
    // sharesEnough does.
    if (!QUARNEL_CHECK(pts0.size() == pts1.size()) || pts0.size() < kMinPairs) return 1;
    std::vector<Pair> pairs;
    for (std::size_t i = 0; i < pts0.size(); ++i) {
        pairs.push_back({{pts0[i].x(), pts0[i].y()}, {pts1[i].x(), pts1[i].y()}});
    }
    const auto [a, t] = fitRobustly(std::move(pairs));
    const tnl_matrix_3x3 H{
        {a.real(), -a.imag(), t.real()}, {a.imag(), a.real(), t.imag()}, {0, 0, 1}};
    // A fit that failed counts as no overlap.
    return H.allFinite() ? MultiView::HomographyOverlap(H, 0, 0, width, height) : 0;
}

}  // namespace quarnel::vision
