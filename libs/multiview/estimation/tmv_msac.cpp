#include "libs/multiview/estimation/tmv_msac.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <utility>

#include "libs/multiview/estimation/Chance.h"
#include "libs/multiview/estimation/SpreadSampler.h"
#include "libs/multiview/estimation/tmv_H_is_supported.h"
#include "libs/multiview/estimation/tmv_drop_strays_H.h"
#include "libs/multiview/estimation/tmv_msac_sampler.h"
#include "libs/multiview/estimation/tmv_settle_H.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"
#include "libs/multiview/tmv_sampson_metrics.h"

namespace {

constexpr std::uint32_t kSeed = 35189;
constexpr int kMostIterations = 10000;
constexpr int kMostRefinements = 10;
constexpr int kImprovements = 50;

/// How many samples of `s` out of `n` differ.
double count_samples(int n, int s) {
    double count = 1;
    for (int i = 0; i < s; ++i) count *= static_cast<double>(n - i) / (i + 1);
    return count;
}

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
    _iterations = 0;
    const int n = data_size(), s = sample_size();
    if (n < s) return;

    tmv_msac_sampler2(n, n, kSeed).draw(_order);
    tmv_msac_sampler2 among_all(n, s, kSeed);
    double tries =
        search([&](std::vector<int>& sample) { among_all.draw(sample); }, kMostIterations);
    SpreadSampler apart(places(), s);
    if (_best.count < n && apart.isNeeded()) {
        // Noisy samples would seldom beat a fit to the bulk, so they have a search of their own.
        evaluation bulk = std::exchange(_best, {});
        tries += search([&](std::vector<int>& sample) { apart.draw(sample); }, kMostIterations);
        if (!(_best.score < bulk.score)) std::swap(_best, bulk);
    }
    if (_best.count >= s && 2 * _best.count < n) tries += search_others();
    if (_refine_inliers) {
        settle_best();
        drop_strays();
    }
    if (_best.count > 0 && !is_credible(_best, _best.model, std::max(tries, 1.0))) _best = {};
    _best.mask.resize(n);
}

// Exact matches, as of text in a video, have the best score also where more of the others agree,
// but with more noise. So many are found by few samples.
template <class Model>
double tmv_msac<Model>::search_others() {
    const evaluation exact = std::exchange(_best, {});
    std::vector<int> others;
    for (int i = 0; i < data_size(); ++i) {
        if (!exact.mask[i]) others.push_back(i);
    }
    const int n = static_cast<int>(others.size()), s = sample_size();
    tmv_msac_sampler2 among_others(n, s, kSeed);
    const auto draw = [&](std::vector<int>& sample) {
        among_others.draw(sample);
        for (int& index : sample) index = others[index];
    };
    const double share = static_cast<double>(exact.count) / n;
    const double tries = search(draw, tmv_msac_required_iterations(share, s, _confidence));
    const auto agrees = [this](int index) { return _best.count > 0 && _best.mask[index]; };
    if (std::ranges::count_if(others, agrees) <= exact.count) _best = exact;
    return tries;
}

/// Returns how many different samples were fitted, of at most `most`.
template <class Model>
double tmv_msac<Model>::search(const sampler& draw, int most) {
    const int n = data_size(), s = sample_size(), before = _iterations;
    std::vector<int> sample;
    int limit = most, draws = 0;
    for (; draws < limit && _iterations - before < _max_iterations; ++draws) {
        draw(sample);
        if (try_sample(sample)) {
            limit = std::min(most, tmv_msac_required_iterations(inlier_fraction(), s, _confidence));
        }
    }
    if (_refine_inliers) widen_best();
    improve_best();
    // Short lists have few samples, which come again and again.
    return (_iterations - before) * std::min(1.0, count_samples(n, s) / draws);
}

/// True when it gives a new best model.
template <class Model>
bool tmv_msac<Model>::try_sample(const std::vector<int>& sample) {
    fit(sample, _candidates);
    _iterations += !_candidates.empty();
    bool is_better = false;
    for (const Model& candidate : _candidates) {
        if (!accept_if_better(candidate)) continue;
        if (_refine_inliers) refine_best();
        is_better = true;
    }
    return is_better;
}

// Among many mismatches, the best sample may hold one that all but fits. Its inliers are mostly
// matches, and samples of those come closer to the truth.
template <class Model>
void tmv_msac<Model>::improve_best() {
    const int searched = _iterations, s = sample_size();
    std::vector<int> sample, inliers;
    for (int i = 0; i < kImprovements && _best.count > s && 2 * _best.count < data_size(); ++i) {
        inliers.clear();
        for (int k = 0; k < data_size(); ++k) {
            if (_best.mask[k]) inliers.push_back(k);
        }
        tmv_msac_sampler2(_best.count, s, kSeed + i).draw(sample);
        for (int& index : sample) index = inliers[index];
        try_sample(sample);
    }
    _iterations = searched;
}

// One fit is not enough: the inliers of a noisy sample lie near that sample, and no later sample
// beats their fit, however poor it is at the far side of the image.
template <class Model>
void tmv_msac<Model>::refine_best() {
    for (int round = 0; round < kMostRefinements; ++round) {
        if (!refit_best(_best.mask)) return;
        const evaluation& replaced = _trial;
        if (_best.mask == replaced.mask) return;
    }
}

// Few matches, or those in a strip, may leave every sample's model short of some. A fit to all
// finds those where there are no mismatches, and else one to what the best model misses by little.
template <class Model>
void tmv_msac<Model>::widen_best() {
    constexpr int kShortList = 100;
    const auto has_others = [this] { return _best.count > 0 && _best.count < data_size(); };
    if (data_size() < kShortList && has_others() &&
        refit_best(std::vector<bool>(data_size(), true))) {
        refine_best();
    }
    for (int round = 0; round < kMostRefinements && has_others(); ++round) {
        const std::vector<bool> near = find_near();
        if (near == _best.mask || !refit_best(near)) return;
        refine_best();
    }
}

// The score alone keeps a model that a lone mismatch has bent, since that costs less than it.
template <class Model>
void tmv_msac<Model>::settle_best() {
    std::vector<bool> mask = _best.mask;
    if (_best.count == 0 || !settle(mask, _best.model)) return;
    evaluation previous = std::exchange(_best, {});
    _best.model = previous.model;
    if (!refit_best(mask) || 2 * _best.count < previous.count) std::swap(_best, previous);
}

// The model comes to where strays lie, so others may be near once some have gone.
template <class Model>
void tmv_msac<Model>::drop_strays() {
    constexpr int kMostRounds = 5;
    for (int round = 0; round < kMostRounds && _best.count > 0; ++round) {
        std::vector<bool> kept = _best.mask;
        if (!leave_strays(kept, _best.model)) return;
        evaluation previous = std::exchange(_best, {});
        _best.model = previous.model;
        if (!refit_best(kept)) {
            std::swap(_best, previous);
            return;
        }
        // Callers fit to the inliers again.
        for (int i = 0; i < data_size(); ++i) {
            if (previous.mask[i] && !kept[i]) _best.mask[i] = false;
        }
        _best.count = static_cast<int>(std::ranges::count(_best.mask, true));
    }
}

/// True when it gives a new best model.
template <class Model>
bool tmv_msac<Model>::refit_best(const std::vector<bool>& mask) {
    Model refined = _best.model;
    refine(mask, refined);
    return accept_if_better(refined);
}

/// The best model's inliers, and what it misses by up to three times as much.
template <class Model>
std::vector<bool> tmv_msac<Model>::find_near() {
    const double threshold = std::exchange(_threshold, 9 * _threshold);
    const double score_to_beat = std::exchange(_best.score, kNoScore);
    score(_best.model, _trial);
    _threshold = threshold;
    _best.score = score_to_beat;
    return _trial.mask;
}

template <class Model>
bool tmv_msac<Model>::accept_if_better(const Model& candidate) {
    score(candidate, _trial);
    if (_trial.evaluated < data_size() || !(_trial.score < _best.score)) return false;
    if (is_vacuous(_trial, candidate)) return false;
    _trial.model = candidate;
    std::swap(_best, _trial);
    return true;
}

template <class Model>
bool tmv_msac<Model>::should_abandon(double sum, int count, int i, int n) const {
    if (sum >= _best.score) return true;
    if (!_bail_out || i % 10 != 0 || i < 30 || inlier_fraction() <= 0.2) return false;

    // Capel's test: the best model's count so far would be hypergeometric.
    constexpr double kDeviations = 2.37;
    const double w = std::min(inlier_fraction(), 0.95);
    const double deviation = std::sqrt(i * w * (1 - w) * (n - i) / (n - 1));
    return count < static_cast<int>(i * w - kDeviations * deviation);
}

template class tmv_msac<tnl_matrix_3x3>;

void tmv_msac_transform::set_correspondences(tmv_homogeneous_points points1,
                                             tmv_homogeneous_points points2) {
    if (points1.size() != points2.size()) points1 = points2 = {};
    _points1 = tmv_dehomogenize(points1);
    _points2 = tmv_dehomogenize(points2);
    _radius1 = tmv_spread_of(_points1).radius;
    _radius2 = tmv_spread_of(_points2).radius;
    _chosen1.reserve(points1.size());
    _chosen2.reserve(points2.size());
}

void tmv_msac_transform::fit(const std::vector<int>& sample, std::vector<tnl_matrix_3x3>& models) {
    models.clear();
    if (!is_possible(sample)) return;
    for (const int index : sample) choose(index);
    models.resize(1);
    if (!fit_chosen(models.front())) models.clear();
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
        const double same = turn(_points1[a], _points1[b], _points1[c]) *
                            turn(_points2[a], _points2[b], _points2[c]);
        keeps |= same > 0;
        mirrors |= same < 0;
    }
    return !(keeps && mirrors);
}

void tmv_msac_transform::score(const tnl_matrix_3x3& candidate, evaluation& result) const {
    // For a similarity, whose last row is (0, 0, 1), the two metrics are the same.
    const tmv_H_sampson_metric metric(candidate);
    accumulate([&](int i) { return metric.euclidean_error(_points1[i], _points2[i]); }, result);
}

void tmv_msac_transform::refine(const std::vector<bool>& mask, tnl_matrix_3x3& model) {
    choose(mask);
    fit_chosen(model);
}

bool tmv_msac_transform::settle(std::vector<bool>& mask, const tnl_matrix_3x3& model) const {
    const std::vector<double> weights(data_size(), 1);
    return _sample_size >= 4 && tmv_settle_H(_points1, _points2, weights, model, mask);
}

bool tmv_msac_transform::leave_strays(std::vector<bool>& mask, const tnl_matrix_3x3& model) const {
    const std::vector<double> weights(data_size(), 1);
    return _sample_size >= 4 && tmv_drop_strays_H(_points1, _points2, weights, model, mask);
}

// Where the points lie in a strip, some homographies stretch or fold it so that they pass near much
// of the other view. Where many matches end in one point, as in a logo, some take all of the view
// there. They would outvote the true one.
bool tmv_msac_transform::is_vacuous(const evaluation& result, const tnl_matrix_3x3& model) {
    constexpr double kLeastFraction = 0.05, kMostByChance = 0.25;
    constexpr int kEnough = 500;
    const int n = data_size();
    const double fraction = static_cast<double>(result.count) / n;
    if (fraction < kLeastFraction) return false;
    const tmv_H_sampson_metric metric(model);
    int pairs = 0, hits = 0, collapsed = 0;
    for (int shift = 1; 2 * shift < n && pairs < kEnough; ++shift) {
        for (int k = 0; k < n && pairs < kEnough; ++k, ++pairs) {
            const int i = order()[k], j = order()[(k + shift) % n];
            if (!(metric.euclidean_error(_points1[i], _points2[j]) < threshold())) continue;
            ++hits;
            collapsed += (_points1[i] - _points1[j]).norm() > _radius1 / 2 ||
                         (_points2[i] - _points2[j]).norm() > _radius2 / 2;
        }
    }
    const double most = kMostByChance * fraction * pairs;
    if (collapsed > most && (_sample_size >= 4 || !are_related(result.mask))) return true;
    return hits > most && !is_determined(result.mask, model);
}

/// Whether the places of the correspondences in one view tell most of those in the other. Positions
/// may err nearly as far as they lie apart, and still do so.
bool tmv_msac_transform::are_related(const std::vector<bool>& mask) {
    choose(mask);
    const auto [centre1, radius1] = tmv_spread_of(_chosen1);
    const auto [centre2, radius2] = tmv_spread_of(_chosen2);
    std::complex<double> products = 0;
    for (std::size_t i = 0; i < _chosen1.size(); ++i) {
        const tnl_vector_2 u = tmv_dehomogenize(_chosen1[i]) - centre1;
        const tnl_vector_2 v = tmv_dehomogenize(_chosen2[i]) - centre2;
        products += std::complex(u.x(), u.y()) * std::complex(v.x(), -v.y());
    }
    const double correlation = std::abs(products) / (radius1 * radius2 * _chosen1.size());
    clear_chosen();
    return correlation * correlation > 0.5;
}

// Any sample has its model, and chance adds some correspondences, the more the longer the lists.
// Of three signs, two will do: most agree, they hold the model, and chance does not explain them.
bool tmv_msac_transform::is_credible(const evaluation& best, const tnl_matrix_3x3& model,
                                     double tries) {
    constexpr double kRisk = 0.1;
    const double reach = reach_of_repetitions(best.mask);
    const int surplus = count_places(best.mask, reach) - _sample_size;
    int others = data_size() - _sample_size;
    if (2 * surplus < others || surplus <= 0) {  // Else they are most, in however few places.
        others = count_places(std::vector<bool>(data_size(), true), reach) - _sample_size;
    }
    if (others <= 0) {
        // Any four places have their homography, and what repeats them agrees with it.
        const bool repeat = _sample_size >= 4 && data_size() > _sample_size;
        return best.count == data_size() && !repeat;
    }
    if (!is_supported(best.mask, model)) return false;
    const bool are_most = 2 * surplus >= others, hold = is_determined(best.mask, model);
    if (are_most && hold) return true;
    return (are_most || hold) &&
           IsBeyondChance(surplus, others, chance_of_inlier(model), tries, kRisk);
}

/// Correspondences repeat one another within their errors. Those of a similarity may be as large as
/// what is seen, as of positions by satellite, which still lie in places of their own.
double tmv_msac_transform::reach_of_repetitions(const std::vector<bool>& mask) {
    constexpr double kPartOfView = 0.05;
    const double reach = std::sqrt(threshold());
    if (_sample_size >= 4) return reach;
    choose(mask);
    const double radius = std::min(tmv_spread_of(_chosen1).radius, tmv_spread_of(_chosen2).radius);
    clear_chosen();
    return std::min(reach, kPartOfView * radius);
}

/// Those where the correspondences lie apart in both views.
int tmv_msac_transform::count_places(const std::vector<bool>& mask, double reach) {
    choose(mask);
    const int places = std::min(CountPlaces(tmv_dehomogenize(_chosen1), reach),
                                CountPlaces(tmv_dehomogenize(_chosen2), reach));
    clear_chosen();
    return places;
}

bool tmv_msac_transform::is_determined(const std::vector<bool>& mask, const tnl_matrix_3x3& model) {
    if (_sample_size < 4) return true;  // Two places hold a similarity.
    choose(mask);
    const bool determined = tmv_H_is_determined(_chosen1, _chosen2, model);
    clear_chosen();
    return determined;
}

bool tmv_msac_transform::is_supported(const std::vector<bool>& mask,
                                      const tnl_matrix_3x3& model) const {
    return _sample_size < 4 || tmv_H_is_supported(_points1, _points2, mask, model,
                                                  [&] { return chance_of_inlier(model); });
}

/// That of a mismatch.
double tmv_msac_transform::chance_of_inlier(const tnl_matrix_3x3& model) const {
    const tmv_H_sampson_metric metric(model);
    // An error is a distance in both views, and mostly lies in the one that is in smaller units.
    const double size1 = std::pow(_radius1, 2), size2 = std::pow(_radius2, 2);
    const double squaredWidth =
        (size2 * tmv_squared_width(_points1) + size1 * tmv_squared_width(_points2)) /
        (size1 + size2);
    const double width = std::sqrt(3 * squaredWidth);
    const auto error = [&](int i, int j) {
        return metric.euclidean_error(_points1[i], _points2[j]);
    };
    return ChanceOfMismatch(data_size(), error, threshold(), width);
}

void tmv_msac_transform::choose(const std::vector<bool>& mask) {
    for (int index = 0; index < data_size(); ++index) {
        if (mask[index]) choose(index);
    }
}

void tmv_msac_transform::choose(int index) {
    _chosen1.push_back(tmv_homogenize(_points1[index]));
    _chosen2.push_back(tmv_homogenize(_points2[index]));
}

bool tmv_msac_transform::fit_chosen(tnl_matrix_3x3& model) {
    const bool fitted = _fit(_chosen1, _chosen2, model);
    clear_chosen();
    return fitted;
}

void tmv_msac_transform::clear_chosen() {
    _chosen1.clear();
    _chosen2.clear();
}

tmv_msac_H::tmv_msac_H() : tmv_msac_transform(4, tmv_H_from_matches) {}

tmv_msac_S::tmv_msac_S() : tmv_msac_transform(2, tmv_S_from_matches) {}
