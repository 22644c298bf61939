#include "libs/multiview/solvers/DesignMatrix.h"

#include <array>
#include <cmath>

#include "libs/numerics/linear/SVD.h"
#include "libs/numerics/tnl_svd.h"

namespace {

using Vector9 = tnl_vector_fixed<9>;

/// The unit normal of Householder's mirror, which clears the entries of `v` after the k-th and
/// leaves those before it alone.
template <class Vector>
Vector MirrorFor(Vector v, int k) {
    v.head(k).setZero();
    v[k] += std::copysign(v.norm(), v[k]);
    return v.normalized();
}

void Reflect(auto&& v, const auto& mirror) {
    v -= 2 * mirror.dot(v) * mirror;
}

}  // namespace

void DesignMatrix::add(const tnl_matrix_3x3& coefficients) {
    if (m_count == kCapacity) triangularise();
    m_rows.row(m_count++) = Vector9::Map(coefficients.data());
}

tnl_matrix_3x3 DesignMatrix::nullVector() {
    tnl_matrix_3x3 X = tnl_not_a_number<tnl_matrix_3x3>();
    if (m_count < 9) {
        nullSpace({&X, 1});
        return X;
    }
    triangularise();
    if (!m_rows.topRows<9>().allFinite()) return X;
    const tnl_svd_fixed<double, 9> svd(m_rows.topRows<9>(), false);
    if (svd.valid()) Vector9::Map(X.data()) = svd.nullvector();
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

void DesignMatrix::triangularise() {
    m_rows.bottomRows(kCapacity - m_count).setZero();
    for (int k = 0; k < 9; ++k) {
        const auto mirror = MirrorFor<tnl_vector_fixed<kCapacity>>(m_rows.col(k), k);
        for (int column = k; column < 9; ++column) Reflect(m_rows.col(column), mirror);
    }
    m_count = 9;
}

tnl_matrix_3x3 WithRank2(const tnl_matrix_3x3& F) {
    const FixedSizeSVD<3, 3> svd(F);
    return svd.U().leftCols<2>() * svd.S().topRows<2>() * svd.Vt();
}
