#pragma once

#include "libs/numerics/tnl_matrix.h"

/// A fundamental matrix, scaled so that its magnitudes sum to 1, with its unit epipoles.
struct tmv_epipolar_geometry {
    /// Throws tnl_exception for a matrix that is not finite.
    explicit tmv_epipolar_geometry(const tnl_matrix_3x3& fundamental);

    tnl_matrix_3x3 F;
    tnl_vector_3 e1;
    tnl_vector_3 e2;
};

/// The pair nearest to (`x1`, `x2`) that meets the epipolar constraint exactly (Hartley and Sturm,
/// "Triangulation", 1997), as homogeneous points. Returns the sum of the squared distances.
/// In a degenerate case, such as a zero F, the points are unchanged and the result is the largest
/// double.
double tmv_optimal_correction(const tmv_epipolar_geometry& geometry, const tnl_vector_3& x1,
                              const tnl_vector_3& x2, tnl_vector_3& corrected1,
                              tnl_vector_3& corrected2);
/// In place.
double tmv_optimal_correction(const tnl_matrix_3x3& F, tnl_vector_3& x1, tnl_vector_3& x2);

/// The cost of the epipolar lines with parameter `t`, in that paper's notation.
double tmv_optimal_correction_cost(double f1, double f2, double a, double b, double c, double d,
                                   double t);
/// The largest double when |f1| < 1e-8.
double tmv_optimal_correction_cost_at_infinity(double f1, double f2, double a, double c);
