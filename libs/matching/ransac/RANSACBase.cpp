#include "libs/matching/ransac/RANSACBase.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "libs/checks/Check.h"
#include "libs/multiview/estimation/Chance.h"
#include "libs/multiview/estimation/SpreadSampler.h"

namespace Tessel {

namespace {

/// The accepted chance of never drawing a sample of inliers alone.
constexpr double kFailureProbability = 0.001;
constexpr int kImprovements = 50;
constexpr int kMostRefits = 10;
// In thresholds, which are squares.
constexpr double kNearMiss = 9;
constexpr double kFarMiss = 243;
constexpr double kBesidePlane = 4;

}  // namespace

bool RANSACBase::run() {
    _iteration = _numHypotheses = 0;
    _inliers.clear();
    _bestScore = std::numeric_limits<double>::max();
    if (!gatherPairs() || !initialize() || std::ssize(_pairs) <= _sampleSize) return false;

    _threshold = inlierThreshold(_sigma);
    startAnew();
    search([this](Sample& sample) { drawSample(_pairs.size(), sample); }, _maxIterations);
    searchApart();
    searchOthers();
    searchBesidePlane();
    settleBest();
    dropStrays();
    if (_inliers.empty()) return false;
    return isCredible(
        Evidence(_pairs, _bestError, {_sigma, _threshold, errorDimensions(), repetition()}));
}

/// On the present pairs.
void RANSACBase::startAnew() {
    _permutation.resize(_pairs.size());
    std::iota(_permutation.begin(), _permutation.end(), 0);
    _inliers.clear();
    _bestSample = {};
    _bestScore = std::numeric_limits<double>::max();
}

void RANSACBase::search(const std::function<void(Sample&)>& draw, int most) {
    Sample sample;
    const int before = _iteration;
    for (int limit = most; _iteration - before < limit; ++_iteration) {
        draw(sample);
        if (!tryFit(sample)) continue;
        refitBest();
        limit = std::min(most, iterationsFor(double(numInliers()) / _pairs.size()));
    }
    improveBest();
}

// Noisy samples would seldom beat a fit to the bulk, so they have a search of their own.
void RANSACBase::searchApart() {
    Points places;
    for (const Pair& pair : _pairs) places.push_back(pair.a);
    SpreadSampler apart(places, _sampleSize);
    if (numInliers() == std::ssize(_pairs) || !apart.isNeeded()) return;

    const double bulkScore = std::exchange(_bestScore, std::numeric_limits<double>::max());
    const Sample bulk = std::exchange(_bestSample, {});
    _inliers.clear();
    std::vector<int> matches;
    const auto draw = [&](Sample& sample) {
        apart.draw(matches);
        sample = {};
        for (const int match : matches) {
            sample.a.push_back(_pairs[match].a);
            sample.b.push_back(_pairs[match].b);
        }
    };
    search(draw, _maxIterations);
    if (_bestScore < bulkScore || bulk.a.empty()) return;
    _bestScore = std::numeric_limits<double>::max();
    tryFit(bulk);
}

// Exact matches, as of text in a video, have the best score also where more of the others agree,
// but with more noise. So many are found by few samples.
void RANSACBase::searchOthers() {
    if (numInliers() < _sampleSize || hasMajority() || errorDimensions() == 1) return;
    const Sample exact = _bestSample;
    const int exactCount = numInliers();
    std::vector<bool> isExact;
    getInlierMask(isExact);
    const std::vector<Pair> all = std::exchange(_pairs, {});
    for (std::size_t i = 0; i < all.size(); ++i) {
        if (!isExact[i]) _pairs.push_back(all[i]);
    }
    startAnew();
    search([this](Sample& sample) { drawSample(_pairs.size(), sample); },
           iterationsFor(double(exactCount) / _pairs.size()));
    const Sample best = numInliers() > exactCount ? _bestSample : exact;
    _pairs = all;
    startAnew();
    tryFit(best);
}

// Most samples lie in the plane of most matches but for one or two. Where these are mismatches, the
// relation passes near the plane's matches and misses the others, of which any two complete it.
void RANSACBase::searchBesidePlane() {
    if (_inliers.empty() || numInliers() == std::ssize(_pairs)) return;
    const std::optional<tnl_matrix_3x3> plane = findPlane();
    if (!plane) return;

    // Six places tell all that a plane does, unless they lie in a conic.
    constexpr std::size_t kLeastPlaces = 6, kPlaces = 10;
    Sample inPlane;
    std::vector<int> beside;
    for (const int match : _permutation) {
        const Pair& pair = _pairs[match];
        const tnl_vector_2 b = tmv_transfer(*plane, pair.a);
        if (!(pair.weight * (b - pair.b).squaredNorm() < kBesidePlane * _threshold)) {
            beside.push_back(match);
        } else if (inPlane.a.size() < kPlaces) {
            inPlane.a.push_back(pair.a);
            inPlane.b.push_back(b);
        }
    }
    if (inPlane.a.size() >= kLeastPlaces && beside.size() >= 2) searchPairs(beside, inPlane);
}

void RANSACBase::searchPairs(std::vector<int>& matches, const Sample& inPlane) {
    double limit = _maxIterations;
    for (int i = 0; i < limit; ++i) {
        Sample sample = inPlane;
        for (std::size_t k = 0; k < 2; ++k) {
            std::swap(matches[k], matches[k + (_random() - 1) % (matches.size() - k)]);
            sample.a.push_back(_pairs[matches[k]].a);
            sample.b.push_back(_pairs[matches[k]].b);
        }
        if (!tryFit(sample)) continue;
        refitBest();
        const double hits = std::ranges::count_if(
            matches, [&](int match) { return _bestError(_pairs[match]) < _threshold; });
        const double cleanPair = std::pow(hits / matches.size(), 2);
        limit = std::min(limit, std::log(kFailureProbability) / std::log1p(-cleanPair));
    }
}

void RANSACBase::giveInliersTo(RANSACBase& other) const {
    const auto matches =
        std::make_shared<MatchSet2View>(_matches->featuresA(), _matches->featuresB());
    for (const int match : _inliers) matches->addMatch(_matches->match(match));
    other.setMatches(matches);
    other.setSigma(_sigma);
    other.setMaxIterations(_maxIterations);
}

bool RANSACBase::isBeyondChance(const Evidence& evidence, double risk) const {
    // The improvements have chosen anew among the best.
    const double choices = hasMajority() ? 1 : kImprovements;
    return evidence.isBeyondChance(_sampleSize, choices * _numHypotheses, risk);
}

bool RANSACBase::areMostInliers() const {
    const double repeated = repetition() * _sampleSize;
    return 3 * (numInliers() - repeated) >= 2 * (std::ssize(_pairs) - repeated);
}

double RANSACBase::repetition() const {
    Points a, b;
    for (const Pair& pair : inlierPairs()) {
        a.push_back(pair.a);
        b.push_back(pair.b);
    }
    const double reach = std::sqrt(_threshold);
    const int places = std::min(CountPlaces(a, reach), CountPlaces(b, reach));
    return static_cast<double>(numInliers()) / std::max(places, 1);
}

void RANSACBase::getInlierMask(std::vector<bool>& mask) const {
    mask.assign(_pairs.size(), false);
    for (const int match : _inliers) mask[match] = true;
}

std::vector<RANSACBase::Pair> RANSACBase::inlierPairs() const {
    std::vector<Pair> pairs;
    for (const int match : _inliers) pairs.push_back(_pairs[match]);
    return pairs;
}

bool RANSACBase::gatherPairs() {
    _pairs.clear();
    const int count = _matches ? _matches->numMatches() : 0;
    QUARNEL_CHECK_AS(count != 0, "m_numPutativeMatches != 0");
    if (!QUARNEL_CHECK_AS(_matches && _matches->featuresA() && _matches->featuresB(),
                          "m_matches")) {
        return false;
    }
    _pairs.reserve(count);
    for (int i = 0; i < count; ++i) {
        const FeaturePoint& a = _matches->featuresA()->feature(_matches->match(i).idxA);
        const FeaturePoint& b = _matches->featuresB()->feature(_matches->match(i).idxB);
        _pairs.push_back({{a.x, a.y}, {b.x, b.y}, 1 / (double{a.scale} * a.scale)});
    }
    return true;
}

// A partial Fisher-Yates shuffle, which goes on from the previous arrangement.
void RANSACBase::drawSample(std::size_t pool, Sample& sample) {
    sample = {};
    for (int i = 0; i < _sampleSize; ++i) {
        const std::size_t chosen = i + (_random() - 1) % (pool - i);
        std::swap(_permutation[i], _permutation[chosen]);
        sample.a.push_back(_pairs[_permutation[i]].a);
        sample.b.push_back(_pairs[_permutation[i]].b);
    }
}

bool RANSACBase::tryFit(const Sample& sample) {
    const double score = _bestScore;
    fitSample(sample.a, sample.b);
    if (!(_bestScore < score)) return false;
    _bestSample = sample;
    return true;
}

// Among many mismatches, the best sample may hold one that all but fits. Its inliers are mostly
// matches, and samples of those come closer to the truth.
void RANSACBase::improveBest() {
    const int searched = _numHypotheses;
    Sample sample;
    std::vector<bool> isInlier;
    for (int i = 0; i < kImprovements; ++i) {
        if (numInliers() <= _sampleSize || hasMajority()) break;
        getInlierMask(isInlier);
        std::partition(_permutation.begin(), _permutation.end(),
                       [&](int match) { return isInlier[match]; });
        drawSample(numInliers(), sample);
        if (tryFit(sample)) refitBest();
    }
    _numHypotheses = searched;
}

// The matches of one sample are too noisy to pass near all others. Fits to its inliers do so, and
// one to all that are near finds the rest of a short list. A sample with a mismatch that all but
// fits agrees with a part of the picture only, and the farther others lead on from there; but along
// a line, too many mismatches are as near.
void RANSACBase::refitBest() {
    if (!fitsMoreThanSamples()) return;
    const int searched = _numHypotheses;
    _isRefitting = true;
    _refitted.clear();
    for (const double reach : {1.0, kNearMiss, kFarMiss}) {
        if (reach == kFarMiss && (errorDimensions() == 1 || hasMajority())) break;
        double score = HUGE_VAL;
        for (int i = 0; i < kMostRefits && _bestScore < score; ++i) {
            score = _bestScore;
            refitFrom(reach);
        }
    }
    _isRefitting = false;
    _numHypotheses = searched;
}

void RANSACBase::refitFrom(double reach) {
    constexpr double kNarrowing = 3;
    _fitted = _bestError;
    while (refitWithin(reach * _threshold) && reach > 1) reach = std::max(reach / kNarrowing, 1.0);
}

bool RANSACBase::refitWithin(double bound) {
    std::vector<bool> mask;
    for (const Pair& pair : _pairs) mask.push_back(_fitted(pair) < bound);
    if (mask == _refitted) {  // As where all matches agree.
        _fitted = _refit;
        return true;
    }
    const Sample near = pairsIn(mask);
    if (std::ssize(near.a) <= _sampleSize) return false;
    tryFit(near);
    _refitted = std::move(mask);
    _refit = _fitted;
    return true;
}

// The score alone keeps a relation that a lone mismatch has bent, since that costs less than it,
// and one that misses a lone match where the others leave it free.
void RANSACBase::settleBest() {
    std::vector<bool> mask;
    getInlierMask(mask);
    if (_inliers.empty() || !settle(mask)) return;
    const Sample previous = _bestSample;
    const int before = numInliers();
    _bestScore = std::numeric_limits<double>::max();
    if (tryFit(pairsIn(mask)) && 2 * numInliers() > before) return;
    _bestScore = std::numeric_limits<double>::max();
    tryFit(previous);
}

// The relation comes to where strays lie, so others may be near once some have gone.
void RANSACBase::dropStrays() {
    constexpr int kMostRounds = 5;
    for (int round = 0; round < kMostRounds && !_inliers.empty(); ++round) {
        std::vector<bool> before;
        getInlierMask(before);
        std::vector<bool> kept = before;
        if (!leaveStrays(kept)) return;
        const Sample previous = _bestSample;
        _bestScore = std::numeric_limits<double>::max();
        if (!tryFit(pairsIn(kept))) {
            tryFit(previous);
            return;
        }
        // Callers fit to the inliers again.
        std::erase_if(_inliers, [&](int match) { return before[match] && !kept[match]; });
    }
}

RANSACBase::Sample RANSACBase::pairsIn(const std::vector<bool>& mask) const {
    Sample chosen;
    for (std::size_t i = 0; i < mask.size(); ++i) {
        if (!mask[i]) continue;
        chosen.a.push_back(_pairs[i].a);
        chosen.b.push_back(_pairs[i].b);
    }
    return chosen;
}

/// Where such a part of the matches are inliers.
int RANSACBase::iterationsFor(double inliers) const {
    const double cleanSample = std::pow(inliers, _sampleSize);
    const double needed = std::trunc(std::log(kFailureProbability) / std::log1p(-cleanSample));
    return std::fmax(std::fmin(needed * _iterationFactor, _maxIterations), 0);
}

}  // namespace Tessel
