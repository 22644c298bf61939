/*
 * Finds a Newton step by preconditioned conjugate gradients on H s = g. tnl_pcg holds the state of
 * the iteration, and tnl_pcg_solve drives it one next() at a time until the curvature, the
 * residual, the iteration limit or a progress check ends it. The progress check evaluates the
 * quadratic model at iterations 2, 7, 12 and so on, and can hand back an earlier solution. Once
 * patience runs out, a direct solution may replace the iterated one.
 */
#include "libs/numerics/tnl_pcg.h"

#include <cmath>
#include <limits>
#include <optional>

namespace {

constexpr int kCheckInterval = 5;

/// Tells when further iterations would be wasted on the trust-region step.
class progress_check {
public:
    progress_check(tnl_hessian_impl<double>& H, const tnl_vector& g, const tnl_pcg_limits& limits)
        : _H(H), _g(g), _limits(limits), _product(g.size()) {}

    /// Takes `s` back to the last check where the model has risen since.
    bool should_stop(tnl_vector& s) {
        _H.mult(s, _product);
        const double model = 0.5 * s.dot(_product) - _g.dot(s);
        _H.block_diag_mult(s, _product);
        const double scaled_length = std::sqrt(s.dot(_product));

        // _model starts at the largest double, so the first check sees no rise, and _last is not
        // restored before it has been set.
        const double decrease = _model - model;
        const double growth = scaled_length - _scaled_length;
        _model = model;
        _scaled_length = scaled_length;

        // A converged model of a large cost wavers in its last digits, which is not a rise. Further
        // iterations may then run off along a direction that has only rounding for curvature.
        const double rounding = 1e-10 * std::abs(model);
        if (decrease < -10 * _limits.ftol - rounding) {
            s = _last;
            return true;
        }
        _last = s;

        const double length =
            _limits.metric == tnl_step_metric::euclidean ? s.norm() : scaled_length;
        // A rise within rounding gets this far and stops with the current s: at ftol = 0 and a
        // model of size 1e6, a rise of 5e-5 is inside the margin of 1e-4.
        return length > 10 * _limits.trust_radius || decrease < _limits.ftol ||
               growth < 100 * _limits.xtol;
    }

private:
    tnl_hessian_impl<double>& _H;
    const tnl_vector& _g;
    const tnl_pcg_limits& _limits;
    tnl_vector _product;
    tnl_vector _last;
    double _model = std::numeric_limits<double>::max();
    double _scaled_length = 0.0;
};

/// The solution that the iteration tends to, unless it would stop short of that for its length.
std::optional<tnl_vector> outright_solution(tnl_hessian_impl<double>& H, const tnl_vector& g,
                                            const tnl_pcg_limits& limits) {
    tnl_vector s(g.size());
    if (!H.solve(g, s)) return std::nullopt;
    tnl_vector scaled = s;
    if (limits.metric == tnl_step_metric::block_diagonal) H.block_diag_mult(s, scaled);
    // The negation refuses a length that is NaN as well.
    if (!(std::sqrt(s.dot(scaled)) <= 10 * limits.trust_radius)) return std::nullopt;
    return s;
}

}  // namespace

tnl_pcg::tnl_pcg(tnl_preconditioned_operator& H, const tnl_vector& g, double least_curvature)
    : _H(H),
      _least_curvature(least_curvature),
      _solution(tnl_vector::Zero(g.size())),
      _residual(g),
      _preconditioned(g.size()),
      _product(g.size()) {
    _H.precondition(_residual, _preconditioned);
    _direction = _preconditioned;
    _rho = _direction_length = _residual.dot(_preconditioned);
}

bool tnl_pcg::next() {
    _H.mult(_direction, _product);
    const double bending = _direction.dot(_product);
    // The negation also stops on NaN and on a zero direction, where step would divide by zero.
    if (!(bending > _least_curvature * _direction_length)) return false;

    const double step = _rho / bending;
    _solution += step * _direction;
    _residual -= step * _product;
    _H.precondition(_residual, _preconditioned);

    const double rho = _residual.dot(_preconditioned);
    const double carried = rho / _rho;
    _direction = _preconditioned + carried * _direction;
    // The cross term of p^T M p vanishes because the new residual is orthogonal to the old
    // direction, so no product with M is needed. With rho = 4, carried = 0.5 and a former length
    // of 10, this is 4 + 0.25 * 10 = 6.5.
    _direction_length = rho + carried * carried * _direction_length;
    _rho = rho;
    ++_iterations;
    return true;
}

tnl_pcg_result tnl_pcg_solve(tnl_hessian_impl<double>& H, const tnl_vector& g,
                             const tnl_pcg_limits& limits) {
    tnl_pcg pcg(H, g);
    progress_check check(H, g, limits);
    double first_residual = 0.0;
    tnl_vector s;
    while (true) {
        // The count rises by one per pass, so this is tried at most once. If it is refused, the
        // iteration goes on from where it was.
        if (pcg.iterations() == limits.patience) {
            if (auto s = outright_solution(H, g, limits)) {
                return {std::move(*s), pcg.iterations(), true};
            }
        }
        if (!pcg.next()) break;
        const double residual = pcg.residual_norm();
        if (pcg.iterations() == 1) first_residual = residual;
        if (pcg.iterations() % kCheckInterval == 2) {
            s = pcg.solution();
            if (check.should_stop(s)) return {std::move(s), pcg.iterations()};
        }
        // After the first iteration the ratio is 1. A first residual of zero makes it NaN, which
        // ends the loop here.
        if (!(residual / first_residual > limits.tolerance)) break;
        if (pcg.iterations() >= limits.max_iterations) break;
    }
    return {pcg.solution(), pcg.iterations()};
}
