#include "libs/matching/ransac/RANSACBase.h"

#include <algorithm>
#include <numeric>

#include "libs/checks/Check.h"

namespace Tessel {

namespace {

/// The accepted chance of never drawing a sample of inliers alone, and that of taking mismatches
/// for a relation.
constexpr double kFailureProbability = 0.001;

}  // namespace

bool RANSACBase::run() {
    _bestScore = std::numeric_limits<double>::max();
    _inliers.clear();
    _iteration = _numHypotheses = 0;
    if (!gatherPairs() || !initialize() || std::ssize(_pairs) <= _sampleSize) return false;

    _threshold = inlierThreshold(_sigma);
    _permutation.resize(_pairs.size());
    std::iota(_permutation.begin(), _permutation.end(), 0);
    Points a(_sampleSize), b(_sampleSize);
    for (_iterationLimit = _maxIterations; _iteration < _iterationLimit; ++_iteration) {
        drawSample(a, b);
        fitSample(a, b);
        updateIterationLimit();
    }
    return isBeyondChance();
}

// The sample fits by itself. Of the other near matches, Chernoff's bound says how seldom as many
// would be inliers by chance, and each hypothesis was one more try.
bool RANSACBase::isBeyondChance() const {
    const double near = _numNear - _sampleSize, hits = numInliers() - _sampleSize;
    if (!(hits > 0)) return false;
    const double share = hits / near, chance = chanceWithin(kNear);
    if (share <= chance) return false;
    const double surprise = hits * std::log(share / chance) +
                            (share < 1 ? (near - hits) * std::log((1 - share) / (1 - chance)) : 0);
    return surprise > std::log(_numHypotheses / kFailureProbability);
}

void RANSACBase::getInlierMask(std::vector<bool>& mask) const {
    mask.assign(_pairs.size(), false);
    for (const int match : _inliers) mask[match] = true;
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
void RANSACBase::drawSample(Points& a, Points& b) {
    for (int i = 0; i < _sampleSize; ++i) {
        const std::size_t chosen = i + (_random() - 1) % (_permutation.size() - i);
        std::swap(_permutation[i], _permutation[chosen]);
        a[i] = _pairs[_permutation[i]].a;
        b[i] = _pairs[_permutation[i]].b;
    }
}

void RANSACBase::updateIterationLimit() {
    const int total = _pairs.size();
    double limit = _maxIterations;
    if (numInliers() == total) {
        limit = 0;
    } else if (numInliers() >= std::max(total / 10, 1)) {
        const double cleanSample = std::pow(double(numInliers()) / total, _sampleSize);
        const double needed = std::log(kFailureProbability) / std::log1p(-cleanSample);
        limit = std::min(limit, std::trunc(needed));
    }
    _iterationLimit = std::fmax(std::fmin(limit * _iterationFactor, _maxIterations), 0);
}

}  // namespace Tessel
