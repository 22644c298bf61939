#pragma once

#include "libs/numerics/tnl_pcg.h"

/// Why a minimisation finished.
enum tnl_newton_status : int {
    tnl_unfinished = 0,
    tnl_converged_ftol = 1,
    tnl_converged_gtol = 2,
    tnl_converged_xtol = 3,
    tnl_no_progress = 4,
    tnl_max_iterations = 5,
};

/// A trust-region minimiser that needs only products with the Hessian.
///
/// Each step weighs two small models: one on the plane of the gradient and an inexact Newton
/// direction, and one along the gradient with the curvature of the cost itself.
class tnl_trust_region_newton {
public:
    /// The block-diagonal metric starts with a tighter inner solve: 1e-6, or 250 iterations,
    /// and a `pcg_patience` of 12.
    explicit tnl_trust_region_newton(tnl_step_metric step_metric = tnl_step_metric::euclidean);

    /// One Newton iteration on `x`; true when the minimisation has finished and `status` is set.
    /// A trial whose cost is not finite is rejected. A breakdown throws tnl_exception and leaves
    /// `x` as it was.
    bool step(tnl_cost_function<double>& cost, tnl_vector& x);

    // Settings, which may change between steps. A tolerance above its default ends the minimisation
    // anywhere, another only at a minimum.
    tnl_step_metric metric;
    double ftol = 1e4 * 0x1p-52;  ///< A step that lowers the cost by a smaller share is the last.
    double gtol = 0x1p-26;        ///< Smaller entries of the gradient count as zero.
    double xtol = 0x1p-26;        ///< Smaller entries of a step count as zero.
    int max_iterations = 100;
    double pcg_tolerance = 0.1;
    int max_pcg_iterations = 100;
    /// An inner solve that takes more iterations than this is done outright where the Hessian
    /// offers that, and the next is then so from its start. -1 is never.
    int pcg_patience = -1;
    double trust_radius = 1.0;  ///< The block-diagonal metric may start with a longer one.

    // The last step.
    tnl_newton_status status = tnl_unfinished;
    double f = 0.0;
    double f_start = 0.0;
    double gradient_norm = 0.0;  ///< At its start.
    double step_norm = 0.0;

    // Totals over all steps.
    int newton_steps = 0;
    int pcg_iterations = 0;
    int tr_iterations = 0;

private:
    bool finish(tnl_newton_status reason);
    bool finish_if_done(const tnl_vector& accepted_step, bool settled);

    bool _solved_outright = false;
    double _first_f = 0.0;
};
