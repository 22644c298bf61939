/*
 * Refines a homogeneous point until its projections lie close to its observations. An adapter
 * class offers the residuals and Jacobian, optionally weighted, to a Levenberg-Marquardt solver,
 * and `minimise` guards and runs it for both overloads of tmv_backproject_optimize. The robust
 * variant calls the weighted overload repeatedly, deriving new weights from the point that the
 * previous pass left.
 */
#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

#include "libs/multiview/tmv_backproject.h"
#include "libs/numerics/least_squares/tnl_levenberg_marquardt.h"

namespace {

constexpr int kMaxReweightingPasses = 100;
// An absolute distance in the units of the scene, so it is stricter for large scenes than for
// small ones.
constexpr double kRestingDistance = 1e-6;

// Poses the problem with four unknowns and two residuals per view. It borrows the lists, which
// must outlive it. Weights multiply residuals, not their squares, so a weight of 0.5 leaves a view
// a quarter of its cost.
class backproject_function : public tnl_least_squares_function {
public:
    /// No `weights` weigh all views alike.
    backproject_function(tmv_cameras cameras, tmv_observations observations, bool cheirality,
                         std::span<const double> weights)
        : tnl_least_squares_function(4, 2 * tmv_view_count(cameras, observations)),
          _cameras(cameras),
          _observations(observations),
          _cheirality(cheirality),
          _weights(weights) {}

    int views() const { return n_residuals() / 2; }

    void f(const tnl_vector& X, tnl_vector& residuals) override {
        tmv_backproject_residuals(views(), _cheirality, X, _observations, _cameras, residuals);
        weigh(residuals);
    }

    bool df(const tnl_vector& X, Eigen::MatrixXd& jacobian) override {
        // The member buffer has the type that tmv_backproject_jacobian fills and keeps its storage
        // between calls. The weights must match those in `f`, or the solver would follow the wrong
        // slope.
        tmv_backproject_jacobian(views(), X, _cameras, _rows);
        weigh(_rows);
        jacobian = _rows;
        return true;
    }

private:
    void weigh(auto& per_view) const {
        if (_weights.empty()) return;
        for (int i = 0; i < views(); ++i) per_view.middleRows(2 * i, 2) *= _weights[i];
    }

    tmv_cameras _cameras;
    tmv_observations _observations;
    bool _cheirality;
    std::span<const double> _weights;
    tnl_matrix _rows;
};

double minimise(backproject_function function, tnl_vector_4& X, int max_evaluations) {
    if (function.views() < 2) return 0.0;
    tnl_vector point = X;
    tnl_vector residuals;
    function.f(point, residuals);
    // Residuals that are not finite skip the solver and come back as a result that is not finite.
    // Without any evaluations allowed, the result is the error of X as given.
    if (residuals.allFinite() && max_evaluations > 0) {
        tnl_levenberg_marquardt minimiser;
        minimiser.max_evaluations = max_evaluations;
        minimiser.minimize(function, point);
        X = point;
        // The solver's last trial need not be the point it settled on, so the residuals are taken
        // afresh.
        function.f(point, residuals);
    }
    // The mean runs over coordinates, not views: residuals (3, 4) and (0, 0) give sqrt(25 / 4) =
    // 2.5.
    return std::sqrt(residuals.squaredNorm() / function.n_residuals());
}

}  // namespace

double tmv_backproject_optimize(tmv_cameras cameras, tmv_observations observations, tnl_vector_4& X,
                                bool cheirality, int max_evaluations) {
    return minimise({cameras, observations, cheirality, {}}, X, max_evaluations);
}

double tmv_backproject_optimize(tmv_cameras cameras, tmv_observations observations,
                                std::span<const double> weights, tnl_vector_4& X,
                                int max_evaluations) {
    tnl_require(std::ssize(weights) >= tmv_view_count(cameras, observations));
    // The weighted problem never applies the penalty for points behind a camera.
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
            // With threshold 4, a squared distance of 1 gives 0.75, and 4 or more gives 0, as does
            // a NaN. The caller receives the weights from the start of the last pass, not from the
            // final point.
            robust_weights[i] = squared <= threshold ? 1 - squared / threshold : 0.0;
            weights[i] = prior_weights[i] * robust_weights[i];
        }
        // Fewer than two views would leave a point that starts far off where it is.
        if (std::ranges::count(robust_weights, 0.0) + 1 >= std::ssize(weights)) {
            // Reached with at most one weight above zero, such as two zeros among three views.
            // Only the working copy is replaced; robust_weights keeps its zeros.
            std::copy_n(prior_weights.begin(), n, weights.begin());
        }
        // Passes are compared after division by the last coordinate, since the free scale of X may
        // drift while the point rests.
        const tnl_vector_3 before = X.hnormalized();
        error = tmv_backproject_optimize(cameras, observations, weights, X, max_evaluations);
        // The negated test also stops the loop when the movement is NaN, as for a point at
        // infinity.
        if (!((X.hnormalized() - before).norm() >= kRestingDistance)) break;
    }
    return error;
}
