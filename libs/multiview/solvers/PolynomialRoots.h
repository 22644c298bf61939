#pragma once

#include <array>
#include <vector>

// Real roots in closed form. Coefficients run from the highest power down.

/// Up to three roots, without allocation.
struct RealRoots {
    const double* begin() const { return values.data(); }
    const double* end() const { return values.data() + count; }

    std::array<double, 3> values{};
    int count = 0;
};

/// Both roots, or none. A zero `a` gives roots that are not finite.
RealRoots SolveQuadratic(double a, double b, double c);
/// Repeated roots are repeated. A `c0` below 1e-8 of another coefficient counts as zero.
RealRoots SolveCubic(double c0, double c1, double c2, double c3);

/// The same, replacing the contents of `roots`.
void SolveQuadratic(double a, double b, double c, std::vector<double>& roots);
void SolveCubic(double c0, double c1, double c2, double c3, std::vector<double>& roots);
