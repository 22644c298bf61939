#pragma once

#include <utility>

#include "libs/multiview/tmv_backproject.h"
#include "libs/multiview/tmv_homogeneous.h"

// Cameras and planes. Whatever decomposes a matrix throws tnl_exception when it is not finite.

/// camera_matrix_decompose_KRt into (K, [R | t]), without its verdict.
void camera_matrix_decompose_KRt_into(const tmv_camera& P,
                                      std::pair<tnl_matrix_3x3, tmv_camera>& K_and_Rt,
                                      bool normalise);

/// The point of `plane` that best fits the observations, of which one is enough; its scale is free.
/// Throws tnl_exception when there is none.
tnl_vector_4 tmv_triangulate_on_plane(tmv_observations observations, tmv_cameras cameras,
                                      const tnl_vector_4& plane);

/// The two cameras [R | t], with |t| = 1, and planes that induce `H` from the camera [I | 0]
/// (Triggs, "Autocalibration from planar scenes", 1998). False, with the outputs unchanged, when
/// `H` is singular or a pure rotation, which determines no plane.
bool tmv_decompose_H(const tnl_matrix_3x3& H, tmv_camera& P1, tnl_vector_4& plane1, tmv_camera& P2,
                     tnl_vector_4& plane2);

// The mosaic side's names for what the capture side calls otherwise.
inline constexpr auto camera_matrix_canonical_transform = &camera_backprojection_matrix;
inline constexpr auto camera_reprojection_error2 = &camera_reprojection_distance2;
inline constexpr auto camera_point_behind = &tmv_point_behind_camera;
inline constexpr auto camera_point_behind_any = &tmv_point_behind_any_camera;

/// What repeated depth tests need of a camera [M | p].
struct camera_depth_summary {
    tnl_matrix_3x3 M;
    tnl_vector_3 m3;  ///< The third row of M.
    double m3_norm;
    tnl_vector_4 p3;  ///< The third row of the camera.
    double det;       ///< Of M.
    double sign;      ///< +1 when det >= 0, else -1.
};

camera_depth_summary camera_depth_info(const tmv_camera& P);

/// Along the camera's axis; negative behind it.
inline double camera_point_depth(const camera_depth_summary& camera, const tnl_vector_4& X) {
    return camera.sign * camera.p3.dot(X) / (camera.m3_norm * X.w());
}
inline double camera_point_depth(const tmv_camera& P, const tnl_vector_4& X) {
    return tmv_point_depth(P, X);
}
