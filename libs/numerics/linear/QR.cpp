/*
 * Factors matrices by Householder reflections and solves linear systems with the result. The
 * run-time version keeps LAPACK's packed form, from which solve() applies Q^T without ever
 * building Q. The fixed-size version stores Q and R outright and solves with them.
 */
#include "libs/numerics/linear/QR.h"

#include <Eigen/QR>
#include <algorithm>

#include "libs/checks/Check.h"
#include "libs/numerics/linear/RowMajorLapack.h"

namespace {

constexpr int kWorkPerColumn = 64;
constexpr const char* kFactorFailed = "info == 0 && \"LAPACKE QR fatal error\"";
constexpr const char* kSolveFailed = "info == 0 && \"LAPACKE QR solve fatal error\"";

}  // namespace

QR::QR(const tnl_matrix& A)
    : m_(static_cast<int>(A.rows())),
      n_(static_cast<int>(A.cols())),
      m_factored(A),
      m_tau(std::min(m_, n_)) {
    if (A.size() > 0) {
        tnl_vector work(kWorkPerColumn * n_);
        const int info = RowMajorLapack::geqrf(m_, n_, m_factored.data(), n_, m_tau.data(),
                                               work.data(), kWorkPerColumn * n_);
        QUARNEL_CHECK_AS(info == 0, kFactorFailed);
    }
    // geqrf leaves R on and above the diagonal and the reflectors below it, so the lower part is
    // masked out. A 5x3 matrix gives a 3x3 R, a 2x3 matrix a 2x3 one.
    m_R = m_factored.topRows(m_tau.size()).triangularView<Eigen::Upper>();
}

tnl_vector QR::solve(tnl_vector b) const {
    if (!QUARNEL_CHECK(m_ != 0 && m_ >= n_ && "QR solve requires rows >= cols") ||
        !QUARNEL_CHECK(b.size() == m_) || n_ == 0) {
        return tnl_vector::Zero(n_);
    }
    tnl_vector work(kWorkPerColumn * n_);
    // Turns b into Q^T b in place, then back-substitutes through R. The && keeps trtrs from
    // running on a b that ormqr did not transform.
    const bool solved =
        RowMajorLapack::ormqr('L', 'T', m_, 1, n_, m_factored.data(), n_, m_tau.data(), b.data(), 1,
                              work.data(), kWorkPerColumn * n_) == 0 &&
        RowMajorLapack::trtrs('U', 'N', 'N', n_, 1, m_factored.data(), n_, b.data(), 1) == 0;
    // After a failure b may hold Q^T b, which must not pass for a solution.
    if (!QUARNEL_CHECK_AS(solved, kSolveFailed)) b.setZero();
    return b.head(n_);
}

template <int N>
FixedSizeQR<N>::FixedSizeQR(const Matrix& A) {
    const Eigen::HouseholderQR<Matrix> factorisation(A);
    m_Q = factorisation.householderQ();
    m_R = factorisation.matrixQR().template triangularView<Eigen::Upper>();
}

template <int N>
auto FixedSizeQR<N>::solve(const Vector& b) const -> Vector {
    if (!QUARNEL_CHECK_AS(!singular(), kSolveFailed)) return Vector::Zero();
    return m_R.template triangularView<Eigen::Upper>().solve(m_Q.transpose() * b);
}

template class FixedSizeQR<3>;
template class FixedSizeQR<5>;
