#pragma once

#include <vector>

#include "libs/multiview/camera_matrix.h"
#include "libs/multiview/tmv_homogeneous.h"

namespace CameraPose3ptAlgo {

/// Replaces `poses` by the up to four cameras [R | t] that see the three world points `X` at
/// `xIdeal`, image points with K^-1 applied. False when there is none. Any other number of points
/// is reported as a failed assertion. Allocates only `poses`.
bool ComputePoses(tmv_points_2d xIdeal, tmv_points_3d X, std::vector<tmv_camera>& poses);

/// For unit rays, the coefficient of the mixed term in the law of cosines.
inline double TwiceDot(const tnl_vector_3& a, const tnl_vector_3& b) {
    return 2 * a.dot(b);
}
inline double SquaredDistance(const tnl_vector_3& a, const tnl_vector_3& b) {
    return (a - b).squaredNorm();
}

}  // namespace CameraPose3ptAlgo
