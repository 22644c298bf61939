#pragma once

#include <iosfwd>

/// A real function of one variable.
struct tnl_dfzero_function {
    virtual ~tnl_dfzero_function() = default;
    virtual double evaluate(double x) = 0;
};

enum tnl_dfzero_status : int {
    tnl_dfzero_converged = 1,
    tnl_dfzero_exact_zero = 2,
    tnl_dfzero_near_singularity = 3,
    tnl_dfzero_no_sign_change = 4,
    tnl_dfzero_too_many_evaluations = 5,
    tnl_dfzero_bad_tolerance = 6,
};

/// Narrows the interval between `b` and `c` to within `tolerance` of a zero of `f`, by secant steps
/// guarded by bisection (Dekker's method). `b` ends as the better estimate.
/// True only for tnl_dfzero_converged. Re-entrant.
bool tnl_dfzero(tnl_dfzero_function& f, double& b, double& c, double tolerance, int& status);

/// Writes a line that explains `status`.
std::ostream& tnl_dfzero_message(std::ostream& stream, int status);
