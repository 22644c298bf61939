/*
 * Solves damped least squares by LSQR, touching the matrix solely through products with it and its
 * transpose. minimize bidiagonalises A starting from b, one pair of vectors per pass, and folds
 * each new pair into x by two plane rotations, so no basis is stored. Each pass refreshes the
 * public estimates, from which verdict picks a return code, or -1 to go on. diagnose_outcome reads
 * those same fields, so it describes the latest minimize.
 */
#include "libs/numerics/tnl_lsqr.h"

#include <cmath>
#include <iterator>
#include <ostream>

namespace {

constexpr char kPrefix[] = "repositories\\LegacyLibraries\\tnl\\tnl_lsqr : ";

// The return code is the index here, so the order must match the numbers given by minimize and
// verdict.
constexpr const char* kOutcomes[] = {
    "x = 0  is the exact solution. No iterations were performed.",
    "The equations A*x = b are probably compatible.  Norm(A*x - b) is sufficiently small, given "
    "the values of ATOL and BTOL.",
    "The system A*x = b is probably not compatible.  A least-squares solution has been obtained "
    "that is sufficiently accurate, given the value of ATOL.",
    "An estimate of cond(Abar) has exceeded CONLIM.  The system A*x = b appears to be "
    "ill-conditioned.  Otherwise, there could be an error in subroutine APROD.",
    "The equations A*x = b are probably compatible.  Norm(A*x - b) is as small as seems reasonable "
    "on this machine.",
    "The system A*x = b is probably not compatible.  A least-squares solution has been obtained "
    "that is as accurate as seems reasonable on this machine.",
    "Cond(Abar) seems to be so large that there is no point in doing further iterations, given the "
    "precision of this machine. There could be an error in subroutine APROD.",
    "The iteration limit ITNLIM was reached.",
};

/// Scales `v` to unit length, unless it is zero, and returns the length that it had.
double normalise(tnl_vector& v) {
    const double length = v.norm();
    // Entries so large that their squares overflow give an infinite norm, and are refused too.
    tnl_require(std::isfinite(length));
    if (length > 0) v *= 1 / length;
    return length;
}

/// The plane rotation that turns (a, b) into (length, 0).
struct rotation {
    // For (3, 4) the length is 5, c is 0.6 and s is 0.8. Two zeros give c = 1 and s = 0 rather
    // than 0 / 0.
    rotation(double a, double b)
        : length(std::hypot(a, b)),
          c(length > 0 ? a / length : 1),
          s(length > 0 ? b / length : 0) {}

    double length;
    double c;
    double s;
};

}  // namespace

// max_iterations is declared before _A, so it reads the parameter A while that still holds the
// matrix. The work vectors read _A, as A has been moved from by then.
tnl_lsqr::tnl_lsqr(tnl_implicit_matrix<double> A, tnl_vector b)
    : max_iterations(4 * A->cols()),
      _A(std::move(A)),
      _b(std::move(b)),
      _product(_A->rows()),
      _transposed_product(_A->cols()) {
    tnl_require(_b.size() == _A->rows());
}

// Both modes add to their target, which lets minimize scale a vector by -alpha or -beta first and
// so subtract the old part in place.
void tnl_lsqr::aprod(int mode, tnl_vector& x, tnl_vector& y) {
    if (mode == 1) {
        _A->mult(x, _product);
        y += _product;
    } else {
        _A->transpose_mult(y, _transposed_product);
        x += _transposed_product;
    }
}

int tnl_lsqr::minimize(tnl_vector& x) {
    x.setZero(_A->cols());
    tnl_vector u = _b;
    tnl_vector v = x;
    const double b_norm = normalise(u);
    aprod(2, v, u);
    double alpha = normalise(v);

    iterations = 0;
    residual_norm = b_norm;
    solution_norm = condition_number = 0;
    // With b = 0 or A^T b = 0, x = 0 is already the answer. Leaving here also keeps b_norm above
    // zero for the divisions in verdict.
    return_code = b_norm == 0 ? 0 : alpha == 0 ? 2 : max_iterations <= 0 ? 7 : -1;

    tnl_vector w = v;
    double rho_bar = alpha;
    double phi_bar = b_norm;
    double A_norm = 0;
    double squared_inverse_norm = 0;
    double damped_residual = 0;
    while (return_code < 0) {
        // The next step of the bidiagonalisation.
        u *= -alpha;
        aprod(1, v, u);
        const double beta = normalise(u);
        // alpha is still that of the previous pass, so this must come before normalise(v) replaces
        // it.
        A_norm = std::hypot(A_norm, std::hypot(alpha, beta, damping));
        v *= -beta;
        aprod(2, v, u);
        alpha = normalise(v);

        // One rotation removes the damping, and one the entry below the diagonal.
        const rotation undamp(rho_bar, damping);
        damped_residual = std::hypot(damped_residual, undamp.s * phi_bar);
        const rotation lift(undamp.length, beta);
        const double phi = lift.c * undamp.c * phi_bar;
        phi_bar *= lift.s * undamp.c;
        rho_bar = -lift.c * alpha;

        squared_inverse_norm += w.squaredNorm() / (lift.length * lift.length);
        // x steps along the old w, which the next line replaces, so the two cannot be swapped.
        x += phi / lift.length * w;
        w = v - lift.s * alpha / lift.length * w;

        ++iterations;
        residual_norm = std::hypot(phi_bar, damped_residual);
        solution_norm = x.norm();
        condition_number = A_norm * std::sqrt(squared_inverse_norm);
        return_code = verdict(A_norm, b_norm, alpha * std::abs(lift.s * phi));
    }
    return return_code;
}

// With b_norm = 10, residual_norm = 0.01, A_norm = 5, solution_norm = 2 and both tolerances 1e-3,
// residual is 0.001 and explained is 1, so 0.001 <= 0.002 gives 1.
int tnl_lsqr::verdict(double A_norm, double b_norm, double gradient_norm) const {
    const double residual = residual_norm / b_norm;
    const double explained = A_norm * solution_norm / b_norm;
    const double gradient = residual_norm > 0 ? gradient_norm / (A_norm * residual_norm) : 0.0;
    if (residual <= btol + atol * explained) return 1;
    if (gradient <= atol) return 2;
    // 1 + t <= 1 holds once t is lost in rounding, near 1e-16 for a double, so tolerances of 0
    // still stop at machine precision.
    if (1 + residual / (1 + explained) <= 1) return 4;
    if (1 + gradient <= 1) return 5;
    if (1 + 1 / condition_number <= 1) return 6;
    return iterations >= max_iterations ? 7 : -1;
}

void tnl_lsqr::translate_return_code(std::ostream& stream, int code) {
    // A code of -1, as before the first minimize, counts as illegal.
    if (code >= 0 && code < std::ssize(kOutcomes)) {
        stream << kPrefix << kOutcomes[code] << std::endl;
    } else {
        stream << kPrefix << "Illegal return code : " << code << std::endl;
    }
}

void tnl_lsqr::diagnose_outcome(std::ostream& stream) const {
    translate_return_code(stream, return_code);
    stream << kPrefix << "residual norm estimate = " << residual_norm << '\n'
           << kPrefix << "result norm estimate   = " << solution_norm << '\n'
           << kPrefix << "condition no. estimate = " << condition_number << '\n'
           << kPrefix << "iterations             = " << iterations << std::endl;
}
