#include "libs/numerics/tnl_trust_region_newton.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "libs/numerics/tnl_trust.h"

namespace {

constexpr double kNegligible = 1e-8;
/// A share of the cost below this is not worth a step.
constexpr double kSettled = 1e-8;
/// Where no step lowers the cost, a promised share below this is lost in its rounding.
constexpr double kRounding = 1e-6;
/// A cost below this share of the first one is a perfect fit but for rounding.
constexpr double kPerfect = 1e-16;
constexpr double kCurvatureStep = 1e-5;
/// How many trust radii the inner solve looks ahead.
constexpr double kOutlook = 10;
/// Tolerances above these hold anywhere, since their caller wants to stop early.
const tnl_trust_region_newton kUsual;

/// A step to subtract from the parameters, and what its model promises.
struct proposal {
    tnl_vector step;
    double length;
    double decrease;
    bool on_boundary;
};

/// The cost as a quadratic on the span of a few directions.
struct subspace_model {
    Eigen::MatrixXd basis;  ///< Orthonormal columns.
    tnl_matrix curvature;
    tnl_vector slope;

    std::optional<proposal> propose(double radius) const {
        if (!curvature.allFinite() || !slope.allFinite()) return std::nullopt;
        // The differences of a large cost can round to no curvature at all.
        if (curvature.isZero(0)) return std::nullopt;
        bool on_boundary = false;
        const tnl_vector a = tnl_trust_solve(curvature, -slope, radius, on_boundary);
        const double decrease = slope.dot(a) - 0.5 * a.dot(curvature.lazyProduct(a));
        return proposal{basis * a, a.norm(), decrease, on_boundary};
    }
};

/// The inner product by which a trust region measures its steps.
double inner_product(tnl_hessian_impl<double>& H, const tnl_vector& u, const tnl_vector& v,
                     tnl_step_metric metric) {
    if (metric == tnl_step_metric::euclidean) return u.dot(v);
    tnl_vector scaled(v.size());
    H.block_diag_mult(v, scaled);
    return u.dot(scaled);
}

/// In the block-diagonal metric, the length of the step that minimises the model of each block by
/// itself. It has the unit of the cost's root, so no constant could stand in for it.
double length_of_block_steps(tnl_hessian_impl<double>& H, const tnl_vector& g) {
    tnl_vector step(g.size());
    H.precondition(g, step);
    return std::sqrt(g.dot(step));
}

/// The model on the Newton direction `s` and the part of the gradient that is orthogonal to it.
subspace_model plane_model(tnl_hessian_impl<double>& H, const tnl_vector& g, const tnl_vector& s,
                           tnl_step_metric metric) {
    subspace_model model{Eigen::MatrixXd::Zero(g.size(), 2), tnl_matrix::Identity(2, 2),
                         tnl_vector::Zero(2)};
    if (s.isZero(0)) return model;

    const auto inner = [&](const tnl_vector& u, const tnl_vector& v) {
        return inner_product(H, u, v, metric);
    };
    const double s_length = std::sqrt(inner(s, s));
    const tnl_vector rest = g - inner(g, s) / (s_length * s_length) * s;
    const double rest_length = std::sqrt(std::max(inner(rest, rest), 0.0));
    const bool parallel = rest_length <= kNegligible * std::sqrt(std::max(inner(g, g), 0.0));
    if (!parallel) model.basis.col(0) = rest / rest_length;
    model.basis.col(1) = s / s_length;

    tnl_vector product(g.size());
    for (int j = 0; j < 2; ++j) {
        model.slope[j] = model.basis.col(j).dot(g);
        H.mult(model.basis.col(j), product);
        for (int i = 0; i <= j; ++i) {
            model.curvature(i, j) = model.curvature(j, i) = model.basis.col(i).dot(product);
        }
    }
    return model;
}

/// How far to go along a direction to measure the cost's curvature: not so far that the cost would
/// change by more than a ten-thousandth, as it does where a parameter's unit is large.
double curvature_step(double f, double length, tnl_step_metric metric) {
    if (metric == tnl_step_metric::euclidean || !(f > 0)) return kCurvatureStep;
    return std::min(kCurvatureStep, 0.01 * std::sqrt(f) / length);
}

subspace_model gradient_model(tnl_cost_function<double>& cost, const tnl_vector& x, double f,
                              tnl_hessian_impl<double>& H, const tnl_vector& g,
                              double gradient_norm, tnl_step_metric metric) {
    const tnl_vector direction = g / gradient_norm;
    const double squared_length = inner_product(H, direction, direction, metric);
    const double length = squared_length > 0 ? std::sqrt(squared_length) : 1.0;
    const double curvature =
        cost.curvature_along(x, direction, curvature_step(f, length, metric), f);
    return {direction / length, tnl_matrix::Constant(1, 1, curvature / (length * length)),
            tnl_vector::Constant(1, gradient_norm / length)};
}

/// A tie goes to the gradient.
proposal more_promising(std::optional<proposal> in_plane, std::optional<proposal> along_gradient) {
    tnl_require(in_plane || along_gradient);
    const bool plane_wins =
        !along_gradient || (in_plane && in_plane->decrease > along_gradient->decrease);
    return std::move(plane_wins ? *in_plane : *along_gradient);
}

}  // namespace

tnl_trust_region_newton::tnl_trust_region_newton(tnl_step_metric step_metric)
    : metric(step_metric) {
    if (metric == tnl_step_metric::block_diagonal) {
        pcg_tolerance = 1e-6;
        max_pcg_iterations = 250;
        pcg_patience = 12;
    }
}

bool tnl_trust_region_newton::step(tnl_cost_function<double>& cost, tnl_vector& x) {
    tnl_require(x.size() == cost.n_unknowns());
    ++newton_steps;
    tnl_vector g = tnl_vector::Zero(x.size());
    tnl_hessian<double> H;
    cost.compute_f_g_H(x, f_start, g, H);
    f = f_start;
    if (newton_steps == 1) _first_f = f;
    gradient_norm = g.blueNorm();
    step_norm = 0.0;
    // In large units a gradient is small anywhere, so that its size alone says nothing.
    const bool flat = (g.array().abs() < gtol).all();
    if (flat && (!H || g.isZero(0) || gtol > kUsual.gtol)) return finish(tnl_converged_gtol);
    tnl_require(H && g.allFinite());
    if (newton_steps == 1 && metric == tnl_step_metric::block_diagonal) {
        trust_radius = std::max(trust_radius, length_of_block_steps(*H, g));
    }

    const int patience = _solved_outright ? std::min(pcg_patience, 0) : pcg_patience;
    const double scale = std::abs(f);
    const tnl_pcg_result newton =
        tnl_pcg_solve(*H, g,
                      {pcg_tolerance, max_pcg_iterations, ftol * scale, xtol * std::sqrt(scale),
                       trust_radius, metric, patience});
    _solved_outright = newton.solved_outright;
    pcg_iterations += newton.iterations;
    const subspace_model plane = plane_model(*H, g, newton.solution, metric);
    const subspace_model line = gradient_model(cost, x, f_start, *H, g, gradient_norm, metric);

    const auto best_within = [&](double radius) {
        return more_promising(plane.propose(radius), line.propose(radius));
    };
    // At a minimum, even a step that nothing holds back promises next to nothing.
    const proposal farthest = best_within(kOutlook * trust_radius);
    const auto promises_at_most = [&](double share) {
        return (!farthest.on_boundary && farthest.decrease <= share * std::abs(f_start)) ||
               std::abs(f_start) < kPerfect * std::abs(_first_f);
    };
    const bool settled = promises_at_most(kSettled);
    if (flat && settled) return finish(tnl_converged_gtol);
    const tnl_newton_status stuck =
        promises_at_most(kRounding) ? tnl_converged_ftol : tnl_no_progress;

    while (true) {
        const proposal trial = best_within(trust_radius);
        ++tr_iterations;
        const tnl_vector moved = x - trial.step;
        double f_trial = 0.0;
        cost.compute_f(moved, f_trial);

        const bool lower = std::isfinite(f_trial) && f_trial < f_start;
        const double agreement = lower ? (f_start - f_trial) / trial.decrease : 0.0;
        if (!(agreement >= 0.25)) trust_radius = 0.25 * std::min(trust_radius, trial.length);
        if (agreement > 0) {
            if (trial.on_boundary && agreement > 0.75) trust_radius *= 2;
            x = moved;
            f = f_trial;
            step_norm = trial.step.norm();
            if (trust_radius <= kNegligible) return finish(stuck);
            return finish_if_done(trial.step, settled);
        }
        if (settled || trust_radius <= kNegligible) return finish(stuck);
    }
}

bool tnl_trust_region_newton::finish(tnl_newton_status reason) {
    status = reason;
    return true;
}

bool tnl_trust_region_newton::finish_if_done(const tnl_vector& accepted_step, bool settled) {
    if ((settled || xtol > kUsual.xtol) && accepted_step.cwiseAbs().maxCoeff() < xtol) {
        return finish(tnl_converged_xtol);
    }
    if ((settled || ftol > kUsual.ftol) && f_start - f < ftol * std::abs(f)) {
        return finish(tnl_converged_ftol);
    }
    if (newton_steps > max_iterations) return finish(tnl_max_iterations);
    return false;
}
