/*
 * Decomposes symmetric matrices with LAPACK's syev or syevd up to size 4, and larger ones of
 * doubles with Eigen. The dynamic and the fixed-size type both pass a column-major copy to
 * `decompose`, which overwrites it with the eigenvectors and reports failure. They take over the
 * results only on success, so that a failure leaves the earlier values, or the initial zeros, in
 * place.
 */
#include "libs/numerics/tnl_symmetric_eigensystem.h"

#include <Eigen/Eigenvalues>
#include <algorithm>
#include <array>
#include <cmath>
#include <iostream>
#include <vector>

#include "libs/numerics/tnl_lapack.h"

namespace {

constexpr int kNotFinite = -4;  // LAPACK's code for a bad fourth argument, the matrix

/// From the next size on, OpenBLAS wakes its thread pool for every column, which takes ten to a
/// thousand times as long as the work itself.
constexpr int kLargestForLapack = 4;

// The least sizes that LAPACK documents for syevd and syev: for n = 3, 37 and 8.
constexpr int work_size(int n, bool divide_and_conquer) {
    return divide_and_conquer ? 2 * n * n + 6 * n + 1 : 3 * n - 1;
}

// Used by syevd alone; 18 integers for n = 3.
constexpr int integer_work_size(int n) {
    return 5 * n + 3;
}

/// As LAPACK would: from the upper triangle, with 0 for success.
int decompose_with_eigen(int n, double* A, double* D) {
    // Eigen's solver reads the lower triangle, so the transpose puts the upper one there.
    const Eigen::SelfAdjointEigenSolver<Eigen::MatrixXd> solver(
        Eigen::MatrixXd(Eigen::MatrixXd::Map(A, n, n).transpose()));
    // The solver holds its own copy, so `A` can be overwritten. This happens on failure too, and
    // callers must then discard both arrays.
    Eigen::MatrixXd::Map(A, n, n) = solver.eigenvectors();
    tnl_vector::Map(D, n) = solver.eigenvalues();
    return solver.info() == Eigen::Success ? 0 : 1;
}

/// Replaces the column-major `A` by its eigenvectors.
template <class T>
bool decompose(int n, T* A, T* D, bool divide_and_conquer, T* work, int* integer_work) {
    int info = 0;
    // Checks the lower triangle too, so a NaN there is refused although the solvers would not read
    // it.
    if (!std::all_of(A, A + n * n, [](T value) { return std::isfinite(value); })) {
        info = kNotFinite;
    } else if (n > kLargestForLapack) {
        if constexpr (std::is_same_v<T, double>) info = decompose_with_eigen(n, A, D);
    } else if (divide_and_conquer) {
        tnl_lapack<T>::syevd('V', 'U', n, A, n, D, work, work_size(n, true), integer_work,
                             integer_work_size(n), &info);
    } else {
        tnl_lapack<T>::syev('V', 'U', n, A, n, D, work, work_size(n, false), &info);
    }
    if (info != 0) std::cerr << "tnl_symmetric_eigensystem: ierr = " << info << std::endl;
    return info == 0;
}

}  // namespace

// V and D get their sizes and zeros first, because `compute` leaves them alone when it fails.
template <class T>
tnl_symmetric_eigensystem<T>::tnl_symmetric_eigensystem(const matrix& A, bool divide_and_conquer)
    : V(matrix::Zero(A.rows(), A.cols())), D(vector::Zero(A.rows())) {
    compute(A, V, D, divide_and_conquer);
}

// `A` is copied before `V` is written, so both may be the same matrix. `V` and `D` may come in
// with any size.
template <class T>
bool tnl_symmetric_eigensystem<T>::compute(const matrix& A, matrix& V, vector& D,
                                           bool divide_and_conquer) {
    tnl_require(A.rows() > 0 && A.rows() == A.cols());
    const int n = static_cast<int>(A.rows());
    Eigen::MatrixX<T> vectors = A;
    vector values(n);
    std::vector<T> work(work_size(n, divide_and_conquer));
    std::vector<int> integer_work(integer_work_size(n));
    if (!decompose(n, vectors.data(), values.data(), divide_and_conquer, work.data(),
                   integer_work.data())) {
        return false;
    }
    // Assigns by element, which keeps the eigenvectors in columns whatever the storage order of
    // `V`.
    V = vectors;
    D = std::move(values);
    return true;
}

template <class T, int N>
tnl_symmetric_eigensystem_fixed<T, N>::tnl_symmetric_eigensystem_fixed(const matrix& A,
                                                                       bool divide_and_conquer) {
    Eigen::Matrix<T, N, N> vectors = A;
    vector values;
    // Sized for divide and conquer, the larger need, so it serves both routines: 21 against 5
    // values for N = 2.
    std::array<T, work_size(N, true)> work;
    std::array<int, integer_work_size(N)> integer_work;
    if (decompose(N, vectors.data(), values.data(), divide_and_conquer, work.data(),
                  integer_work.data())) {
        V = vectors;
        D = values;
    }
}

// An eigenvalue of -4 is reported but still counts as 4 and contributes a root of 2, so the square
// of the result is then not the original matrix.
template <class T, int N>
auto tnl_symmetric_eigensystem_fixed<T, N>::square_root() const -> matrix {
    for (int i = 0; i < N; ++i) {
        if (D[i] < 0) {
            std::cerr << "tnl/tnl_symmetric_eigensystem_fixed: square_root(): eigenvalue " << i
                      << " is negative (" << D[i] << ").\n";
        }
    }
    const matrix root = V * D.cwiseAbs().cwiseSqrt().asDiagonal() * V.transpose();
    // Rounding can make the two triangles differ slightly; mirroring the upper one makes the
    // result exactly symmetric.
    return root.template selfadjointView<Eigen::Upper>();
}

// A size above `kLargestForLapack` would take the Eigen path, which allocates.
template struct tnl_symmetric_eigensystem<double>;
template struct tnl_symmetric_eigensystem_fixed<float, 2>;
template struct tnl_symmetric_eigensystem_fixed<double, 2>;
template struct tnl_symmetric_eigensystem_fixed<double, 3>;
