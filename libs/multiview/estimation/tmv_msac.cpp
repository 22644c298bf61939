/*
 * Estimates a plane transform from matches of which some are wrong. `run` sets up the sampler,
 * starts the search, and then keeps the best model or falls back to the identity. `fitTo` turns
 * chosen matches into candidates with `fit` and adopts those that `score` accepts. The transform
 * class supplies these steps for homographies and similarities alike, which differ in sample size
 * and linear fit. Correspondences and threshold must be set before `run`.
 */
#include "libs/multiview/estimation/tmv_msac.h"

#include <algorithm>
#include <cmath>

#include "libs/multiview/estimation/tmv_H_is_supported.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"
#include "libs/multiview/tmv_sampson_metrics.h"

namespace {

constexpr std::uint32_t kSeed = 35189;
constexpr int kMostIterations = 10000;
constexpr int kMostFits = 3000;

}  // namespace

// Solves (1 - w^s)^n = 1 - p for n and drops the fraction: w = 0.5, s = 4 and p = 0.99 give
// log(0.01) / log(0.9375) = 71.4, so 71. Without the first line, w = 1 would divide by minus
// infinity and ask for no samples. For w = 0 the limit is returned.
int tmv_msac_required_iterations(double w, int s, double p) {
    if (w == 1) return 1;
    const double samples = std::log1p(-p) / std::log1p(-std::pow(w, s));
    return w > 0 && samples < kMostIterations ? static_cast<int>(std::max(samples, 0.0))
                                              : kMostIterations;
}

template <class Model>
void tmv_msac<Model>::run() {
    const int n = data_size(), s = sample_size();
    // The sampler throws for n < s, so it is built only when there is enough data. Seeding it anew
    // here makes repeated runs draw the same samples.
    if (n >= s) _sampler = {n, s, kSeed};
    search(n, s, _threshold, kMostFits);
    if (numInliers() == 0 || !is_credible()) {
        forgetBest();
        _model = Model::Identity();
    }
    _inliers = inlierMask();
    // With too little data for one sample the mask is empty, not a list of n false entries.
    if (n < s) _inliers.clear();
}

template <class Model>
void tmv_msac<Model>::fitTo(const Indices& chosen) {
    fit(chosen, _candidates);
    for (const Model& candidate : _candidates) {
        if (score(candidate)) _model = candidate;
    }
}

template <class Model>
int tmv_msac<Model>::samplesFor(double inliers) const {
    return tmv_msac_required_iterations(inliers, sample_size(), _confidence);
}

template class tmv_msac<tnl_matrix_3x3>;

void tmv_msac_transform::set_correspondences(tmv_homogeneous_points points1,
                                             tmv_homogeneous_points points2) {
    // Emptying both keeps every index into one list valid in the other.
    if (points1.size() != points2.size()) points1 = points2 = {};
    _points1 = tmv_dehomogenize(points1);
    _points2 = tmv_dehomogenize(points2);
}

void tmv_msac_transform::fit(const std::vector<int>& chosen, std::vector<tnl_matrix_3x3>& models) {
    models.clear();
    // Only sets of the minimal size are tested for orientation; larger ones go straight to the
    // fit.
    if (std::ssize(chosen) == _sample_size && !is_possible(chosen)) return;
    _chosen1.clear();
    _chosen2.clear();
    for (const int index : chosen) {
        _chosen1.push_back(tmv_homogenize(_points1[index]));
        _chosen2.push_back(tmv_homogenize(_points2[index]));
    }
    models.resize(1);
    if (!_fit(_chosen1, _chosen2, models.front())) models.clear();
}

// What lies clockwise in one view does so in all of the other, or nowhere in it, as in a mirror.
// Most samples with mismatches fail here, at a small part of the cost of a fit.
bool tmv_msac_transform::is_possible(const std::vector<int>& sample) const {
    const auto turn = [](const tnl_vector_2& a, const tnl_vector_2& b, const tnl_vector_2& c) {
        return (b - a).x() * (c - a).y() - (b - a).y() * (c - a).x();
    };
    if (sample.size() < 4) return true;
    constexpr int kTriples[][3] = {{0, 1, 2}, {0, 1, 3}, {0, 2, 3}, {1, 2, 3}};
    bool keeps = false, mirrors = false;
    for (const auto& triple : kTriples) {
        const int a = sample[triple[0]], b = sample[triple[1]], c = sample[triple[2]];
        // Each turn is twice the signed area of a triangle. For (0,0), (1,0), (0,1) it is 1, and
        // with the last two swapped in the other view it is -1 there, so the product -1 sets
        // `mirrors`. Collinear points give 0 and set neither flag.
        const double same = turn(_points1[a], _points1[b], _points1[c]) *
                            turn(_points2[a], _points2[b], _points2[c]);
        keeps |= same > 0;
        mirrors |= same < 0;
    }
    return !(keeps && mirrors);
}

bool tmv_msac_transform::score(const tnl_matrix_3x3& candidate) {
    // For a similarity, whose last row is (0, 0, 1), the two metrics are the same.
    const tmv_H_sampson_metric metric(candidate);
    return keepBest([&](int i) { return metric.euclidean_error(_points1[i], _points2[i]); });
}

bool tmv_msac_transform::is_credible() const {
    // A list of one sample is taken at its word, and so are places that are just two.
    const bool needs_no_more = data_size() == _sample_size || _sample_size == 2;
    if (needs_no_more && numInliers() == data_size()) return true;
    if (_sample_size >= 4 && !tmv_H_is_supported(_points1, _points2, inlierMask(), model())) {
        return false;
    }
    // The threshold is a squared distance, so its root is a length in the units of the points.
    const double reach = std::sqrt(threshold());
    const int places = std::min(countPlaces(_points1, reach), countPlaces(_points2, reach));
    const tmv_H_sampson_metric metric(model());
    // Takes two indices, so that a point can also be measured against the partner of another
    // match.
    const auto error = [&](int i, int j) {
        return metric.euclidean_error(_points1[i], _points2[j]);
    };
    return areMostInliers(places) || isBeyondChance(places, error, 2);
}

tmv_msac_H::tmv_msac_H() : tmv_msac_transform(4, tmv_H_from_matches) {}

tmv_msac_S::tmv_msac_S() : tmv_msac_transform(2, tmv_S_from_matches) {}
