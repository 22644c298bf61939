#include "libs/matching/ransac/RANSACBase.h"

#include <algorithm>
#include <numeric>

#include "libs/checks/Check.h"

namespace Tessel {

namespace {

/// The accepted chance of never drawing a sample of inliers alone.
constexpr double kFailureProbability = 0.001;

}  // namespace

bool RANSACBase::run() {
    m_bestScore = std::numeric_limits<double>::max();
    m_inliers.clear();
    m_iteration = m_numHypotheses = 0;
    if (!gatherPairs() || !initialize() || std::ssize(m_pairs) <= m_sampleSize) return false;

    m_threshold = inlierThreshold(m_sigma);
    m_permutation.resize(m_pairs.size());
    std::iota(m_permutation.begin(), m_permutation.end(), 0);
    Points a(m_sampleSize), b(m_sampleSize);
    for (m_iterationLimit = m_maxIterations; m_iteration < m_iterationLimit; ++m_iteration) {
        drawSample(a, b);
        fitSample(a, b);
        updateIterationLimit();
    }
    return !m_inliers.empty();
}

void RANSACBase::getInlierMask(std::vector<bool>& mask) const {
    mask.assign(m_pairs.size(), false);
    for (const int match : m_inliers) mask[match] = true;
}

bool RANSACBase::gatherPairs() {
    m_pairs.clear();
    const int count = m_matches ? m_matches->numMatches() : 0;
    QUARNEL_CHECK_AS(count != 0, "m_numPutativeMatches != 0");
    if (!QUARNEL_CHECK_AS(m_matches && m_matches->featuresA() && m_matches->featuresB(),
                          "m_matches")) {
        return false;
    }
    m_pairs.reserve(count);
    for (int i = 0; i < count; ++i) {
        const FeaturePoint& a = m_matches->featuresA()->feature(m_matches->match(i).idxA);
        const FeaturePoint& b = m_matches->featuresB()->feature(m_matches->match(i).idxB);
        m_pairs.push_back({{a.x, a.y}, {b.x, b.y}, 1 / (double{a.scale} * a.scale)});
    }
    return true;
}

// A partial Fisher-Yates shuffle, which goes on from the previous arrangement.
void RANSACBase::drawSample(Points& a, Points& b) {
    for (int i = 0; i < m_sampleSize; ++i) {
        const std::size_t chosen = i + (m_random() - 1) % (m_permutation.size() - i);
        std::swap(m_permutation[i], m_permutation[chosen]);
        a[i] = m_pairs[m_permutation[i]].a;
        b[i] = m_pairs[m_permutation[i]].b;
    }
}

void RANSACBase::updateIterationLimit() {
    const int total = m_pairs.size();
    double limit = m_maxIterations;
    if (numInliers() == total) {
        limit = 0;
    } else if (numInliers() >= std::max(total / 10, 1)) {
        const double cleanSample = std::pow(double(numInliers()) / total, m_sampleSize);
        const double needed = std::log(kFailureProbability) / std::log1p(-cleanSample);
        limit = std::min(limit, std::trunc(needed));
    }
    m_iterationLimit = std::fmax(std::fmin(limit * m_iterationFactor, m_maxIterations), 0);
}

}  // namespace Tessel
