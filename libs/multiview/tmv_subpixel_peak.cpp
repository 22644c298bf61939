/*
 * Fits a quadratic surface to nine samples with fixed integer stencils and solves for its
 * stationary point by Cramer's rule. The double, float and integer versions share the fit and the
 * formulas, but each has its own rule for which offsets it accepts.
 */
#include "libs/multiview/tmv_subpixel_peak.h"

#include <array>
#include <cmath>

namespace {

/// A weighted sum of the nine samples.
struct stencil {
    // Row by row, so index 4 is the centre sample.
    std::array<int, 9> weights;
    int divisor;

    template <class T, class Sample>
    T apply(std::span<const Sample, 9> samples) const {
        T sum = 0;
        for (int i = 0; i < 9; ++i) sum += static_cast<T>(weights[i]) * samples[i];
        return sum / static_cast<T>(divisor);
    }
};

/// F(x, y) = c0 + fx x + fy y + dxx x^2 / 2 + dxy x y + dyy y^2 / 2.
template <class T>
struct quadratic {
    // fit() fills these by position, so their order must match its list. For samples 5 8 7, 7 10
    // 9, 5 8 7 the fit has c0 = 10, fx = 1, fy = 0, dxx = dyy = -4 and dxy = 0. The determinant is
    // 16 and scaled_x() is 4, so the peak is at x = 0.25 with height 10.125.
    T c0, fx, fy, dxx, dyy, dxy;

    T determinant() const { return dxx * dyy - dxy * dxy; }
    /// The stationary point, times the determinant.
    T scaled_x() const { return dxy * fy - dyy * fx; }
    T scaled_y() const { return dxy * fx - dxx * fy; }
    T at(T x, T y) const {
        return c0 + fx * x + fy * y + dxx * x * x / 2 + dxy * x * y + dyy * y * y / 2;
    }
};

// clang-format off
constexpr quadratic<stencil> kLeastSquares = {
    .c0  = {{-1,  2, -1,    2,  5,  2,   -1,  2, -1}, 9},
    .fx  = {{-1,  0,  1,   -1,  0,  1,   -1,  0,  1}, 6},
    .fy  = {{-1, -1, -1,    0,  0,  0,    1,  1,  1}, 6},
    .dxx = {{ 1, -2,  1,    1, -2,  1,    1, -2,  1}, 3},
    .dyy = {{ 1,  1,  1,   -2, -2, -2,    1,  1,  1}, 3},
    .dxy = {{ 1,  0, -1,    0,  0,  0,   -1,  0,  1}, 4},
};
constexpr quadratic<stencil> kSmoothed = {
    .c0  = {{-1,  2, -1,    2, 12,  2,   -1,  2, -1}, 16},
    .fx  = {{-1,  0,  1,   -2,  0,  2,   -1,  0,  1}, 8},
    .fy  = {{-1, -2, -1,    0,  0,  0,    1,  2,  1}, 8},
    .dxx = {{ 1, -2,  1,    2, -4,  2,    1, -2,  1}, 4},
    .dyy = {{ 1,  2,  1,   -2, -4, -2,    1,  2,  1}, 4},
    .dxy = {{ 1,  0, -1,    0,  0,  0,   -1,  0,  1}, 4},
};
// clang-format on

template <class T, class Sample>
quadratic<T> fit(const quadratic<stencil>& stencils, std::span<const Sample, 9> samples) {
    const auto apply = [samples](const stencil& s) { return s.apply<T>(samples); };
    return {apply(stencils.c0),  apply(stencils.fx),  apply(stencils.fy),
            apply(stencils.dxx), apply(stencils.dyy), apply(stencils.dxy)};
}

// The value passes through float, so a determinant too small for float becomes 0 and counts as
// flat.
double single_precision(double value) {
    return static_cast<float>(value);
}

}  // namespace

bool tmv_subpixel_peak(std::span<const double, 9> samples, double& dx, double& dy, double& value,
                       double& w0, double& w1, bool smoothed) {
    const auto surface = fit<double>(smoothed ? kSmoothed : kLeastSquares, samples);
    // The eigenvalues of the second derivatives are their mean plus and minus the spread. For dxx
    // = -4, dyy = -2 and dxy = 0 this gives w0 = 4 and w1 = 2. Both are written before any return,
    // so they are set even when the result is false.
    const double mean_curvature = std::abs(surface.dxx + surface.dyy) / 2;
    const double spread = std::hypot((surface.dxx - surface.dyy) / 2, surface.dxy);
    w0 = mean_curvature + spread;
    w1 = std::abs(mean_curvature - spread);

    const double determinant = single_precision(surface.determinant());
    // With smoothing, a saddle goes on to be solved like an extremum; only least squares stops at
    // it here.
    if (!(determinant > 0 || (smoothed && determinant < 0))) {
        dx = dy = 0;
        value = samples[4];
        return !smoothed && determinant != 0;
    }
    const double x = single_precision(surface.scaled_x() / determinant);
    const double y = single_precision(surface.scaled_y() / determinant);
    // An offset of exactly 1 is accepted, and NaN is not.
    if (!(std::abs(x) <= 1 && std::abs(y) <= 1)) {
        value = 0;
        return false;
    }
    dx = x;
    dy = y;
    value = surface.at(x, y);
    return true;
}

bool tmv_subpixel_peak(std::span<const double, 9> samples, double& dx, double& dy, double& value,
                       bool smoothed) {
    double w0 = 0, w1 = 0;
    return tmv_subpixel_peak(samples, dx, dy, value, w0, w1, smoothed);
}

bool tmv_subpixel_peak(std::span<const double, 9> samples, double& dx, double& dy, bool smoothed) {
    double value = 0;
    return tmv_subpixel_peak(samples, dx, dy, value, smoothed);
}

void tmv_subpixel_peak_float(std::span<const float, 9> samples, float& dx, float& dy) {
    const auto surface = fit<float>(kSmoothed, samples);
    const float determinant = surface.determinant();
    if (determinant == 0 || std::isnan(determinant)) {
        dx = dy = 0;
        return;
    }
    const float x = surface.scaled_x() / determinant;
    const float y = surface.scaled_y() / determinant;
    // Unlike the double version, an offset of exactly 1 is refused. The outputs then keep what the
    // caller put there, so they need a value beforehand.
    if (std::abs(x) < 1 && std::abs(y) < 1) {
        dx = x;
        dy = y;
    }
}

void tmv_subpixel_peak_int(std::span<const int, 9> samples, int& dx, int& dy) {
    using wide = __int128;  // 256 times a product of two sums of ints
    // The stencil divisions truncate towards zero here: a slope sum of 7 over 8 becomes 0.
    const auto surface = fit<wide>(kSmoothed, samples);
    const wide determinant = surface.determinant();
    if (determinant == 0) {
        dx = dy = 0;
        return;
    }
    // Multiplying before the division keeps the fraction: a scaled value of 4 over a determinant
    // of 16 gives 64, a quarter of a sample.
    const wide x = 256 * surface.scaled_x() / determinant;
    const wide y = 256 * surface.scaled_y() / determinant;
    if (x > -128 && x < 128 && y > -128 && y < 128) {
        dx = static_cast<int>(x);
        dy = static_cast<int>(y);
    }
}
