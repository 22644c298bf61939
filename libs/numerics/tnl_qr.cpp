/*
 * Factorises a matrix once and then solves least squares from the stored factors. R sits on and
 * above the diagonal of _factors, and the reflections that make up Q below it, with their scalars
 * in _scalars. solve applies the reflections to b and back-substitutes through R, and inverse
 * repeats that for each unit vector.
 */
#include "libs/numerics/tnl_qr.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "libs/numerics/tnl_lapack.h"

tnl_qr::tnl_qr(tnl_const_matrix_view A) : _factors(A), _scalars(std::min(A.rows(), A.cols())) {
    if (A.size() == 0 || !A.allFinite()) return;
    const int m = static_cast<int>(A.rows());
    const int n = static_cast<int>(A.cols());
    int info = 0;
    double wanted = 0;
    // A work size of -1 only asks LAPACK for the best size, which it puts in wanted.
    tnl_lapack_dgeqrf(m, n, _factors.data(), m, _scalars.data(), &wanted, -1, &info);
    const int size = std::max(static_cast<int>(wanted), n);
    std::vector<double> work(size);
    tnl_lapack_dgeqrf(m, n, _factors.data(), m, _scalars.data(), work.data(), size, &info);
    _valid = info == 0;
}

// A column of R is as long as that of A, and its last entry is what earlier columns cannot explain.
bool tnl_qr::has_independent_columns() const {
    // For four rows this is about 3.6e-15.
    const double rounding = 8 * std::numeric_limits<double>::epsilon() * std::sqrt(_factors.rows());
    for (Eigen::Index k = 0; k < _factors.cols(); ++k) {
        if (!(std::abs(_factors(k, k)) > rounding * _factors.col(k).head(k + 1).norm())) {
            return false;
        }
    }
    return true;
}

tnl_vector tnl_qr::solve(tnl_const_vector_view b) const {
    const int m = static_cast<int>(_factors.rows());
    const int n = static_cast<int>(_factors.cols());
    tnl_require(_valid && b.size() == m && m >= n && has_independent_columns());

    // The reflections are applied here because LAPACK's routine writes into the factors meanwhile.
    tnl_vector y = b;
    for (int k = 0; k < n; ++k) {
        const auto below = _factors.col(k).tail(m - k - 1);
        // The reflection vector has an unstored leading 1, hence the bare y[k]. With below = 0.5,
        // a scalar of 1.6 and y = (3, 2), reach is 6.4 and y becomes (-3.4, -1.2), as long as
        // before.
        const double reach = _scalars[k] * (y[k] + below.dot(y.tail(m - k - 1)));
        y[k] -= reach;
        y.tail(m - k - 1) -= reach * below;
    }
    tnl_vector x = _factors.topRows(n).triangularView<Eigen::Upper>().solve(y.head(n));
    tnl_require(x.allFinite());
    return x;
}

tnl_matrix tnl_qr::inverse() const {
    const Eigen::Index n = _factors.cols();
    tnl_require(_factors.rows() == n);
    tnl_matrix result(n, n);
    for (Eigen::Index k = 0; k < n; ++k) result.col(k) = solve(tnl_vector::Unit(n, k));
    return result;
}
