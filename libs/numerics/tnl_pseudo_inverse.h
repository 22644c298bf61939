#pragma once

#include "libs/numerics/tnl_matrix.h"

/// The pseudo-inverse of the small symmetric matrix `A`. Eigenvalues up to 1e-12 of the largest,
/// and negative ones, count as zero. Throws tnl_exception unless `A` is square, finite and of the
/// size of `inverse`.
void tnl_symmetric_pseudo_inverse(tnl_const_matrix_view A, Eigen::Ref<tnl_matrix> inverse);
