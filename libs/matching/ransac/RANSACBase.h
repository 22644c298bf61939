#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "libs/matching/features/MatchSet.h"
#include "libs/numerics/tnl_matrix.h"

namespace Tessel {

/// Estimates a relation between two views from matches that contain outliers: it fits hypotheses
/// to minimal samples and keeps the one of least truncated squared error. The bound on a match's
/// error grows with the scale of its feature in set A.
///
/// Results hold indices into the match set. A new object always draws the same samples; a second
/// `run` continues the sequence.
class RANSACBase {
public:
    virtual ~RANSACBase() = default;

    void setMatches(std::shared_ptr<const MatchSet2View> matches) { _matches = std::move(matches); }
    void setMaxIterations(int iterations) { _maxIterations = iterations; }
    /// The standard deviation of the positions, in pixels.
    void setSigma(double sigma) { _sigma = sigma; }
    /// Runs this many times the iterations that find an all-inlier sample 999 times in 1000.
    void setIterationFactor(double factor) { _iterationFactor = factor; }

    /// False when the best relation has no more inliers than mismatches give one by chance, when
    /// those do not determine a homography, as in a line, and when there are no more matches than
    /// one sample takes. Having no match at all also goes to the assertion hook.
    bool run();

    int numInliers() const { return _inliers.size(); }
    /// Ascending.
    void getInliers(std::vector<int>& inliers) const { inliers = _inliers; }
    void getInlierMask(std::vector<bool>& mask) const;
    /// The root of the mean truncated squared error; the largest double when nothing was kept.
    double bestScore() const { return _bestScore; }
    /// The squared error below which a match was an inlier.
    double threshold() const { return _threshold; }
    int numIterations() const { return _iteration; }
    int numHypotheses() const { return _numHypotheses; }

    virtual std::string modelName() const = 0;

protected:
    /// The positions of a match in the two views.
    struct Pair {
        tnl_vector_2 a;
        tnl_vector_2 b;
        double weight;  ///< Of its squared error: one over the squared scale.
    };
    using Points = std::vector<tnl_vector_2>;

    explicit RANSACBase(int sampleSize) : _sampleSize(sampleSize) {}

    /// The chance that a mismatch whose squared error is below `times` the threshold is an inlier.
    virtual double chanceWithin(double times) const = 0;
    virtual bool isCredible() const { return isBeyondChance(); }
    bool isBeyondChance() const;
    /// Whether two in three of the matches beyond one sample agree with it.
    bool areMostInliers() const;
    std::vector<Pair> inlierPairs() const;
    /// Checks the model's own settings.
    virtual bool initialize() { return true; }
    virtual double inlierThreshold(double sigma) const = 0;
    /// Fits the hypotheses of one sample and passes each to `keepBest`.
    virtual void fitSample(const Points& a, const Points& b) = 0;

    /// Scores the hypothesis whose weighted squared error is `error(pair)`. True when it has
    /// become the best.
    template <class Error>
    bool keepBest(const Error& error);

private:
    /// Mismatches lie as densely near an inlier's place as on it; matches do not.
    static constexpr double kNear = 9;

    /// Matches that miss by up to `kNear` times as much as an inlier, and the inliers among them.
    struct Hits {
        int near = 0;
        int inliers = 0;
    };

    template <class Error>
    Hits hitsOfMismatches(const Error& error) const;
    /// The least that `_mismatches` let one expect for `chanceWithin(kNear)`.
    double chanceSeen() const;
    bool gatherPairs();
    /// From the first `pool` matches of `_permutation`.
    void drawSample(std::size_t pool, Points& a, Points& b);
    void improveBest(Points& a, Points& b);
    void updateIterationLimit();

    const int _sampleSize;
    int _maxIterations = 1000;
    double _sigma = 1.0;
    double _iterationFactor = 10.0;
    std::shared_ptr<const MatchSet2View> _matches;
    std::minstd_rand0 _random{1};

    std::vector<Pair> _pairs;
    std::vector<int> _permutation;  ///< Begins with the current sample.
    int _iterationLimit = 0;
    int _iteration = 0;
    int _numHypotheses = 0;
    double _threshold = 0;
    double _bestScore = std::numeric_limits<double>::max();
    std::vector<int> _inliers;
    int _numNear = 0;  ///< The inliers, and the matches that miss by up to `kNear` times as much.
    Hits _mismatches;  ///< Those of the best relation among points that were paired at random.
};

template <class Error>
bool RANSACBase::keepBest(const Error& error) {
    ++_numHypotheses;
    const auto others = std::span(_permutation).subspan(_sampleSize);
    const double costToBeat = others.size() * _bestScore * _bestScore;
    double cost = 0;
    for (const int match : others) {
        const double squared = error(_pairs[match]);
        cost += squared < _threshold ? squared : _threshold;
        if (cost >= costToBeat) return false;
    }
    const double score = std::sqrt(cost / others.size());
    if (!(score < _bestScore)) return false;

    _bestScore = score;
    _inliers.clear();
    _numNear = 0;
    for (int match = 0; match < std::ssize(_pairs); ++match) {
        const double squared = error(_pairs[match]);
        if (squared < _threshold) _inliers.push_back(match);
        _numNear += squared < kNear * _threshold;
    }
    _mismatches = hitsOfMismatches(error);
    return true;
}

template <class Error>
RANSACBase::Hits RANSACBase::hitsOfMismatches(const Error& error) const {
    const std::size_t size = _pairs.size();
    constexpr std::size_t kEnough = 6000;
    const std::size_t count = std::min({20 * size, size * (size - 1) / 2, kEnough});
    std::minstd_rand0 random;
    Hits hits;
    for (std::size_t i = 0; i < count; ++i) {
        const Pair& a = _pairs[random() % size];
        const Pair& b = _pairs[random() % size];
        if (&a >= &b) continue;  // Two near points would count twice.
        const double squared = error(Pair{a.a, b.b, a.weight});
        hits.near += squared < kNear * _threshold;
        hits.inliers += squared < _threshold;
    }
    return hits;
}

}  // namespace Tessel
