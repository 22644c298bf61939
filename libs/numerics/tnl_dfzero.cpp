/*
 * Finds where a function crosses zero by shrinking an interval, at one evaluation per step.
 * tnl_dfzero samples both ends and hands them to narrow, which keeps `best` as the end of smaller
 * magnitude and `other` as the far end, and moves by secant_step unless progress is slow. The
 * outcome is a status code, which tnl_dfzero_message turns into text.
 */
#include "libs/numerics/tnl_dfzero.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <ostream>
#include <utility>

namespace {

constexpr int kMaxEvaluations = 500;
constexpr double kRelativeTolerance = 4.44e-16;
constexpr int kStepsBetweenAudits = 4;

// Entry i explains status i + 1, so the order must match tnl_dfzero_status.
constexpr const char* kMessages[] = {
    " B is within the requested tolerance of a zero. The interval (B,C) collapsed to the requested "
    "tolerance, the function changes sign in (B,C), and F(X) decreased in magnitude as (B,C) "
    "collapsed.",
    "F(B) = 0.  However, the interval (B,C) may not have collapsed to the requested tolerance.",
    "B may be near a singular point of F(X).  The interval (B,C) collapsed to the requested "
    "tolerance and the function changes sign in (B,C), but F(X) increased in magnitude as (B,C) "
    "collapsed, i.e.  ABS(F(B out)) .GT. MAX(ABS(F(B in)),ABS(F(C in)))",
    "No change in sign of F(X) was found although the interval (B,C) collapsed to the requested "
    "tolerance.  The user must examine this case and decide whether B is near a local minimum of "
    "F(X), or B is near a zero of even multiplicity, or neither of these.",
    "Too many (.GT. 500) function evaluations used.",
    "tol <= 0",
};

struct sample {
    double x;
    double value;
};

bool same_sign(const sample& a, const sample& b) {
    return std::signbit(a.value) == std::signbit(b.value);
}

/// The secant step from `best`: at least `tolerance` long, and at most to the midpoint.
double secant_step(const sample& best, const sample& previous, double to_midpoint,
                   double tolerance) {
    // With `best` at (1, -1) and `previous` at (2, 3) this gives -1 * -1 / 4 = 0.25. Equal values
    // divide by zero, and the infinite or NaN share then falls through to the midpoint.
    const double step = (best.x - previous.x) * best.value / (previous.value - best.value);
    if (std::abs(step) <= tolerance) return std::copysign(tolerance, to_midpoint);
    const double share = step / to_midpoint;
    return share > 0 && share < 1 ? step : to_midpoint;
}

tnl_dfzero_status narrow(tnl_dfzero_function& f, sample& best, sample& other,
                         double absolute_tolerance) {
    // Kept to tell a pole from a zero: 1/x also changes sign, but its magnitude grows as the
    // interval closes.
    const double largest_at_start = std::max(std::abs(best.value), std::abs(other.value));
    sample previous = other;
    double audited_width = std::abs(other.x - best.x);
    int steps_since_audit = 0;

    // The count starts at 2 because the caller has already evaluated both ends.
    for (int evaluations = 2;; ++evaluations) {
        if (std::abs(other.value) < std::abs(best.value)) {
            previous = best;
            std::swap(best, other);
        }
        const double to_midpoint = 0.5 * (other.x - best.x);
        const double tolerance = kRelativeTolerance * std::abs(best.x) + absolute_tolerance;
        if (std::abs(to_midpoint) <= tolerance) {
            if (same_sign(best, other)) return tnl_dfzero_no_sign_change;
            return std::abs(best.value) <= largest_at_start ? tnl_dfzero_converged
                                                            : tnl_dfzero_near_singularity;
        }
        if (best.value == 0) return tnl_dfzero_exact_zero;
        if (evaluations >= kMaxEvaluations) return tnl_dfzero_too_many_evaluations;

        // Secant steps must keep cutting the interval to an eighth; bisect while they do not.
        const bool audit = ++steps_since_audit >= kStepsBetweenAudits;
        // With an audited width of 1, a half width of 0.125 is still too slow and 0.12 passes. A
        // failed audit leaves the counter up, so the next step is audited too, and bisection goes
        // on until the interval has caught up.
        const bool too_slow = audit && 8 * std::abs(to_midpoint) >= audited_width;
        if (audit && !too_slow) {
            steps_since_audit = 0;
            audited_width = std::abs(to_midpoint);
        }
        const double x =
            best.x + (too_slow ? to_midpoint : secant_step(best, previous, to_midpoint, tolerance));
        previous = std::exchange(best, {x, f.evaluate(x)});
        // Where the ends differ in sign, the old `best` is opposite to the new one, so making it
        // the far end keeps the crossing enclosed.
        if (same_sign(best, other)) other = previous;
    }
}

}  // namespace

bool tnl_dfzero(tnl_dfzero_function& f, double& b, double& c, double tolerance, int& status) {
    // Written this way round, the test turns away NaN too.
    if (!(tolerance > 0)) {
        status = tnl_dfzero_bad_tolerance;
        return false;
    }
    sample best{b, f.evaluate(b)};
    sample other{c, f.evaluate(c)};
    status = narrow(f, best, other, tolerance);
    b = best.x;
    c = other.x;
    return status == tnl_dfzero_converged;
}

std::ostream& tnl_dfzero_message(std::ostream& stream, int status) {
    const bool known = status >= 1 && status <= std::ssize(kMessages);
    return stream << (known ? kMessages[status - 1] : "Invalid status code!") << std::endl;
}
