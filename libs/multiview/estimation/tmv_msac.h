#pragma once

#include <functional>
#include <limits>
#include <vector>

#include "libs/multiview/tmv_homogeneous.h"

/// How many samples of `s` hold one free of outliers with probability `p`, when the fraction `w` of
/// the data are inliers. At most 10000.
int tmv_msac_required_iterations(double w, int s, double p);

/// Robust estimation by random sampling, with Torr and Zisserman's truncated cost: an inlier costs
/// its error and an outlier the threshold. Equal input gives equal results, on any thread.
/// Built for tnl_matrix_3x3.
template <class Model>
class tmv_msac {
public:
    static constexpr double kNoScore = std::numeric_limits<double>::max();

    virtual ~tmv_msac() = default;

    /// A squared distance. An inlier's error is strictly below it, so it must be set.
    void set_threshold(double threshold) { _threshold = threshold; }
    void set_confidence(double confidence) { _confidence = confidence; }
    /// Fits each new best model again to all its inliers, for as long as that lowers the score. Of
    /// the last, it leaves out the inliers that agree by chance alone.
    void set_refine(bool refine_inliers) { _refine_inliers = refine_inliers; }
    /// Gives up on a candidate that has clearly too few inliers so far.
    void set_bail_out(bool bail_out) { _bail_out = bail_out; }

    /// Fits at most 3000 samples; as many again that lie apart, where most of the data lie in few
    /// parts of the picture; and as many of the data that the best model misses, where those are
    /// most. None of `inliers` is set when no model is found, as when no more correspondences agree
    /// on any than mismatches do by chance, or when a homography holds only in a part of the
    /// picture, such as the road where most of them lie.
    void run();

    /// The identity when none was found.
    const Model& model() const { return _best.model; }
    const std::vector<bool>& inliers() const { return _best.mask; }
    int inlier_count() const { return _best.count; }
    double inlier_fraction() const {
        return _best.count > 0 ? static_cast<double>(_best.count) / _best.mask.size() : 0;
    }
    double best_score() const { return _best.score; }
    /// The samples that were fitted.
    int iterations() const { return _iterations; }

protected:
    struct evaluation {
        Model model = Model::Identity();
        std::vector<bool> mask;
        int count = 0;
        int evaluated = 0;
        double score = kNoScore;  ///< Also when scoring stopped early.
    };

    virtual int sample_size() const = 0;
    virtual int data_size() const = 0;
    /// Where each of the data lies in the picture.
    virtual tmv_points_2d places() const = 0;
    /// Replaces `models` by the candidates through the sample, if it can be right.
    virtual void fit(const std::vector<int>& sample, std::vector<Model>& models) = 0;
    virtual void score(const Model& candidate, evaluation& result) const = 0;
    /// Leaves `model` alone when the inliers do not determine one.
    virtual void refine(const std::vector<bool>& mask, Model& model) = 0;
    /// Judges inliers without what they do to the model themselves. False when that changes none.
    virtual bool settle(std::vector<bool>& mask, const Model& model) const = 0;
    /// Takes out the inliers that agree by chance alone. False when there are none.
    virtual bool leave_strays(std::vector<bool>& mask, const Model& model) const = 0;
    /// Whether mismatches fit the model about as well as its inliers, which then say nothing.
    virtual bool is_vacuous(const evaluation& result, const Model& model) = 0;
    /// Whether the best of `tries` models is more than mismatches give by chance.
    virtual bool is_credible(const evaluation& best, const Model& model, double tries) = 0;

    /// What `score` does, given the candidate's `error(i)`. Stops once the best cannot be beaten.
    template <class Error>
    void accumulate(const Error& error, evaluation& result) const;

    double threshold() const { return _threshold; }
    /// A random one of the data.
    const std::vector<int>& order() const { return _order; }

private:
    using sampler = std::function<void(std::vector<int>& sample)>;

    double search(const sampler& draw, int most);
    double search_others();
    bool try_sample(const std::vector<int>& sample);
    void refine_best();
    void widen_best();
    bool refit_best(const std::vector<bool>& mask);
    std::vector<bool> find_near();
    void improve_best();
    void settle_best();
    void drop_strays();
    bool accept_if_better(const Model& candidate);
    bool should_abandon(double sum, int count, int i, int n) const;

    double _threshold = 0;
    double _confidence = 0.9999;
    bool _refine_inliers = false;
    bool _bail_out = false;
    int _max_iterations = 3000;

    /// That of scoring. It is random, since outliers often lie together in the data.
    std::vector<int> _order;
    evaluation _best;
    evaluation _trial;
    std::vector<Model> _candidates;
    int _iterations = 0;
};

template <class Model>
template <class Error>
void tmv_msac<Model>::accumulate(const Error& error, evaluation& result) const {
    const int n = data_size();
    result.mask.assign(n, false);
    result.count = 0;
    result.score = kNoScore;
    double sum = 0;
    int count = 0;
    for (int k = 0; k < n; ++k) {
        const int i = _order[k];
        const double e = error(i);
        const bool inlier = e < _threshold;
        sum += inlier ? e : _threshold;
        count += inlier;
        if (inlier) result.mask[i] = true;
        result.evaluated = k + 1;
        if (should_abandon(sum, count, k, n)) return;
    }
    result.count = count;
    result.score = sum;
}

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
    tmv_points_2d places() const override { return _points1; }
    void fit(const std::vector<int>& sample, std::vector<tnl_matrix_3x3>& models) override;
    void score(const tnl_matrix_3x3& candidate, evaluation& result) const override;
    void refine(const std::vector<bool>& mask, tnl_matrix_3x3& model) override;
    bool settle(std::vector<bool>& mask, const tnl_matrix_3x3& model) const override;
    bool leave_strays(std::vector<bool>& mask, const tnl_matrix_3x3& model) const override;
    bool is_vacuous(const evaluation& result, const tnl_matrix_3x3& model) override;
    bool is_credible(const evaluation& best, const tnl_matrix_3x3& model, double tries) override;

private:
    bool is_possible(const std::vector<int>& sample) const;
    double reach_of_repetitions(const std::vector<bool>& mask);
    int count_places(const std::vector<bool>& mask, double reach);
    bool are_related(const std::vector<bool>& mask);
    bool is_determined(const std::vector<bool>& mask, const tnl_matrix_3x3& model);
    bool is_supported(const std::vector<bool>& mask, const tnl_matrix_3x3& model) const;
    double chance_of_inlier(const tnl_matrix_3x3& model) const;
    void choose(int index);
    void choose(const std::vector<bool>& mask);
    void clear_chosen();
    bool fit_chosen(tnl_matrix_3x3& model);

    int _sample_size;
    linear_fit _fit;
    std::vector<tnl_vector_2> _points1, _points2;
    double _radius1 = 0, _radius2 = 0;  ///< Their RMS distances from their centres.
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
