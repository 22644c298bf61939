/*
 * Computes singular value decompositions with LAPACK's gesvd, in a dynamic and a fixed-size form.
 * Both constructors hand LAPACK a column-major copy of M, since it overwrites its input, and skip
 * the call when an entry is not finite. A shared helper then cuts off small singular values and
 * settles threshold and rank. The pseudo-inverse, the recomposition and the solvers reach the
 * factors through `U()` and `V()`, so they throw after a failure.
 */
#include "libs/numerics/tnl_svd.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iomanip>
#include <iostream>
#include <span>
#include <sstream>
#include <vector>

#include "libs/checks/tnl_diagnostic_stream.h"
#include "libs/numerics/tnl_lapack.h"

namespace {

// LAPACK's code for a bad fifth argument, the matrix. It may not return from a non-finite one.
constexpr int kNotFinite = -5;

// The text is built in a stream of its own, so that neither the locale nor the number format of
// `stream` matters or changes. Zeros print as a bare 0, which makes them stand out from tiny
// values.
void print_matrix(std::ostream& stream, tnl_const_matrix_view M) {
    std::ostringstream text;
    text.imbue(std::locale::classic());
    text << "M = [ ...\n" << std::fixed;
    for (Eigen::Index row = 0; row < M.rows(); ++row) {
        for (const double value : M.row(row)) {
            text << std::setw(16) << std::setprecision(value == 0 ? 0 : 13) << value << ' ';
        }
        text << (row + 1 == M.rows() ? " ]\n" : "\n");
    }
    stream << text.str();
}

struct truncation {
    double threshold;
    int rank;
};

// Relies on W descending, so that its front is the largest value. For W = {50, 2, 0.01} and a
// tolerance of -0.001, the threshold is 0.05, W becomes {50, 2, 0} and the rank is 2. A relative
// tolerance needs a valid W to refer to.
truncation zero_small_values(std::span<double> W, double tolerance, bool valid) {
    tnl_require(valid || tolerance >= 0);
    truncation result{tolerance >= 0 ? tolerance : -tolerance * std::abs(W.front()), 0};
    for (double& w : W) {
        w = std::abs(w) > result.threshold ? std::abs(w) : 0.0;
        result.rank += w != 0;
    }
    return result;
}

}  // namespace

template <class T>
tnl_svd<T>::tnl_svd(const matrix& M, T tolerance)
    : tnl_svd(M, true, true, M.rows() < M.cols(), tolerance) {}

template <class T>
tnl_svd<T>::tnl_svd(const matrix& M, bool want_u, bool want_v, bool full, T tolerance) {
    tnl_require(M.size() > 0);
    const int m = static_cast<int>(M.rows());
    const int n = static_cast<int>(M.cols());
    const int least = std::min(m, n);
    const auto job = [full](bool wanted) { return !wanted ? 'N' : full ? 'A' : 'S'; };

    // LAPACK's column-major V^T has the layout of our row-major V.
    Eigen::MatrixX<T> A = M;
    // A factor that is not wanted has no columns, hence size 0, which is how `U()` and `V()`
    // recognise it.
    Eigen::MatrixX<T> U(m, !want_u ? 0 : full ? m : least);
    _V.resize(n, !want_v ? 0 : full ? n : least);
    _W.setZero(least);
    // The least workspace that gesvd accepts: for 10x3, max(9 + 10, 15) = 19 values.
    std::vector<T> work(std::max(3 * least + std::max(m, n), 5 * least));
    int info = kNotFinite;
    if (M.allFinite()) {
        // The leading dimension of V^T must be at least 1, even when V has no columns.
        tnl_lapack<T>::gesvd(job(want_u), job(want_v), m, n, A.data(), m, _W.data(), U.data(), m,
                             _V.data(), std::max<int>(_V.cols(), 1), work.data(),
                             static_cast<int>(work.size()), &info);
    }
    _valid = info == 0;
    if (_valid) {
        _U = U;
    } else {
        print_matrix(tnl_diagnostic_stream(), M);
    }

    const truncation kept = zero_small_values({_W.data(), _W.data() + least}, tolerance, _valid);
    _last_tolerance = kept.threshold;
    _rank = kept.rank;
    // A zero here drops its direction from `solve`, where a division would give infinity.
    _Winverse = _W.unaryExpr([](T w) { return w > 0 ? 1 / w : T{0}; });
}

template <class T>
auto tnl_svd<T>::U() const -> const matrix& {
    tnl_require(_valid && _U.size() > 0);
    return _U;
}

template <class T>
auto tnl_svd<T>::V() const -> const matrix& {
    tnl_require(_valid && _V.size() > 0);
    return _V;
}

// The first r columns belong to the largest singular values. A limit above the rank, such as
// `kAll`, is cut to it, so no dropped value takes part.
template <class T>
auto tnl_svd<T>::pinverse(int rank_limit) const -> matrix {
    const int r = std::clamp(rank_limit, 0, _rank);
    const matrix scaled = V().leftCols(r) * _Winverse.head(r).asDiagonal();
    return scaled.lazyProduct(U().leftCols(r).transpose());
}

template <class T>
auto tnl_svd<T>::recompose(int rank_limit) const -> matrix {
    const int r = std::clamp(rank_limit, 0, _rank);
    const matrix scaled = U().leftCols(r) * _W.head(r).asDiagonal();
    return scaled.lazyProduct(V().leftCols(r).transpose());
}

// Full factors can have more columns than W has entries; those extra ones are left out.
template <class T>
auto tnl_svd<T>::solve(const vector& y) const -> vector {
    tnl_require(y.size() == U().rows());
    const vector projected = U().leftCols(_W.size()).transpose() * y;
    return V().leftCols(_W.size()) * projected.cwiseProduct(_Winverse);
}

// `y` must hold as many values as M has rows, and `x` have room for as many as it has columns.
template <class T>
void tnl_svd<T>::solve(const T* y, T* x) const {
    std::ranges::copy(solve(vector::Map(y, U().rows())), x);
}

template <class T, int N, int Cols>
tnl_svd_fixed<T, N, Cols>::tnl_svd_fixed(const matrix& M, bool want_u, bool want_v, T tolerance) {
    Eigen::Matrix<T, N, Cols> A = M;
    Eigen::Matrix<T, N, N> U;
    right_matrix V;
    // Enough for each shape, as 3 min + max is at most 4 max: 3x4 needs 15 and gets 20.
    std::array<T, 5 * std::max(N, Cols)> work;
    int info = kNotFinite;
    if (M.allFinite()) {
        tnl_lapack<T>::gesvd(want_u ? 'A' : 'N', want_v ? 'A' : 'N', N, Cols, A.data(), N,
                             _W.data(), U.data(), N, V.data(), Cols, work.data(), work.size(),
                             &info);
    }
    _valid = info == 0;
    if (_valid) {
        // Filled only on success, so the accessors need no separate check of `_valid`.
        if (want_u) _U.emplace(U);
        if (want_v) _V.emplace(V);
    } else {
        std::cerr << "tnl/tnl_svd_fixed: suspicious return value (" << info << ") from SVDC\n"
                  << "tnl/tnl_svd_fixed: M is " << N << 'x' << Cols << std::endl;
        print_matrix(std::cerr, M);
    }

    const truncation kept = zero_small_values({_W.data(), std::min(N, Cols)}, tolerance, _valid);
    _last_tolerance = kept.threshold;
    _rank = kept.rank;
}

template <class T, int N, int Cols>
auto tnl_svd_fixed<T, N, Cols>::U() const -> const left_matrix& {
    tnl_require(_U.has_value());
    return *_U;
}

template <class T, int N, int Cols>
auto tnl_svd_fixed<T, N, Cols>::V() const -> const right_matrix& {
    tnl_require(_V.has_value());
    return *_V;
}

template class tnl_svd<double>;
template class tnl_svd_fixed<double, 2>;
template class tnl_svd_fixed<double, 3>;
template class tnl_svd_fixed<double, 4>;
template class tnl_svd_fixed<double, 9>;
template class tnl_svd_fixed<double, 2, 3>;
template class tnl_svd_fixed<double, 1, 4>;
template class tnl_svd_fixed<double, 3, 4>;
