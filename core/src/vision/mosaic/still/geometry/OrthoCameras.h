#pragma once

#include <span>
#include <vector>

#include "libs/numerics/tnl_matrix.h"

namespace quarnel::vision::sim {

/// Finds the plane that homographies from it to images of calibration `K` belong to. Returns, for
/// each image, a camera [R | t] above that plane as z = 0; none when no plane explains them.
std::vector<tnl_matrix_3x4> initialOrthoCameras(const tnl_matrix_3x3& K,
                                                std::span<const tnl_matrix_3x3> homographies);

}  // namespace quarnel::vision::sim
