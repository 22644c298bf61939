/*
 * Wraps the tnl_svd decompositions so that a failure is reported as an assertion and leaves NaN
 * factors. Both classes store V transposed, so a null vector is the last row. The free functions
 * at the end take their answers from these factors.
 */
#include "libs/numerics/linear/SVD.h"

#include <Eigen/LU>

#include "libs/checks/Check.h"
#include "libs/numerics/tnl_svd.h"

namespace {

constexpr double kNotANumber = std::numeric_limits<double>::quiet_NaN();
constexpr const char* kFailed = "info == 0 && \"LAPACKE SVD fatal error\"";

}  // namespace

SVD::SVD(const tnl_matrix& A, Options)
    : m_V(tnl_matrix::Identity(A.cols(), A.cols())), m_S(std::min(A.rows(), A.cols())) {
    // V stays the identity here: a 0x4 matrix has (0, 0, 0, 1) as its last right singular vector.
    if (A.size() == 0) return;
    const tnl_svd<double> svd(A, false, true, true);
    if (svd.valid()) {
        m_V = svd.V().transpose();
        m_S = svd.W();
    } else {
        m_V.fill(kNotANumber);
        m_S.fill(kNotANumber);
    }
    QUARNEL_CHECK_AS(svd.valid(), kFailed);
}

const tnl_matrix& SVD::V() const {
    const auto V_cols_ = m_V.cols();
    QUARNEL_CHECK(V_cols_ != 0 && "V was not computed in SVD");
    return m_V;
}

tnl_vector SVD::rightSingularVector() const {
    if (!QUARNEL_CHECK_AS(m_V.cols() != 0,
                          "V_cols_ != 0 && (options & ComputeFullV) && "
                          "\"rightSingularVector : Full V was not computed in SVD\"")) {
        return {};
    }
    return m_V.row(m_V.rows() - 1);
}

template <int Rows, int Cols>
FixedSizeSVD<Rows, Cols>::FixedSizeSVD(const tnl_matrix_fixed<Rows, Cols>& A, bool computeU) {
    // Filled before anything can return, so that an early exit or an unwanted U leaves NaN rather
    // than stale memory.
    m_U.fill(kNotANumber);
    m_Vt.fill(kNotANumber);
    m_S.fill(kNotANumber);
    // Asked first, because tnl_svd_fixed would print such a matrix.
    if (!QUARNEL_CHECK_AS(A.allFinite(), kFailed)) return;
    const tnl_svd_fixed<double, Rows, Cols> svd(A, computeU);
    if (!QUARNEL_CHECK_AS(svd.valid(), kFailed)) return;
    if (computeU) m_U = svd.U();
    m_Vt = svd.V().transpose();
    m_S = svd.W();
}

template <int Rows, int Cols>
tnl_matrix_fixed<Cols, Rows> FixedSizeSVD<Rows, Cols>::pseudoInverse() const {
    // Singular values (4, 2, 0) give (0.25, 0.5, 0). U must have been computed, otherwise its NaN
    // spreads to the whole result.
    const tnl_vector_fixed<kValues> inverses =
        m_S.unaryExpr([](double s) { return s > 0x1p-26 ? 1 / s : 0.0; });
    return m_Vt.template topRows<kValues>().transpose() * inverses.asDiagonal() *
           m_U.template leftCols<kValues>().transpose();
}

template class FixedSizeSVD<2, 2>;
template class FixedSizeSVD<3, 3>;
template class FixedSizeSVD<3, 4>;
template class FixedSizeSVD<1, 4>;

tnl_vector NullVector(const tnl_matrix& A) {
    return SVD(A).rightSingularVector();
}

tnl_vector_3 LeftNullVector(const tnl_matrix_3x3& M) {
    return FixedSizeSVD<3, 3>(M).U().col(2);
}

tnl_matrix_fixed<4, 3> PlaneBasis(const tnl_vector_4& plane) {
    // The first row of Vt is parallel to the plane's vector; the other three are orthogonal to it.
    return FixedSizeSVD<1, 4>(plane.transpose(), false).Vt().bottomRows<3>().transpose();
}

tnl_matrix_3x3 NearestRotation(const FixedSizeSVD<3, 3>& svd) {
    tnl_matrix_3x3 U = svd.U();
    // A negative product means that U V^T is a reflection. Flipping the column of the smallest
    // singular value costs the least trace: for M = diag(3, 2, -1) the result is the identity,
    // with trace 4.
    if (U.determinant() * svd.Vt().determinant() < 0) U.col(2) *= -1;
    return U * svd.Vt();
}
