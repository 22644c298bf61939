#pragma once

#include "libs/numerics/tnl_matrix.h"

// Eigen-decompositions A = V diag(D) V^T of symmetric matrices, of which the upper triangle is
// read. D ascends, and the eigenvectors are the columns of V. When LAPACK fails, or A is not
// finite, a line goes to the standard error stream and a constructor leaves zeros.

/// The decomposition of a matrix of any size.
template <class T>
struct tnl_symmetric_eigensystem {
    using matrix = tnl_matrix_fixed<Eigen::Dynamic, Eigen::Dynamic, T>;
    using vector = tnl_vector_fixed<Eigen::Dynamic, T>;

    /// Throws tnl_exception unless `A` is square and not empty.
    explicit tnl_symmetric_eigensystem(const matrix& A, bool divide_and_conquer = false);

    /// As the constructor, but tells of failure, which leaves `V` and `D` alone.
    static bool compute(const matrix& A, matrix& V, vector& D, bool divide_and_conquer = false);

    matrix V;
    vector D;
};

/// The decomposition of a 2x2 (float, double) or 3x3 (double) matrix. Allocates nothing.
template <class T, int N>
struct tnl_symmetric_eigensystem_fixed {
    using matrix = tnl_matrix_fixed<N, N, T>;
    using vector = tnl_vector_fixed<N, T>;

    explicit tnl_symmetric_eigensystem_fixed(const matrix& A, bool divide_and_conquer = false);

    vector get_eigenvector(int i) const { return V.col(i); }
    T get_eigenvalue(int i) const { return D[i]; }

    /// V diag(sqrt |D|) V^T. A negative eigenvalue is reported on the standard error stream.
    matrix square_root() const;

    matrix V = matrix::Zero();
    vector D = vector::Zero();
};
