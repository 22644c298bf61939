#pragma once

#include <complex>
#include <span>
#include <vector>

#include "libs/numerics/tnl_matrix.h"

// Polynomials, as their coefficients from the constant term up.

tnl_vector tnl_polynomial_product(const tnl_vector& p, const tnl_vector& q);

/// The eigenvalues of the companion matrix. Throws tnl_exception unless the coefficients are
/// finite and the last is not zero.
std::vector<std::complex<double>> tnl_polynomial_roots(const tnl_vector& p);

/// The same into `roots`, which has one entry fewer than `p`; false where the other form throws.
/// Allocates nothing up to degree 10.
bool tnl_polynomial_roots(tnl_const_vector_view p, std::span<std::complex<double>> roots);
