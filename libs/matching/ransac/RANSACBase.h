#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "libs/matching/features/MatchSet.h"
#include "libs/multiview/estimation/RobustSearch.h"

namespace Tessel {

/// Estimates a relation between two views from matches that contain outliers: it fits hypotheses
/// to minimal samples and keeps the one of least truncated squared error. The bound on a match's
/// error grows with the scale of its feature in set A.
///
/// Results hold indices into the match set. A new object always draws the same samples; a second
/// `run` continues the sequence.
class RANSACBase : protected RobustSearch {
public:
    void setMatches(std::shared_ptr<const MatchSet2View> matches) { _matches = std::move(matches); }
    void setMaxIterations(int iterations) { _maxIterations = iterations; }
    /// The standard deviation of the positions, in pixels.
    void setSigma(double sigma) { _sigma = sigma; }
    /// Runs this many times the iterations that find an all-inlier sample 999 times in 1000.
    void setIterationFactor(double factor) { _iterationFactor = factor; }

    /// False when the best relation has no more inliers than mismatches give one by chance, when
    /// those do not determine a homography all over the picture, as in a line, and when there are
    /// no more matches than one sample takes. Having no match at all also goes to the assertion
    /// hook.
    bool run();
    /// The same for callers that judge the inliers themselves. False when there are none.
    bool findInliers();

    using RobustSearch::isFittedToInliers;
    using RobustSearch::numInliers;
    /// Ascending.
    void getInliers(std::vector<int>& inliers) const { inliers = inlierList(); }
    /// A flag for each match.
    void getInlierMask(std::vector<bool>& mask) const {
        mask = inlierMask();
        mask.resize(_a.size());  // There was no search of too few.
    }
    /// The root of the mean truncated squared error; the largest double when nothing was kept.
    double bestScore() const;
    /// The squared error below which a match was an inlier.
    using RobustSearch::threshold;
    int numIterations() const { return numSamples(); }
    int numHypotheses() const { return numModels(); }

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

    /// Checks the model's own settings.
    virtual bool initialize() { return true; }
    virtual double inlierThreshold(double sigma) const = 0;
    /// 1 when errors are distances from a line, and 2 from a point.
    virtual int errorDimensions() const = 0;
    /// Fits the hypotheses of one sample, or of more where `refits`, and passes each to `keepBest`.
    virtual void fitSample(const Points& a, const Points& b) = 0;
    /// Whether the best relation rests on more than chance.
    virtual bool isCredible() const { return isBeyondChance(); }

    /// Scores the hypothesis whose weighted squared error is `error(pair)`. True when it has
    /// become the best, of which a copy of `error` is kept.
    template <class Error>
    bool keepBest(const Error& error);

    int countPlaces() const;
    bool isBeyondChance() const;
    const Points& pointsA() const { return _a; }
    const Points& pointsB() const { return _b; }

private:
    bool gatherPairs();
    void fitTo(const Indices& chosen) override;
    int samplesFor(double inliers) const override;

    const int _sampleSize;
    int _maxIterations = 1000;
    double _sigma = 1.0;
    double _iterationFactor = 10.0;
    std::shared_ptr<const MatchSet2View> _matches;
    Points _a, _b;
    std::vector<double> _weights;
    std::function<double(const Pair&)> _bestError;
};

template <class Error>
bool RANSACBase::keepBest(const Error& error) {
    const auto errorOf = [&](int match) {
        return error(Pair{_a[match], _b[match], _weights[match]});
    };
    if (!RobustSearch::keepBest(errorOf)) return false;
    _bestError = error;
    return true;
}

}  // namespace Tessel
