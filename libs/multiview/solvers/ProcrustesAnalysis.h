#pragma once

#include "libs/multiview/tmv_homogeneous.h"

/// Least-squares alignment of corresponding points by a proper rotation R. False for points in a
/// line, or so near one that their errors decide how they turn about it, and after a failed
/// assertion for unequal lists or fewer than three points; the scale is then 1 and R the identity.
namespace ProcrustesAnalysis {

/// xB = scale R (xA - centroidA) + centroidB.
bool ComputeSimilarity(tmv_points_3d xA, tmv_points_3d xB, double& scale, tnl_matrix_3x3& R,
                       tnl_vector_3& centroidA, tnl_vector_3& centroidB);
/// xB = R xA + t.
bool RigidTransform(tmv_points_3d xA, tmv_points_3d xB, tnl_matrix_3x3& R, tnl_vector_3& t);
/// xB = scale R xA + t.
bool SimilarityTransform(tmv_points_3d xA, tmv_points_3d xB, double& scale, tnl_matrix_3x3& R,
                         tnl_vector_3& t);

}  // namespace ProcrustesAnalysis
