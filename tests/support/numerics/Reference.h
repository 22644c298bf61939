#pragma once

#include <functional>
#include <string>
#include <vector>

#include "libs/numerics/tnl_matrix.h"

namespace quarnel::test {

/// Calls a function of reference.py, or "PATH:function" of another script, which asks NumPy or its
/// kin.
std::vector<tnl_matrix> reference(const std::string& function,
                                  const std::vector<tnl_matrix>& arguments);

/// The largest difference between entries; infinite when the shapes differ.
double difference(const tnl_matrix& a, const tnl_matrix& b);

/// The Jacobian of `f` at `x` by central differences.
tnl_matrix centralDifferences(const std::function<tnl_vector(const tnl_vector&)>& f,
                              const tnl_vector& x, double step = 1e-6);

}  // namespace quarnel::test
