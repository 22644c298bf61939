#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <unsupported/Eigen/NonLinearOptimization>

#include "libs/multiview/tmv_backproject.h"

namespace {

constexpr int kMaxReweightingPasses = 100;
constexpr double kRestingDistance = 1e-6;

/// The residuals of a point, in the form that Eigen's minimiser calls.
struct backproject_fn {
    tmv_cameras cameras;
    tmv_observations observations;
    bool cheirality = false;
    std::span<const double> weights;  ///< Empty for none.
    tnl_matrix rows;

    int views() const { return tmv_view_count(cameras, observations); }
    int values() const { return 2 * views(); }

    void weigh(auto& per_view) const {
        if (weights.empty()) return;
        for (int i = 0; i < views(); ++i) per_view.middleRows(2 * i, 2) *= weights[i];
    }

    int operator()(const tnl_vector& X, tnl_vector& residuals) const {
        tmv_backproject_residuals(views(), cheirality, X, observations, cameras, residuals);
        weigh(residuals);
        return 0;
    }

    int df(const tnl_vector& X, Eigen::MatrixXd& jacobian) {
        tmv_backproject_jacobian(views(), X, cameras, rows);
        weigh(rows);
        jacobian = rows;
        return 0;
    }
};

double minimise(backproject_fn function, tnl_vector_4& X, int max_evaluations) {
    if (function.views() < 2) return 0.0;
    tnl_vector point = X;
    tnl_vector residuals;
    function(point, residuals);
    if (residuals.allFinite() && max_evaluations > 0) {
        Eigen::LevenbergMarquardt<backproject_fn> minimiser(function);
        minimiser.parameters.xtol = 1e-8;
        minimiser.parameters.ftol = 1e-10;
        minimiser.parameters.gtol = 1e-5;
        minimiser.parameters.maxfev = max_evaluations;
        minimiser.minimize(point);
        X = point;
        function(point, residuals);
    }
    return std::sqrt(residuals.squaredNorm() / function.values());
}

}  // namespace

double tmv_backproject_optimize(tmv_cameras cameras, tmv_observations observations, tnl_vector_4& X,
                                bool cheirality, int max_evaluations) {
    return minimise({cameras, observations, cheirality}, X, max_evaluations);
}

double tmv_backproject_optimize(tmv_cameras cameras, tmv_observations observations,
                                std::span<const double> weights, tnl_vector_4& X,
                                int max_evaluations) {
    tnl_require(std::ssize(weights) >= tmv_view_count(cameras, observations));
    return minimise({cameras, observations, false, weights}, X, max_evaluations);
}

double tmv_backproject_optimize_weighted_robust_reweighted(
    tmv_cameras cameras, tmv_observations observations, std::span<const double> prior_weights,
    tnl_vector_4& X, std::vector<double>& robust_weights, double threshold, int max_evaluations) {
    const std::size_t n = observations.size();
    tnl_require(cameras.size() == n && prior_weights.size() >= n && threshold > 0);
    robust_weights.resize(n);
    std::vector<double> weights(n);
    double error = 0;
    for (int pass = 0; pass < kMaxReweightingPasses; ++pass) {
        for (std::size_t i = 0; i < n; ++i) {
            const double squared = camera_reprojection_distance2(cameras[i], X, observations[i]);
            robust_weights[i] = squared <= threshold ? 1 - squared / threshold : 0.0;
            weights[i] = prior_weights[i] * robust_weights[i];
        }
        // Fewer than two views would leave a point that starts far off where it is.
        if (std::ranges::count(robust_weights, 0.0) + 1 >= std::ssize(weights)) {
            std::copy_n(prior_weights.begin(), n, weights.begin());
        }
        const tnl_vector_3 before = X.hnormalized();
        error = tmv_backproject_optimize(cameras, observations, weights, X, max_evaluations);
        if (!((X.hnormalized() - before).norm() >= kRestingDistance)) break;
    }
    return error;
}
