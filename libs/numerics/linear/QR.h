#pragma once

#include "libs/numerics/tnl_matrix.h"

// A = Q R by Householder reflections. Failures are reported as failed assertions.

class QR {
public:
    explicit QR(const tnl_matrix& A);

    /// Upper triangular, with min(rows, columns) rows.
    const tnl_matrix& R() const { return m_R; }

    /// The least-squares solution of A x = b. Zeros, after the report, when A has fewer rows than
    /// columns, when R has a zero on its diagonal, or when `b` has the wrong length.
    tnl_vector solve(tnl_vector b) const;

private:
    int m_;
    int n_;
    tnl_matrix m_factored;
    tnl_matrix m_R;
    tnl_vector m_tau;
};

/// For N = 3 and 5. Allocates nothing.
template <int N>
class FixedSizeQR {
public:
    using Matrix = tnl_matrix_fixed<N, N>;
    using Vector = tnl_vector_fixed<N>;

    explicit FixedSizeQR(const Matrix& A);

    const Matrix& Q() const { return m_Q; }
    const Matrix& R() const { return m_R; }
    /// True when R has a zero on its diagonal.
    bool singular() const { return (m_R.diagonal().array() == 0).any(); }

    /// x with A x = b; zeros, after the report, when A is singular.
    Vector solve(const Vector& b) const;

private:
    Matrix m_Q;
    Matrix m_R;
};
