#pragma once

#include <iosfwd>

#include "libs/numerics/tnl_implicit_matrix.h"

/// Minimises |A x - b|^2 + |damping x|^2 for a matrix-free A, by LSQR (Paige and Saunders, ACM TOMS
/// 8, 1982).
class tnl_lsqr {
public:
    /// Throws tnl_exception unless `b` has an entry for each row.
    tnl_lsqr(tnl_implicit_matrix<double> A, tnl_vector b);

    /// Sizes `x`, iterates from zero, and gives the `return_code`. Throws tnl_exception on meeting
    /// a number that is not finite.
    int minimize(tnl_vector& x);

    /// Whether A x = b seems to have an exact solution.
    bool is_compatible() const { return return_code == 0 || return_code == 1 || return_code == 4; }
    /// These describe the outcome in words.
    static void translate_return_code(std::ostream& stream, int code);
    void diagnose_outcome(std::ostream& stream) const;

    // Settings. With tolerances of 0 it goes on to the precision of the machine.
    int max_iterations;  ///< At first, four for each column.
    double atol = 0;     ///< The relative error of A.
    double btol = 0;     ///< That of b.
    double damping = 0;

    // The last solve. The norms and the condition number are estimates.
    int iterations = 0;
    double residual_norm = 0;
    double solution_norm = 0;
    double condition_number = 0;
    int return_code = -1;

private:
    /// Mode 1 adds A x to y; any other adds A^T y to x.
    void aprod(int mode, tnl_vector& x, tnl_vector& y);
    /// The return code, or -1 to go on.
    int verdict(double A_norm, double b_norm, double gradient_norm) const;

    tnl_implicit_matrix<double> _A;
    tnl_vector _b;
    tnl_vector _product;
    tnl_vector _transposed_product;
};
