#pragma once

#include <vector>

#include "libs/multiview/estimation/RobustSearch.h"
#include "libs/multiview/estimation/tmv_msac_sampler.h"

/// How many samples of `s` hold one free of outliers with probability `p`, when the fraction `w` of
/// the data are inliers. At most 10000.
int tmv_msac_required_iterations(double w, int s, double p);

/// Robust estimation by random sampling, with Torr and Zisserman's truncated cost: an inlier costs
/// its error and an outlier the threshold. Equal input gives equal results, on any thread.
/// Built for tnl_matrix_3x3.
template <class Model>
class tmv_msac : protected RobustSearch {
public:
    static constexpr double kNoScore = kNoCost;

    /// A squared distance. An inlier's error is strictly below it, so it must be set.
    void set_threshold(double threshold) { _threshold = threshold; }
    void set_confidence(double confidence) { _confidence = confidence; }
    /// Fits each new best model again to all its inliers, for as long as that lowers the score.
    void set_refine(bool refine_inliers) { _refine_inliers = refine_inliers; }
    /// Gives up on a candidate that has clearly too few inliers so far.
    void set_bail_out(bool bail_out) { bailOut(bail_out); }

    /// Fits at most 3000 samples. None of `inliers` is set when no model is found, as when no more
    /// correspondences agree on any than mismatches do by chance, or when a homography holds only
    /// in a part of the picture, such as the road where most of them lie.
    void run();

    /// The identity when none was found.
    const Model& model() const { return _model; }
    const std::vector<bool>& inliers() const { return _inliers; }
    int inlier_count() const { return numInliers(); }
    double inlier_fraction() const { return inlierShare(); }
    double best_score() const { return bestCost(); }
    /// The samples that were fitted.
    int iterations() const { return numModels(); }

protected:
    virtual int sample_size() const = 0;
    virtual int data_size() const = 0;
    /// Replaces `models` by the candidates through a sample, if it can be right, or through more.
    virtual void fit(const std::vector<int>& chosen, std::vector<Model>& models) = 0;
    /// Passes how far off each of the data is to `keepBest`.
    virtual bool score(const Model& candidate) = 0;
    /// Whether the best model is more than mismatches give by chance.
    virtual bool is_credible() const = 0;

private:
    void fitTo(const Indices& chosen) override;
    bool refits() const override { return _refine_inliers; }
    int samplesFor(double inliers) const override;
    void draw(Indices& sample) override { _sampler.draw(sample); }

    double _threshold = 0;
    double _confidence = 0.9999;
    bool _refine_inliers = false;

    tmv_msac_sampler2 _sampler{0, 0, 0};
    std::vector<Model> _candidates;
    Model _model = Model::Identity();
    std::vector<bool> _inliers;
};

/// A transform from the first points onto the second, judged by its Sampson error.
class tmv_msac_transform : public tmv_msac<tnl_matrix_3x3> {
public:
    /// Copies the lists. Unequal ones leave no correspondences. Bring them to like units first: in
    /// kilometres and pixels, say, a small move of the former makes up for any error in the latter.
    void set_correspondences(tmv_homogeneous_points points1, tmv_homogeneous_points points2);

protected:
    using linear_fit = bool (*)(tmv_homogeneous_points, tmv_homogeneous_points, tnl_matrix_3x3&);

    tmv_msac_transform(int sample_size, linear_fit fit) : _sample_size(sample_size), _fit(fit) {}

    int sample_size() const override { return _sample_size; }
    int data_size() const override { return static_cast<int>(_points1.size()); }
    void fit(const std::vector<int>& chosen, std::vector<tnl_matrix_3x3>& models) override;
    bool score(const tnl_matrix_3x3& candidate) override;
    bool is_credible() const override;

private:
    bool is_possible(const std::vector<int>& sample) const;

    int _sample_size;
    linear_fit _fit;
    std::vector<tnl_vector_2> _points1, _points2;
    std::vector<tnl_vector_3> _chosen1, _chosen2;
};

/// A homography, from samples of four.
class tmv_msac_H : public tmv_msac_transform {
public:
    tmv_msac_H();
};

/// A similarity, from samples of two. The coordinates need one unit along both axes: in parts of a
/// picture's width and height, none fits the matches of a turned picture, but for a part of them.
class tmv_msac_S : public tmv_msac_transform {
public:
    tmv_msac_S();
};
