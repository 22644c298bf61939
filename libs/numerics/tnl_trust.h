#pragma once

#include "libs/numerics/tnl_matrix.h"

/// Minimises g^T s + s^T H s / 2 over |s| <= `radius`, for a small dense `H`.
/// Throws tnl_exception unless `H` is finite, symmetric, not all zero and of `g`'s size, and when
/// no solution is found.
tnl_vector tnl_trust_solve(const tnl_matrix& H, const tnl_vector& g, double radius,
                           bool& on_boundary);
