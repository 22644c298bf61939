#include "libs/multiview/estimation/tmv_msac.h"

#include <algorithm>
#include <cmath>

#include "libs/multiview/estimation/tmv_msac_sampler.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"
#include "libs/multiview/tmv_sampson_metrics.h"

namespace {

constexpr std::uint32_t kSeed = 35189;
constexpr int kMostIterations = 10000;
constexpr int kMostRefinements = 10;

}  // namespace

int tmv_msac_required_iterations(double w, int s, double p) {
    if (w == 1) return 1;
    const double samples = std::log1p(-p) / std::log1p(-std::pow(w, s));
    return w > 0 && samples < kMostIterations ? static_cast<int>(std::max(samples, 0.0))
                                              : kMostIterations;
}

template <class Model>
void tmv_msac<Model>::run() {
    _best = {};
    _inlier_fraction = 0;
    _iterations = 0;
    const int n = data_size(), s = sample_size();
    if (n < s) return;

    tmv_msac_sampler2(n, n, kSeed).draw(_order);
    tmv_msac_sampler2 sampler(n, s, kSeed);
    std::vector<int> sample;
    std::vector<Model> candidates;
    for (int limit = _max_iterations; _iterations < limit; ++_iterations) {
        sampler.draw(sample);
        fit(sample, candidates);
        for (const Model& candidate : candidates) {
            if (!accept_if_better(candidate)) continue;
            if (_refine_inliers) refine_best();
            limit = std::min(_max_iterations,
                             tmv_msac_required_iterations(_inlier_fraction, s, _confidence));
        }
    }
}

// One fit is not enough: the inliers of a noisy sample lie near that sample, and no later sample
// beats their fit, however poor it is at the far side of the image.
template <class Model>
void tmv_msac<Model>::refine_best() {
    for (int round = 0; round < kMostRefinements; ++round) {
        Model refined = _model;
        refine(_best.mask, refined);
        if (!accept_if_better(refined)) return;
        const evaluation& replaced = _trial;
        if (_best.mask == replaced.mask) return;
    }
}

template <class Model>
bool tmv_msac<Model>::accept_if_better(const Model& candidate) {
    score(candidate, _trial);
    if (_trial.evaluated < data_size() || !(_trial.score < _best.score)) return false;
    std::swap(_best, _trial);
    _model = candidate;
    _inlier_fraction = static_cast<double>(_best.count) / data_size();
    return true;
}

template <class Model>
bool tmv_msac<Model>::should_abandon(double sum, int count, int i, int n) const {
    if (sum >= _best.score) return true;
    if (!_bail_out || i % 10 != 0 || i < 30 || _inlier_fraction <= 0.2) return false;

    // Capel's test: the best model's count so far would be hypergeometric.
    constexpr double kDeviations = 2.37;
    const double w = std::min(_inlier_fraction, 0.95);
    const double deviation = std::sqrt(i * w * (1 - w) * (n - i) / (n - 1));
    return count < static_cast<int>(i * w - kDeviations * deviation);
}

template class tmv_msac<tnl_matrix_3x3>;

void tmv_msac_transform::set_correspondences(tmv_homogeneous_points points1,
                                             tmv_homogeneous_points points2) {
    if (points1.size() != points2.size()) points1 = points2 = {};
    _points1.assign(points1.begin(), points1.end());
    _points2.assign(points2.begin(), points2.end());
    _euclidean1 = tmv_dehomogenize(points1);
    _euclidean2 = tmv_dehomogenize(points2);
}

void tmv_msac_transform::fit(const std::vector<int>& sample, std::vector<tnl_matrix_3x3>& models) {
    for (const int index : sample) choose(index);
    models.resize(1);
    if (!fit_chosen(models.front())) models.clear();
}

void tmv_msac_transform::score(const tnl_matrix_3x3& candidate, evaluation& result) const {
    // For a similarity, whose last row is (0, 0, 1), the two metrics are the same.
    const tmv_H_sampson_metric metric(candidate);
    accumulate([&](int i) { return metric.euclidean_error(_euclidean1[i], _euclidean2[i]); },
               result);
}

void tmv_msac_transform::refine(const std::vector<bool>& mask, tnl_matrix_3x3& model) {
    for (int index = 0; index < data_size(); ++index) {
        if (mask[index]) choose(index);
    }
    fit_chosen(model);
}

void tmv_msac_transform::choose(int index) {
    _chosen1.push_back(_points1[index]);
    _chosen2.push_back(_points2[index]);
}

bool tmv_msac_transform::fit_chosen(tnl_matrix_3x3& model) {
    const bool fitted = _fit(_chosen1, _chosen2, model);
    _chosen1.clear();
    _chosen2.clear();
    return fitted;
}

tmv_msac_H::tmv_msac_H() : tmv_msac_transform(4, tmv_H_from_matches) {}

tmv_msac_S::tmv_msac_S() : tmv_msac_transform(2, tmv_S_from_matches) {}
