#pragma once

#include <vector>

#include "libs/multiview/camera_matrix.h"
#include "libs/multiview/tmv_homogeneous.h"

// Points, as (X, Y, Z, 1), from their images. Parallel rays and lists that are too short are
// reported as failed assertions; they give a point that is not a number, or no points.

/// The linear least-squares solution, for many points of the same cameras.
class LinearTriangulator {
public:
    explicit LinearTriangulator(std::vector<tmv_camera> cameras);

    /// From one image point for each camera. Allocates nothing.
    tnl_vector_4 Triangulate(tmv_points_2d points) const;

private:
    std::vector<tmv_camera> m_cameras;
};

/// `C` conditions the coordinates of every image: see ConditioningUtils. The world's unit and
/// origin do not matter.
namespace TriangulationUtils {

tnl_vector_4 Triangulate2View(const tnl_matrix_3x3& C, const tmv_camera& P1, const tmv_camera& P2,
                              const tnl_vector_2& x1, const tnl_vector_2& x2);
tnl_vector_4 Triangulate3View(const tnl_matrix_3x3& C, const tmv_camera& P1, const tmv_camera& P2,
                              const tmv_camera& P3, const tnl_vector_2& x1, const tnl_vector_2& x2,
                              const tnl_vector_2& x3);
/// Leaves `result` alone, without a report, for fewer than two views or lists of unequal length.
void TriangulateNView(tnl_vector_4& result, const tnl_matrix_3x3& C,
                      std::span<const tmv_camera> cameras, tmv_points_2d points);

/// A result for each of `points1`.
void Triangulate2ViewPoints(const tnl_matrix_3x3& C, const tmv_camera& P1, const tmv_camera& P2,
                            tmv_points_2d points1, tmv_points_2d points2,
                            std::vector<tnl_vector_4>& results);
void Triangulate3ViewPoints(const tnl_matrix_3x3& C, const tmv_camera& P1, const tmv_camera& P2,
                            const tmv_camera& P3, tmv_points_2d points1, tmv_points_2d points2,
                            tmv_points_2d points3, std::vector<tnl_vector_4>& results);

/// After EpipolarUtils::CorrectMatch, and so of least reprojection error.
tnl_vector_4 TriangulateOptimal2View(const tmv_camera& P1, const tmv_camera& P2, tnl_vector_2 x1,
                                     tnl_vector_2 x2);
void TriangulateOptimal2ViewPoints(const tmv_camera& P1, const tmv_camera& P2,
                                   tmv_points_2d points1, tmv_points_2d points2,
                                   std::vector<tnl_vector_4>& results);

}  // namespace TriangulationUtils
