#include "libs/multiview/solvers/DesignMatrix.h"

#include <Eigen/Eigenvalues>
#include <array>
#include <cmath>

#include "libs/numerics/linear/SVD.h"

namespace {

using Vector9 = tnl_vector_fixed<9>;

/// The unit normal of Householder's mirror, which clears the entries of `v` after the k-th and
/// leaves those before it alone.
Vector9 MirrorFor(Vector9 v, int k) {
    v.head(k).setZero();
    v[k] += std::copysign(v.norm(), v[k]);
    return v.normalized();
}

void Reflect(Vector9& v, const Vector9& mirror) {
    v -= 2 * mirror.dot(v) * mirror;
}

}  // namespace

void DesignMatrix::add(const tnl_matrix_3x3& coefficients) {
    const Vector9 row = Vector9::Map(coefficients.data());
    if (m_count < m_rows.rows()) {
        m_rows.row(m_count) = row;
    } else {
        m_normal.noalias() += row * row.transpose();
    }
    ++m_count;
}

tnl_matrix_3x3 DesignMatrix::nullVector() const {
    tnl_matrix_3x3 X = tnl_not_a_number<tnl_matrix_3x3>();
    if (m_count < 9) {
        nullSpace({&X, 1});
        return X;
    }
    const Eigen::Matrix<double, 9, 9> normal = m_normal + m_rows.transpose() * m_rows;
    if (!normal.allFinite()) return X;
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix<double, 9, 9>> solver(normal);
    Vector9::Map(X.data()) = solver.eigenvectors().col(0);
    return X;
}

void DesignMatrix::nullSpace(std::span<tnl_matrix_3x3> basis) const {
    tnl_require(m_count + basis.size() <= 9);
    // The mirrors take the equations into the first axes, so the last axes come back as solutions.
    std::array<Vector9, 9> mirrors;
    for (int k = 0; k < m_count; ++k) {
        Vector9 row = m_rows.row(k);
        for (int before = 0; before < k; ++before) Reflect(row, mirrors[before]);
        mirrors[k] = MirrorFor(row, k);
    }
    int axis = 9 - static_cast<int>(basis.size());
    for (tnl_matrix_3x3& X : basis) {
        Vector9 x = Vector9::Unit(axis++);
        for (int k = m_count - 1; k >= 0; --k) Reflect(x, mirrors[k]);
        Vector9::Map(X.data()) = x;
    }
}

tnl_matrix_3x3 WithRank2(const tnl_matrix_3x3& F) {
    const FixedSizeSVD<3, 3> svd(F);
    return svd.U().leftCols<2>() * svd.S().topRows<2>() * svd.Vt();
}
