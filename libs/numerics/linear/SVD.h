#pragma once

#include <algorithm>

#include "libs/numerics/tnl_matrix.h"

// A = U diag(S) V^T with S descending, for code that reports failed assertions where tnl_svd
// throws. After such a report, as for a matrix that is not finite, the factors are not a number.

/// The singular values and all right singular vectors of a matrix of any size.
class SVD {
public:
    enum Options { ComputeFullV = 1 };

    explicit SVD(const tnl_matrix& A, Options options = ComputeFullV);

    const tnl_vector& S() const { return m_S; }
    /// The transpose of V: each ROW is a right singular vector.
    const tnl_matrix& V() const;
    /// That of the smallest singular value.
    tnl_vector rightSingularVector() const;

private:
    tnl_matrix m_V;
    tnl_vector m_S;
};

/// For 2x2, 3x3, 3x4 and 1x4 matrices. Allocates nothing.
template <int Rows, int Cols>
class FixedSizeSVD {
public:
    static constexpr int kValues = std::min(Rows, Cols);

    /// Without `computeU`, U is not a number.
    explicit FixedSizeSVD(const tnl_matrix_fixed<Rows, Cols>& A, bool computeU = true);

    const tnl_matrix_fixed<Rows, Rows>& U() const { return m_U; }
    const tnl_matrix_fixed<Cols, Cols>& Vt() const { return m_Vt; }
    double singularValue(int i) const { return m_S[i]; }
    tnl_matrix_fixed<kValues, kValues> S() const { return m_S.asDiagonal(); }

    tnl_vector_fixed<Cols> nullVector() const { return m_Vt.row(Cols - 1); }
    /// Singular values up to 2^-26 count as zero, whatever the largest is.
    tnl_matrix_fixed<Cols, Rows> pseudoInverse() const;

private:
    tnl_matrix_fixed<Rows, Rows> m_U;
    tnl_matrix_fixed<Cols, Cols> m_Vt;
    tnl_vector_fixed<kValues> m_S;
};

/// The unit x that minimises |A x|.
tnl_vector NullVector(const tnl_matrix& A);
/// The unit y that minimises |y^T M|.
tnl_vector_3 LeftNullVector(const tnl_matrix_3x3& M);
/// Orthonormal columns that span the homogeneous points of `plane`.
tnl_matrix_fixed<4, 3> PlaneBasis(const tnl_vector_4& plane);
/// The rotation R that maximises trace(R^T M), from the decomposition of M.
tnl_matrix_3x3 NearestRotation(const FixedSizeSVD<3, 3>& svd);
