#include "libs/multiview/estimation/RobustSearch.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numeric>

#include "libs/multiview/estimation/Chance.h"

void RobustSearch::search(int size, int sampleSize, double threshold, int mostModels) {
    m_size = size;
    m_sampleSize = sampleSize;
    m_threshold = threshold;
    m_best = {};
    m_numSamples = m_numModels = 0;
    if (size < sampleSize) return;
    m_pool.resize(size);
    std::iota(m_pool.begin(), m_pool.end(), 0);
    m_order = m_pool;
    tnl_index_sampler().shuffle_front(m_order, size);

    Indices sample;
    for (int limit = samplesFor(0); m_numSamples < limit && m_numModels < mostModels;
         ++m_numSamples) {
        const double cost = bestCost();
        draw(sample);
        fitTo(sample);
        if (!(bestCost() < cost)) continue;
        refitWithin(m_threshold);
        limit = samplesFor(inlierShare());
    }
    // A sample's errors grow away from it. Fits to its inliers find most of the data that it leaves
    // out, and one to all that are near finds the rest.
    constexpr double kNearMiss = 9;
    refitWithin(kNearMiss * m_threshold);
    improveBest();
}

void RobustSearch::draw(Indices& sample) {
    m_random.shuffle_front(m_pool, m_sampleSize);
    sample.assign(m_pool.begin(), m_pool.begin() + m_sampleSize);
}

/// True when that gives a better model.
bool RobustSearch::refitTo(const Indices& chosen) {
    const double cost = bestCost();
    const int searched = m_numModels;
    fitTo(chosen);
    m_numModels = searched;
    if (!(bestCost() < cost)) return false;
    m_best.refitted = chosen;
    return true;
}

/// Fits to the data below `squaredError`, and for as long as that is better to the inliers.
void RobustSearch::refitWithin(double squaredError) {
    constexpr int kMostRefits = 10;
    for (int i = 0; refits() && i < kMostRefits; ++i) {
        const Indices near = within(squaredError);
        if (std::ssize(near) <= m_sampleSize || near == m_best.refitted || !refitTo(near)) return;
        squaredError = m_threshold;
    }
}

// Among many mismatches, the best sample may hold one that all but fits. Its inliers are mostly
// matches, and samples of those come closer to the truth.
void RobustSearch::improveBest() {
    constexpr int kImprovements = 50;
    tnl_index_sampler random;
    for (int i = 0; i < kImprovements; ++i) {
        if (numInliers() <= m_sampleSize || 2 * numInliers() > m_size) return;
        Indices sample = inlierList();
        random.shuffle_front(sample, m_sampleSize);
        sample.resize(m_sampleSize);
        if (refitTo(sample)) refitWithin(m_threshold);
    }
}

/// In how many places all data lie, if they repeat one another as the inliers do.
int RobustSearch::allPlaces(int places) const {
    return static_cast<int>(std::int64_t{places} * m_size / std::max(numInliers(), 1));
}

bool RobustSearch::areMostInliers(int places) const {
    const int hits = places - m_sampleSize;
    return hits > 0 && 2 * hits >= allPlaces(places) - m_sampleSize;
}

// Any sample has its model, and chance adds some data, the more the longer the lists.
bool RobustSearch::isBeyondChance(int places, const std::function<double(int, int)>& squaredError,
                                  int dimensions) const {
    const int hits = places - m_sampleSize, others = allPlaces(places) - m_sampleSize;
    if (hits <= 0) return false;
    // Short lists have few samples, which come again and again.
    double samples = 1;
    for (int i = 0; i < m_sampleSize; ++i) samples *= static_cast<double>(m_size - i) / (i + 1);
    const double tries = std::min<double>(m_numModels, samples);
    // Looking at many pairs takes long. Few will do where as many hits would stand even if one
    // mismatch in five agreed by chance.
    constexpr double kHighChance = 0.2;
    constexpr int kFewPairs = 1000, kManyPairs = 6000;
    const int pairs = IsBeyondChance(hits, others, kHighChance, tries) ? kFewPairs : kManyPairs;
    const double chance = ChanceOfMismatch(m_size, squaredError, m_threshold, dimensions, pairs);
    return IsBeyondChance(hits, others, chance, tries);
}

// Errors may be as large as what is seen, as those of positions by satellite, which still lie in
// places of their own.
int RobustSearch::countPlaces(tmv_points_2d points, double reach) const {
    constexpr double kPartOfView = 0.05;
    std::vector<tnl_vector_2> chosen;
    for (const int i : inlierList()) chosen.push_back(points[i]);
    return CountPlaces(chosen, std::min(reach, kPartOfView * tmv_spread_of(chosen).radius));
}

std::vector<bool> RobustSearch::inlierMask() const {
    std::vector<bool> mask(m_size);
    for (const int i : inlierList()) mask[i] = true;
    return mask;
}

RobustSearch::Indices RobustSearch::within(double squaredError) const {
    Indices near;
    for (int i = 0; i < std::ssize(m_best.errors); ++i) {
        if (m_best.errors[i] < squaredError) near.push_back(i);
    }
    return near;
}

// Capel's test: the best model's count so far would be hypergeometric.
bool RobustSearch::isHopeless(int count, int scored) const {
    if (scored % 10 != 0 || scored < 30 || inlierShare() <= 0.2) return false;
    constexpr double kDeviations = 2.37;
    const double w = std::min(inlierShare(), 0.95);
    const double deviation = std::sqrt(scored * w * (1 - w) * (m_size - scored) / (m_size - 1));
    return count < static_cast<int>(scored * w - kDeviations * deviation);
}
