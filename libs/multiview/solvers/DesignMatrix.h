#pragma once

#include <span>

#include "libs/numerics/tnl_matrix.h"

/// Any number of homogeneous linear equations for the entries of a 3x3 matrix X, in constant space.
class DesignMatrix {
public:
    /// The equation that the entries of X, each times that of `coefficients`, sum to zero.
    void add(const tnl_matrix_3x3& coefficients);
    /// The equation x1^T X x0 = 0, with coefficients of unit norm.
    void addEpipolar(const tnl_vector_3& x0, const tnl_vector_3& x1) {
        add(x1.normalized() * x0.normalized().transpose());
    }

    /// The least-squares X of unit norm; not a number when an equation is not finite.
    tnl_matrix_3x3 nullVector() const;

    /// Orthonormal exact solutions. There must be at most 9 - `basis.size()` equations.
    void nullSpace(std::span<tnl_matrix_3x3> basis) const;

private:
    Eigen::Matrix<double, 8, 9> m_rows;  ///< The first equations, which may be all.
    /// The sum of the others' normal equations. For conditioned points, what squaring costs in
    /// precision is far below noise.
    Eigen::Matrix<double, 9, 9> m_normal = Eigen::Matrix<double, 9, 9>::Zero();
    int m_count = 0;
};

/// The nearest matrix of rank 2.
tnl_matrix_3x3 WithRank2(const tnl_matrix_3x3& F);
