#pragma once

#include <Eigen/LU>

#include "libs/numerics/tnl_matrix.h"

/// Solves M x = b by the adjugate. A singular M gives non-finite values, not an error.
inline tnl_vector_3 tnl_solve_3x3(const tnl_matrix_3x3& M, const tnl_vector_3& b) {
    return M.inverse() * b;
}
