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

/// Both roots, or none. A zero `a` gives a root that is not finite.
RealRoots SolveQuadratic(double a, double b, double c);
/// Repeated roots are repeated. Of a root more than 1e8 times as large as the others, only those
/// are given.
RealRoots SolveCubic(double c0, double c1, double c2, double c3);

/// The same, replacing the contents of `roots`.
void SolveQuadratic(double a, double b, double c, std::vector<double>& roots);
void SolveCubic(double c0, double c1, double c2, double c3, std::vector<double>& roots);
