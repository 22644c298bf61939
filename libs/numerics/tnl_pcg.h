#pragma once

#include "libs/numerics/tnl_cost_function.h"

/// Preconditioned conjugate gradients on H s = g, from s = 0, one iteration at a time.
class tnl_pcg {
public:
    /// `H` is borrowed.
    tnl_pcg(tnl_preconditioned_operator& H, const tnl_vector& g, double least_curvature = 1e-6);

    /// Improves the solution. False, and final, when the direction p has no usable curvature:
    /// p^T H p is at most the least curvature times p^T M p. Where M resembles H, that is the same
    /// in all units.
    bool next();

    const tnl_vector& solution() const { return _solution; }
    int iterations() const { return _iterations; }
    /// The length of the preconditioned residual.
    double residual_norm() const { return _preconditioned.norm(); }

private:
    tnl_preconditioned_operator& _H;
    double _least_curvature;
    tnl_vector _solution;
    tnl_vector _residual;
    tnl_vector _preconditioned;
    tnl_vector _direction;
    tnl_vector _product;
    double _rho;
    double _direction_length;  ///< p^T M p.
    int _iterations = 0;
};

/// How the length of a step p is measured.
enum class tnl_step_metric {
    euclidean,
    block_diagonal,  ///< sqrt(p^T D p), with D the block diagonal of the Hessian.
};

/// When an inexact Newton direction is good enough.
struct tnl_pcg_limits {
    double tolerance;  ///< Of the residual, relative to that after the first iteration.
    int max_iterations;
    double ftol;  ///< The least decrease of the model between two progress checks.
    double xtol;  ///< A hundredth of the least growth of the solution between them.
    double trust_radius;
    tnl_step_metric metric = tnl_step_metric::euclidean;
    /// After this many iterations the Hessian is asked to solve outright; -1 for never.
    int patience = -1;
};

struct tnl_pcg_result {
    tnl_vector solution;
    int iterations;
    bool solved_outright = false;
};

/// Solves H s = g within the limits, and no further than to where the quadratic model rises.
tnl_pcg_result tnl_pcg_solve(tnl_hessian_impl<double>& H, const tnl_vector& g,
                             const tnl_pcg_limits& limits);
