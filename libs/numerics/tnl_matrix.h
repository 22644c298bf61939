#pragma once

#include <Eigen/Core>
#include <limits>

#include "libs/numerics/tnl_exception.h"

// The vectors and matrices of the numeric libraries. Matrices are stored row by row.

template <int Rows, int Cols, class T = double>
using tnl_matrix_fixed =
    Eigen::Matrix<T, Rows, Cols, Cols == 1 && Rows != 1 ? Eigen::ColMajor : Eigen::RowMajor>;
template <int Size, class T = double>
using tnl_vector_fixed = Eigen::Matrix<T, Size, 1>;

using tnl_matrix = tnl_matrix_fixed<Eigen::Dynamic, Eigen::Dynamic>;
using tnl_matrix_2x2 = tnl_matrix_fixed<2, 2>;
using tnl_matrix_3x3 = tnl_matrix_fixed<3, 3>;
using tnl_matrix_3x4 = tnl_matrix_fixed<3, 4>;
using tnl_matrix_4x4 = tnl_matrix_fixed<4, 4>;

using tnl_vector = Eigen::VectorXd;
using tnl_vector_2 = Eigen::Vector2d;
using tnl_vector_3 = Eigen::Vector3d;
using tnl_vector_4 = Eigen::Vector4d;

/// A vector or a segment of one, borrowed for the length of a call. The caller sizes it.
using tnl_vector_view = Eigen::Ref<tnl_vector>;
using tnl_const_vector_view = const Eigen::Ref<const tnl_vector>&;
using tnl_const_matrix_view = const Eigen::Ref<const tnl_matrix>&;

/// The fixed-size matrix or vector that stands for "no result".
template <class Matrix>
Matrix tnl_not_a_number() {
    return Matrix::Constant(std::numeric_limits<double>::quiet_NaN());
}

/// The matrix that multiplies like `v` crossed with its operand.
inline tnl_matrix_3x3 tnl_cross_matrix(const tnl_vector_3& v) {
    return tnl_matrix_3x3{{0, -v.z(), v.y()}, {v.z(), 0, -v.x()}, {-v.y(), v.x(), 0}};
}
