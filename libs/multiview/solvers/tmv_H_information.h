#pragma once

#include "libs/multiview/tmv_homogeneous.h"

/// What matches with an error of one unit tell about the homography `H` that was fitted to them.
class tmv_H_information {
public:
    static constexpr int kParameters = 8;
    using matrix = tnl_matrix_fixed<kParameters, kParameters>;

    /// From matches that start at `points`.
    tmv_H_information(tmv_homogeneous_points points, const tnl_matrix_3x3& H);

    /// False when the matches do not determine `H`.
    bool get_covariance(matrix& covariance) const;
    /// That of the image of `point`, along both axes together.
    double variance_at(const tnl_vector_3& point, const matrix& covariance) const;

private:
    void add(const tnl_vector_3& point);
    matrix inverse_covariance() const;

    tnl_matrix_3x3 _to_conditioned;  ///< Where the points lie around the origin, one unit away.
    tnl_matrix_3x3 _H;               ///< From there, with a last entry of 1, to around the origin.
    // Sums over the points x, with the images (u, v): of x x^T, and of its parts times u, v and
    // u^2 + v^2.
    tnl_matrix_3x3 _squares = tnl_matrix_3x3::Zero();
    tnl_matrix_fixed<3, 2> _squares_u = tnl_matrix_fixed<3, 2>::Zero();
    tnl_matrix_fixed<3, 2> _squares_v = tnl_matrix_fixed<3, 2>::Zero();
    tnl_matrix_2x2 _squares_uv = tnl_matrix_2x2::Zero();
};
