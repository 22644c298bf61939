/*
 * Runs a robust search over the positions of matched features. Each run copies positions and
 * weights out of the match set, has the inherited search choose samples, which go to the derived
 * model as points, and then judges the best relation. The copies outlive the search, because the
 * score and the test against chance read them.
 */
#include "libs/matching/ransac/RANSACBase.h"

#include <algorithm>
#include <cmath>

#include "libs/checks/Check.h"

namespace Tessel {

bool RANSACBase::run() {
    // The judgement reads the best hypothesis, so it must wait until inliers were found.
    return findInliers() && isCredible();
}

bool RANSACBase::findInliers() {
    const bool isReady = gatherPairs() && initialize() && std::ssize(_a) > _sampleSize;
    search(isReady ? std::ssize(_a) : 0, _sampleSize, inlierThreshold(_sigma));
    return numInliers() > 0;
}

/// A sample's own matches cost nothing, since its relation fits them.
double RANSACBase::bestScore() const {
    // With 104 matches, samples of 4 and a cost of 400, this is the root of 400 / 100, which is 2.
    return bestCost() < kNoCost ? std::sqrt(bestCost() / (std::ssize(_a) - _sampleSize)) : kNoCost;
}

bool RANSACBase::gatherPairs() {
    _a.clear();
    _b.clear();
    _weights.clear();
    const int count = _matches ? _matches->numMatches() : 0;
    QUARNEL_CHECK_AS(count != 0, "m_numPutativeMatches != 0");
    if (!QUARNEL_CHECK_AS(_matches && _matches->featuresA() && _matches->featuresB(),
                          "m_matches")) {
        return false;
    }
    for (int i = 0; i < count; ++i) {
        const FeaturePoint& a = _matches->featuresA()->feature(_matches->match(i).idxA);
        const FeaturePoint& b = _matches->featuresB()->feature(_matches->match(i).idxB);
        _a.emplace_back(a.x, a.y);
        _b.emplace_back(b.x, b.y);
        // A feature of scale 2 gets weight 1/4, so it may lie twice as far off for the same cost.
        _weights.push_back(1 / (double{a.scale} * a.scale));
    }
    return true;
}

void RANSACBase::fitTo(const Indices& chosen) {
    Points a, b;
    for (const int match : chosen) {
        a.push_back(_a[match]);
        b.push_back(_b[match]);
    }
    fitSample(a, b);
}

int RANSACBase::samplesFor(double inliers) const {
    constexpr double kFailureProbability = 0.001;
    const double cleanSample = std::pow(inliers, _sampleSize);
    // With half the matches inliers and samples of 4, a clean sample has a chance of 0.0625 and
    // 107 are needed; a factor of 10 makes that 1070, which the default maximum cuts to 1000. A
    // share of 0 gives infinity, and so the maximum.
    const double needed = std::trunc(std::log(kFailureProbability) / std::log1p(-cleanSample));
    return std::fmax(std::fmin(needed * _iterationFactor, _maxIterations), 0);
}

int RANSACBase::countPlaces() const {
    const double reach = std::sqrt(threshold());
    return std::min(RobustSearch::countPlaces(_a, reach), RobustSearch::countPlaces(_b, reach));
}

bool RANSACBase::isBeyondChance() const {
    const auto error = [this](int i, int j) { return _bestError({_a[i], _b[j], _weights[i]}); };
    return RobustSearch::isBeyondChance(countPlaces(), error, errorDimensions());
}

}  // namespace Tessel
