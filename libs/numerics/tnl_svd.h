#pragma once

#include <algorithm>
#include <limits>
#include <optional>

#include "libs/numerics/tnl_matrix.h"

// Singular value decompositions M = U diag(W) V^T, with W descending.
//
// Singular values at or below `tolerance` become zero; a negative tolerance is relative to the
// largest one. When LAPACK fails, or M is not finite, M is written out (to the diagnostic stream by
// `tnl_svd`, to standard error by `tnl_svd_fixed`) and the decomposition is not `valid()`: asking
// for a factor then throws tnl_exception, as does asking for one that was not computed.

/// The decomposition of a matrix of any size.
template <class T>
class tnl_svd {
public:
    using matrix = tnl_matrix_fixed<Eigen::Dynamic, Eigen::Dynamic, T>;
    using vector = tnl_vector_fixed<Eigen::Dynamic, T>;
    static constexpr int kAll = std::numeric_limits<int>::max();

    /// Full factors for a wide matrix, so that it has a null vector; otherwise economy-sized ones.
    /// Throws tnl_exception for an empty matrix.
    explicit tnl_svd(const matrix& M, T tolerance = 0);
    tnl_svd(const matrix& M, bool want_u, bool want_v, bool full, T tolerance = 0);

    bool valid() const { return _valid; }
    int rank() const { return _rank; }
    /// The absolute threshold that was applied.
    T last_tolerance() const { return _last_tolerance; }

    const matrix& U() const;
    const vector& W() const { return _W; }
    const matrix& V() const;
    /// The reciprocals of W, with zeros kept.
    const vector& Winverse() const { return _Winverse; }

    vector nullvector() const { return V().rightCols(1); }
    vector left_nullvector() const { return U().rightCols(1); }
    matrix pinverse(int rank_limit = kAll) const;
    /// The pseudo-inverse over all singular values.
    matrix inverse() const { return pinverse(); }
    matrix recompose(int rank_limit = kAll) const;

    /// The shortest least-squares solution of M x = y.
    vector solve(const vector& y) const;
    void solve(const T* y, T* x) const;

private:
    matrix _U;
    vector _W;
    vector _Winverse;
    matrix _V;
    int _rank = 0;
    T _last_tolerance = 0;
    bool _valid = false;
};

/// The decomposition, with square factors, of a 2x2, 3x3, 4x4, 9x9, 2x3, 1x4 or 3x4 matrix.
/// Allocates nothing.
template <class T, int N, int Cols = N>
class tnl_svd_fixed {
public:
    using matrix = tnl_matrix_fixed<N, Cols, T>;
    using left_matrix = tnl_matrix_fixed<N, N, T>;
    using right_matrix = tnl_matrix_fixed<Cols, Cols, T>;
    using vector = tnl_vector_fixed<std::min(N, Cols), T>;

    explicit tnl_svd_fixed(const matrix& M, bool want_u = true, bool want_v = true,
                           T tolerance = 0);

    bool valid() const { return _valid; }
    int rank() const { return _rank; }
    T last_tolerance() const { return _last_tolerance; }

    const left_matrix& U() const;
    const vector& W() const { return _W; }
    const right_matrix& V() const;

    tnl_vector_fixed<Cols, T> nullvector() const { return V().col(Cols - 1); }
    tnl_vector_fixed<N, T> left_nullvector() const { return U().col(N - 1); }

private:
    std::optional<left_matrix> _U;
    vector _W = vector::Zero();
    std::optional<right_matrix> _V;
    int _rank = 0;
    T _last_tolerance = 0;
    bool _valid = false;
};
