/*
 * Factors symmetric positive definite matrices as U^T U, with LAPACK where the size is known at
 * run time and with Eigen where it is fixed at compile time. Each constructor keeps a validity
 * flag beside the factor.
 */
#include "libs/numerics/linear/Cholesky.h"

#include <Eigen/Cholesky>

#include "libs/checks/Check.h"
#include "libs/numerics/linear/RowMajorLapack.h"

Cholesky::Cholesky(const tnl_matrix& A) : m_U(A.triangularView<Eigen::Upper>()) {
    const int n = static_cast<int>(A.cols());
    // The test for a square shape comes first, since potrf would run past the buffer of a matrix
    // with too few rows.
    m_valid = A.rows() == n && (n == 0 || RowMajorLapack::potrf('U', n, m_U.data(), n) == 0) &&
              m_U.allFinite();
    QUARNEL_CHECK_AS(m_valid, "info ==0 && \"LAPACKE Cholesky fatal error\"");
}

template <int N>
FixedSizeCholesky<N>::FixedSizeCholesky(const Matrix& A) {
    const Eigen::LLT<Matrix, Eigen::Upper> factorisation(A);
    m_U = factorisation.matrixU();
    m_valid = factorisation.info() == Eigen::Success && m_U.allFinite();
    QUARNEL_CHECK_AS(m_valid, "info ==0 && \"LAPACKE FixedSizeCholesky fatal error\"");
}

template <int N>
auto FixedSizeCholesky<N>::solve(const Matrix& U, const Vector& b) -> Vector {
    QUARNEL_CHECK_AS((U.diagonal().array() != 0).all(),
                     "info == 0 && \"LAPACKE FixedSizeCholesky back-solve fatal error\"");
    const auto upper = U.template triangularView<Eigen::Upper>();
    // Solves U^T y = b, then U x = y. With U = diag(2, 1, 1), b = (4, 3, 5) gives y = (2, 3, 5)
    // and x = (1, 3, 5).
    return upper.solve(upper.transpose().solve(b));
}

template class FixedSizeCholesky<3>;
template class FixedSizeCholesky<10>;
