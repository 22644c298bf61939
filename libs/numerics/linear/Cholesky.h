#pragma once

#include "libs/numerics/tnl_matrix.h"

// A = U^T U for a symmetric positive definite A, of which the upper triangle is read. Any other
// matrix is reported as a failed assertion, and leaves a factor that is not `valid()`.

class Cholesky {
public:
    explicit Cholesky(const tnl_matrix& A);

    bool valid() const { return m_valid; }
    /// Zero below the diagonal.
    const tnl_matrix& U() const { return m_U; }

private:
    tnl_matrix m_U;
    bool m_valid;
};

/// For N = 3 and 10. Allocates nothing.
template <int N>
class FixedSizeCholesky {
public:
    using Matrix = tnl_matrix_fixed<N, N>;
    using Vector = tnl_vector_fixed<N>;

    explicit FixedSizeCholesky(const Matrix& A);

    bool valid() const { return m_valid; }
    const Matrix& U() const { return m_U; }

    /// x with U^T U x = b. A zero on U's diagonal is reported.
    static Vector solve(const Matrix& U, const Vector& b);

private:
    Matrix m_U;
    bool m_valid;
};
