#pragma once

#include "libs/multiview/tmv_backproject.h"
#include "libs/multiview/tmv_optimal_correction.h"

// A point from its observations. Its last coordinate is 1 unless said otherwise. Parallel rays give
// non-finite coordinates; whatever decomposes a non-finite matrix throws tnl_exception.

/// A view's linear equations: two planes that meet in the ray through `x`. Their normals have unit
/// length, so that equations weigh alike in any unit and about any origin.
tnl_matrix_fixed<2, 4> tmv_ray_planes(const tmv_camera& P, const tnl_vector_3& x);

/// The point that lies best in all planes with the given sum of p p^T. A distance from a plane
/// counts in proportion to that from the origin, which should be one of the cameras: so it stands
/// for an error in the image, and rays that are almost parallel do not meet too soon.
tnl_vector_4 tmv_best_in_planes(const tnl_matrix_4x4& sum);

/// The least-squares solution of the linear equations.
void tmv_triangulate_linear(tnl_vector_4& X, tmv_cameras cameras, tmv_observations observations);
void tmv_triangulate_two_view_linear(tnl_vector_4& X, const tmv_camera& P1, const tmv_camera& P2,
                                     const tnl_vector_3& x1, const tnl_vector_3& x2);

/// Their null vector, of unit length, which may lie at infinity.
void tmv_triangulate_linear_svd(tnl_vector_4& X, tmv_cameras cameras,
                                tmv_observations observations);
void tmv_triangulate_two_view_svd(tnl_vector_4& X, const tmv_camera& P1, const tmv_camera& P2,
                                  const tnl_vector_3& x1, const tnl_vector_3& x2);

/// The linear solution after one Gauss-Newton step on the reprojection error.
void tmv_triangulate_gauss_newton(tnl_vector_4& X, tmv_cameras cameras,
                                  tmv_observations observations);
void tmv_triangulate_two_view_gauss_newton(tnl_vector_4& X, const tmv_camera& P1,
                                           const tmv_camera& P2, const tnl_vector_3& x1,
                                           const tnl_vector_3& x2);

/// The point of least reprojection error.
void tmv_triangulate_two_view_optimal(tnl_vector_4& X, const tmv_camera& P1, const tmv_camera& P2,
                                      const tnl_vector_3& x1, const tnl_vector_3& x2);

/// The same for many points of one pair of cameras, as unit vectors.
class tmv_two_view_triangulator {
public:
    tmv_two_view_triangulator(const tmv_camera& P1, const tmv_camera& P2);

    void triangulate(tnl_vector_4& X, const tnl_vector_3& x1, const tnl_vector_3& x2) const;

private:
    tmv_camera _P1;
    tmv_camera _P2;
    tmv_epipolar_geometry _geometry;
};

/// Tries pair after pair until the point is in front of every camera. Failing that, `X` is the last
/// pair's point, or unchanged when there is no pair.
tnl_vector_4& tmv_triangulate_camera_pairs(tnl_vector_4& X, tmv_cameras cameras,
                                           tmv_observations observations, bool* failed = nullptr);

/// Tries the first and the last view before the other pairs. True when `X` is in front of all.
bool tmv_triangulate_first_last(tmv_cameras cameras, tmv_observations observations,
                                tnl_vector_4& X);

/// From the first and the last view, refined over all; the scale of `X` is free.
/// Throws tnl_exception for fewer than two views.
tnl_vector_4& tmv_triangulate_first_last_refined(tnl_vector_4& X, tmv_cameras cameras,
                                                 tmv_observations observations, int max_evaluations,
                                                 double* end_error = nullptr);

/// From the pairs or, when they have `failed`, from `distance` along the first ray; refined while
/// kept in front of the cameras. The scale of `X` is free.
tnl_vector_4& tmv_triangulate_robust(tnl_vector_4& X, tmv_cameras cameras,
                                     tmv_observations observations, double distance,
                                     bool* failed = nullptr);
