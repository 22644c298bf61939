#pragma once

#include <functional>
#include <limits>
#include <vector>

#include "libs/multiview/tmv_homogeneous.h"
#include "libs/numerics/tnl_random.h"

/// Seeks the model on which most of the data agree. It fits models to random samples, refits the
/// best to what agrees with it, and keeps the one of least truncated cost: an inlier costs its
/// squared error, and an outlier the threshold.
///
/// An estimator derives from it and holds the best model. It says how to fit one, and how far off
/// each of the data is.
class RobustSearch {
public:
    virtual ~RobustSearch() = default;

protected:
    using Indices = std::vector<int>;
    static constexpr double kNoCost = std::numeric_limits<double>::max();

    /// Fits models to a sample, or to more data where `refits`, and passes each to `keepBest`.
    virtual void fitTo(const Indices& chosen) = 0;
    virtual bool refits() const { return false; }
    /// How many samples to draw when such a share of the data are inliers.
    virtual int samplesFor(double inliers) const = 0;
    /// Replaces `sample` by another of all data. Each object goes on with one sequence.
    virtual void draw(Indices& sample);

    /// An inlier's squared error is below `threshold`. Finds nothing in fewer data than a sample.
    void search(int size, int sampleSize, double threshold,
                int mostModels = std::numeric_limits<int>::max());
    /// Scores the model whose squared error is `error(i)`. True when it has become the best.
    template <class Error>
    bool keepBest(const Error& error);
    void forgetBest() { m_best = {}; }
    /// Gives up on a model that has clearly too few inliers so far.
    void bailOut(bool bailOut) { m_bailOut = bailOut; }

    /// In how many places those of `points` lie that are inliers and may err by `reach`. Data that
    /// repeat another are no evidence of their own.
    int countPlaces(tmv_points_2d points, double reach) const;
    /// Whether most data agree beyond one sample, when the inliers lie in so many places.
    bool areMostInliers(int places) const;
    /// Whether mismatches would hardly agree on any model in as many places. `squaredError(i, j)`
    /// tells by how much the place of the i-th and the partner of the j-th miss the best model.
    /// That is a distance from a line or, in two `dimensions`, from a point.
    bool isBeyondChance(int places, const std::function<double(int, int)>& squaredError,
                        int dimensions) const;

    int sampleSize() const { return m_sampleSize; }
    double threshold() const { return m_threshold; }
    int numSamples() const { return m_numSamples; }
    int numModels() const { return m_numModels; }
    int numInliers() const { return m_best.count; }
    double inlierShare() const { return numInliers() > 0 ? double(numInliers()) / m_size : 0; }
    /// Ascending.
    Indices inlierList() const { return within(m_threshold); }
    std::vector<bool> inlierMask() const;
    /// Whether a fit to the inliers would only give the best model again.
    bool isFittedToInliers() const { return m_best.refitted == inlierList(); }
    double bestCost() const { return m_best.cost; }

private:
    struct Fit {
        std::vector<double> errors;  ///< Squared.
        int count = 0;               ///< Of inliers.
        double cost = kNoCost;
        Indices refitted;  ///< The data that it was refitted to, if it was.
    };

    int allPlaces(int places) const;
    bool refitTo(const Indices& chosen);
    void refitWithin(double squaredError);
    void improveBest();
    Indices within(double squaredError) const;
    bool isHopeless(int count, int scored) const;

    int m_size = 0;
    int m_sampleSize = 0;
    double m_threshold = 0;
    bool m_bailOut = false;
    tnl_index_sampler m_random;
    Indices m_pool;   ///< Begins with the last sample.
    Indices m_order;  ///< That of scoring. It is random, since outliers often lie together.
    Fit m_best, m_trial;
    int m_numSamples = 0;
    int m_numModels = 0;  ///< Without those that only improved the best.
};

template <class Error>
bool RobustSearch::keepBest(const Error& error) {
    ++m_numModels;
    m_trial.errors.resize(m_size);
    m_trial.count = 0;
    m_trial.cost = 0;
    for (int k = 0; k < m_size; ++k) {
        const int i = m_order[k];
        const double squared = m_trial.errors[i] = error(i);
        const bool isInlier = squared < m_threshold;
        m_trial.count += isInlier;
        m_trial.cost += isInlier ? squared : m_threshold;
        if (m_trial.cost >= m_best.cost || (m_bailOut && isHopeless(m_trial.count, k))) {
            return false;
        }
    }
    std::swap(m_best, m_trial);
    m_best.refitted.clear();
    return true;
}
