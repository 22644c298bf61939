#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <optional>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "libs/matching/features/MatchSet.h"
#include "libs/matching/ransac/Evidence.h"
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
    /// Runs this many times the iterations that find an all-inlier sample 999 times in 1000. Where
    /// most matches lie in few parts of the picture, there are as many more that lie apart.
    void setIterationFactor(double factor) { _iterationFactor = factor; }

    /// False when the best relation has no more inliers than mismatches give one by chance, when
    /// those do not determine a homography all over the picture, as in a line, and when there are
    /// no more matches than one sample takes. Having no match at all also goes to the assertion
    /// hook.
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
    using Pair = MatchedPoints;
    using Points = std::vector<tnl_vector_2>;

    explicit RANSACBase(int sampleSize) : _sampleSize(sampleSize) {}

    /// 1 when errors are distances from a line, and 2 from a point.
    virtual int errorDimensions() const = 0;
    virtual bool isCredible(const Evidence& evidence) const { return isBeyondChance(evidence); }
    /// In all but one of 1 / `risk` lists of mismatches.
    bool isBeyondChance(const Evidence& evidence, double risk = 0.001) const;
    /// Whether two in three of the matches beyond one sample agree with it.
    bool areMostInliers() const;
    /// How many inliers there are, on average, for each place where some lie.
    double repetition() const;
    const std::vector<Pair>& pairs() const { return _pairs; }
    std::vector<Pair> inlierPairs() const;
    /// Checks the model's own settings.
    virtual bool initialize() { return true; }
    virtual double inlierThreshold(double sigma) const = 0;
    /// Fits the hypotheses of one sample and passes each to `keepBest`.
    virtual void fitSample(const Points& a, const Points& b) = 0;
    /// Judges inliers without what they do to the relation themselves. False when that changes
    /// none.
    virtual bool settle(std::vector<bool>& /*inliers*/) const { return false; }
    /// Takes out the inliers that agree by chance alone. False when there are none.
    virtual bool leaveStrays(std::vector<bool>& /*inliers*/) const { return false; }
    /// Whether `fitSample` also takes more matches than one sample has.
    virtual bool fitsMoreThanSamples() const { return false; }
    /// The homography of a plane with many of the inliers, if matches in a plane leave the relation
    /// open.
    virtual std::optional<tnl_matrix_3x3> findPlane() const { return std::nullopt; }
    /// Prepares `other` to run on them, as this ran on all matches.
    void giveInliersTo(RANSACBase& other) const;

    /// Scores the hypothesis whose weighted squared error is `error(pair)`. True when it has
    /// become the best, of which a copy of `error` is kept.
    template <class Error>
    bool keepBest(const Error& error);

private:
    struct Sample {
        Points a, b;
    };

    bool gatherPairs();
    void startAnew();
    void search(const std::function<void(Sample&)>& draw, int most);
    void searchApart();
    void searchOthers();
    void searchBesidePlane();
    /// Completes a sample of the plane with any two of the matches beside it.
    void searchPairs(std::vector<int>& matches, const Sample& inPlane);
    /// From the first `pool` matches of `_permutation`.
    void drawSample(std::size_t pool, Sample& sample);
    /// True when that gives a new best relation.
    bool tryFit(const Sample& sample);
    void improveBest();
    void refitBest();
    /// Fits to what the best relation misses by up to `reach` thresholds, and then to ever less.
    void refitFrom(double reach);
    /// To the matches whose squared error under `_fitted`, which it replaces, is below `bound`.
    /// False when they are too few.
    bool refitWithin(double bound);
    void settleBest();
    void dropStrays();
    Sample pairsIn(const std::vector<bool>& mask) const;
    bool hasMajority() const { return 2 * numInliers() > std::ssize(_pairs); }
    int iterationsFor(double inliers) const;

    const int _sampleSize;
    int _maxIterations = 1000;
    double _sigma = 1.0;
    double _iterationFactor = 10.0;
    std::shared_ptr<const MatchSet2View> _matches;
    std::minstd_rand0 _random{1};

    std::vector<Pair> _pairs;
    std::vector<int> _permutation;  ///< Begins with the current sample.
    int _iteration = 0;
    int _numHypotheses = 0;
    double _threshold = 0;
    double _bestScore = std::numeric_limits<double>::max();
    std::vector<int> _inliers;
    Sample _bestSample;  ///< What the best relation was fitted to.
    Evidence::SquaredError _bestError;
    bool _isRefitting = false;
    Evidence::SquaredError _fitted;  ///< That of the last relation while refitting.
    std::vector<bool> _refitted;     ///< The matches of the last refit,
    Evidence::SquaredError _refit;   ///< and its squared error.
};

template <class Error>
bool RANSACBase::keepBest(const Error& error) {
    ++_numHypotheses;
    if (_isRefitting) _fitted = error;
    // A sample's own matches cost nothing, since its relation fits them.
    const double others = std::ssize(_pairs) - _sampleSize;
    const double costToBeat = others * _bestScore * _bestScore;
    double cost = 0;
    for (const int match : _permutation) {
        const double squared = error(_pairs[match]);
        cost += squared < _threshold ? squared : _threshold;
        if (cost >= costToBeat) return false;
    }
    const double score = std::sqrt(cost / others);
    if (!(score < _bestScore)) return false;

    _bestScore = score;
    _inliers.clear();
    for (int match = 0; match < std::ssize(_pairs); ++match) {
        if (error(_pairs[match]) < _threshold) _inliers.push_back(match);
    }
    _bestError = error;
    return true;
}

}  // namespace Tessel
