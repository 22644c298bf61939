#pragma once

#include <vector>

#include "libs/numerics/tnl_matrix.h"

namespace Fenra {

inline constexpr int kUnassigned = -1;

/// Gives each row a column of its own at the least total cost; surplus rows stay `kUnassigned`.
/// Equal matrices give equal answers. Throws tnl_exception for a cost that is not finite.
std::vector<int> SolveAssignment(const tnl_matrix& costs);

}  // namespace Fenra
