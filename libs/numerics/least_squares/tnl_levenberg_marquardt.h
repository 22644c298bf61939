#pragma once

#include "libs/numerics/tnl_matrix.h"

/// Residuals whose sum of squares is to be minimised.
class tnl_least_squares_function {
public:
    tnl_least_squares_function(int n_unknowns, int n_residuals)
        : _n_unknowns(n_unknowns), _n_residuals(n_residuals) {}
    virtual ~tnl_least_squares_function() = default;

    int n_unknowns() const { return _n_unknowns; }
    int n_residuals() const { return _n_residuals; }

    /// The caller sizes `residuals`.
    virtual void f(const tnl_vector& x, tnl_vector& residuals) = 0;
    /// Their derivatives by each unknown, in columns. False where only differences can tell.
    virtual bool df(const tnl_vector& /*x*/, Eigen::MatrixXd& /*jacobian*/) { return false; }

private:
    int _n_unknowns;
    int _n_residuals;
};

/// Dense Levenberg-Marquardt minimisation. Forward differences stand in for missing derivatives.
struct tnl_levenberg_marquardt {
    /// True when a tolerance was met; `x` is the last accepted point either way. False at once for
    /// fewer residuals than unknowns, an `x` of the wrong length, or a start that is not finite.
    bool minimize(tnl_least_squares_function& function, tnl_vector& x) const;

    double ftol = 1e-10;    ///< Of the relative decrease of the cost.
    double xtol = 1e-8;     ///< Of the relative length of a step.
    double gtol = 1e-5;     ///< Of the cosine between the residuals and any column of the Jacobian.
    double epsfcn = 1e-11;  ///< The square of the relative step of the differences.
    int max_evaluations = 0;  ///< 0 for 400 times the number of unknowns.
};
