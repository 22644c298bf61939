#include "libs/numerics/tnl_pseudo_inverse.h"

#include <cmath>

#include "libs/numerics/tnl_symmetric_eigensystem.h"

namespace {

constexpr double kRelativeZero = 1e-12;

/// Inverts in place by Gauss-Jordan sweeps. False unless the matrix is positive definite.
template <int N>
bool invert_definite(tnl_matrix_fixed<N, N>& A) {
    for (int k = 0; k < N; ++k) {
        if (!(A(k, k) > 0)) return false;
        const double reciprocal = 1 / A(k, k);
        const tnl_vector_fixed<N> column = A.col(k);
        A.col(k).setZero();
        A(k, k) = 1;
        const tnl_matrix_fixed<1, N> row = reciprocal * A.row(k);
        A.noalias() -= column * row;
        A.row(k) = row;
    }
    return true;
}

/// Several times quicker than an eigen-decomposition, for the two cases that fill a bundle
/// adjustment: full rank, and one null direction (the free scale of a homogeneous point).
/// False for any other matrix, and for one too near the threshold to tell.
template <int N>
bool invert_if_rank_is_clear(tnl_const_matrix_view input, Eigen::Ref<tnl_matrix>& inverse) {
    using matrix = tnl_matrix_fixed<N, N>;
    using vector = tnl_vector_fixed<N>;
    const matrix A = input;
    const double trace = A.trace();  // between the largest eigenvalue and N times that
    const auto invert_if_regular = [trace](matrix& M) {
        return invert_definite<N>(M) && M.trace() * trace * kRelativeZero < 1;
    };

    // Inverse iteration, shifted just enough to be definite, finds the weakest direction.
    matrix shifted = A + matrix::Identity() * (0.01 * kRelativeZero * trace);
    if (!invert_definite<N>(shifted)) return false;
    Eigen::Index strongest = 0;
    shifted.diagonal().maxCoeff(&strongest);
    const vector weakest = (shifted * (shifted * shifted.col(strongest))).normalized();
    const bool singular = (A * weakest).norm() <= kRelativeZero * trace / N;

    // Filling the null direction in makes the matrix regular, and is undone in its inverse.
    const matrix null_projector = weakest * weakest.transpose() * (singular ? 1.0 : 0.0);
    matrix filled = A + trace * null_projector;
    if (!invert_if_regular(filled)) return false;
    inverse = filled - null_projector / trace;
    return true;
}

bool invert_quickly(tnl_const_matrix_view A, Eigen::Ref<tnl_matrix>& inverse) {
    switch (A.rows()) {
        case 3: return invert_if_rank_is_clear<3>(A, inverse);
        case 4: return invert_if_rank_is_clear<4>(A, inverse);
        case 6: return invert_if_rank_is_clear<6>(A, inverse);
        default: return false;
    }
}

}  // namespace

void tnl_symmetric_pseudo_inverse(tnl_const_matrix_view A, Eigen::Ref<tnl_matrix> inverse) {
    tnl_require(A.rows() == A.cols() && inverse.rows() == A.rows() && inverse.cols() == A.cols());
    if (invert_quickly(A, inverse)) return;

    tnl_require(A.allFinite());
    const tnl_symmetric_eigensystem<double> eigen(A);
    const double threshold = kRelativeZero * std::abs(eigen.D.maxCoeff());
    const tnl_vector reciprocals =
        (eigen.D.array() > threshold).select(eigen.D.cwiseInverse(), 0.0);
    const tnl_matrix scaled = eigen.V * reciprocals.asDiagonal();
    inverse = scaled.lazyProduct(eigen.V.transpose());
}
