#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "libs/multiview/camera_matrix.h"

// One point against its observations in several cameras. Observation i, a homogeneous image point,
// belongs to camera i; whatever has no partner is ignored. Residuals are observed minus projected.

using tmv_cameras = std::span<const tmv_camera>;
using tmv_observations = std::span<const tnl_vector_3>;

/// The number of cameras that have an observation.
inline int tmv_view_count(tmv_cameras cameras, tmv_observations observations) {
    return static_cast<int>(std::min(cameras.size(), observations.size()));
}

/// Along the camera's axis; negative behind it.
double tmv_point_depth(const tmv_camera& P, const tnl_vector_4& X);
/// A depth that is not a number counts as behind.
bool tmv_point_behind_camera(const tmv_camera& P, const tnl_vector_4& X);
bool tmv_point_behind_any_camera(tmv_cameras cameras, const tnl_vector_4& X);
int tmv_count_points_behind_camera(const tmv_camera& P, std::span<const tnl_vector_4> points);

/// The point at `distance` in front of the centre on the ray through `x`, with a last coordinate of
/// 1.
void tmv_point_on_ray(tnl_vector_4& X, const tmv_camera& P, const tnl_vector_3& x, double distance);
/// Throws tnl_exception when there is no view.
void tmv_point_on_first_ray(tnl_vector_4& X, tmv_cameras cameras, tmv_observations observations,
                            double distance);

/// Two rows for each of the first `n` views. With `cheirality`, every residual is raised by 100
/// while `X` is behind one of them. Throw tnl_exception when there are fewer views.
void tmv_backproject_residuals(int n, bool cheirality, const tnl_vector_4& X,
                               tmv_observations observations, tmv_cameras cameras,
                               tnl_vector& residuals);
void tmv_backproject_jacobian(int n, const tnl_vector_4& X, tmv_cameras cameras,
                              tnl_matrix& jacobian);

void tmv_backproject_two_view_residuals(bool cheirality, const tnl_vector_4& X,
                                        const tnl_vector_3& x1, const tnl_vector_3& x2,
                                        const tmv_camera& P1, const tmv_camera& P2,
                                        tnl_vector_4& residuals);
void tmv_backproject_two_view_jacobian(const tnl_vector_4& X, const tmv_camera& P1,
                                       const tmv_camera& P2, tnl_matrix_4x4& jacobian);

/// Refines `X`, whose scale stays free, by Levenberg-Marquardt, and returns the RMS of the final
/// residuals. `X` stays as it is with fewer than two views (the result is 0), and when its
/// residuals are not finite (nor is the result).
double tmv_backproject_optimize(tmv_cameras cameras, tmv_observations observations, tnl_vector_4& X,
                                bool cheirality, int max_evaluations);
/// With each view's residuals times its weight. Throws tnl_exception when a weight is missing.
double tmv_backproject_optimize(tmv_cameras cameras, tmv_observations observations,
                                std::span<const double> weights, tnl_vector_4& X,
                                int max_evaluations);

/// Repeats that with the weights times 1 - squared residual / `threshold`, or 0 beyond it, until
/// the point rests or 100 passes are done. Where that leaves fewer than two views, a pass takes the
/// weights as they are. Throws tnl_exception for lists of unequal length or a
/// threshold that is not positive.
double tmv_backproject_optimize_weighted_robust_reweighted(
    tmv_cameras cameras, tmv_observations observations, std::span<const double> prior_weights,
    tnl_vector_4& X, std::vector<double>& robust_weights, double threshold, int max_evaluations);
