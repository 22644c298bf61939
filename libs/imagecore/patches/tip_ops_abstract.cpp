/*
 * Builds Gaussian kernels and evaluates a filter at a single pixel, as defaults that a derived
 * class may override. The integer kernels are made by calling the float form and converting its
 * taps to fixed point. `convolve_x_column` reduces a square window to one value per row, and
 * `inner_product` with a second kernel reduces that column to one number. The checks throw before
 * an output is changed.
 */
#include "libs/imagecore/patches/tip_ops_abstract.h"

#include <cmath>
#include <numbers>
#include <numeric>

#include "libs/imagecore/patches/tip_arithmetic.h"

using namespace tip_detail;

namespace {

/// The Gaussian density times `factor`, averaged over five samples in each tap.
template <class Factor>
std::vector<float> sample_gaussian(float sigma, int r, Factor factor) {
    require(sigma > 0 && r >= 0, "tip_ops: a Gaussian has a positive sigma and a radius");
    // The 0.2 is the weight of one of the five samples, which lie 0.2 apart: tap 1 averages x =
    // 0.6, 0.8, 1.0, 1.2 and 1.4.
    const float scale = 0.2f / (sigma * static_cast<float>(std::sqrt(2 * std::numbers::pi)));
    std::vector<float> kernel;
    for (int tap = -r; tap <= r; ++tap) {
        float sum = 0;
        for (int sample = -2; sample <= 2; ++sample) {
            const float x = static_cast<float>(tap) + 0.2f * static_cast<float>(sample);
            sum += std::exp(-x * x / (2 * sigma * sigma)) * factor(x);
        }
        kernel.push_back(scale * sum);
    }
    return kernel;
}

std::vector<int> to_fixed_point(const std::vector<float>& taps, int bits) {
    std::vector<int> kernel;
    for (const float tap : taps) {
        const float scaled = std::ldexp(tap, bits);
        // Tested before the cast, which is undefined for a value that int cannot hold. NaN fails
        // the comparison and throws too.
        require(std::abs(scaled) < 0x1p31f, "tip_ops: a tap does not fit 32 bits");
        kernel.push_back(static_cast<int>(scaled));
    }
    return kernel;
}

template <class Pixel, class Tap>
void convolve_column(int x, int y, const tic_image<Pixel>& image, const std::vector<Tap>& kernel,
                     std::vector<Tap>& column, int shift) {
    using Sum = sum_type<Tap>;
    check_shift(shift);
    const int r = kernel_radius(kernel.size());
    // The loops read no further than r from (x, y), so this one test covers all of their reads.
    require(x >= r && y >= r && x < image.width() - r && y < image.height() - r,
            "tip_ops: the window leaves the image");
    column.resize(kernel.size());
    for (int dy = -r; dy <= r; ++dy) {
        Sum sum = 0;
        for (int dx = -r; dx <= r; ++dx) {
            // The kernel runs backwards, as a convolution requires: with r = 1 the pixel at dx =
            // -1 meets kernel[2].
            sum += static_cast<Sum>(image(x + dx, y + dy)) * static_cast<Sum>(kernel[r - dx]);
        }
        column[dy + r] = shifted(sum, shift);
    }
}

// Pairs equal indices, without the flip of `convolve_column`, so an asymmetric vertical kernel
// must be passed reversed to act as a convolution. An empty `u` gives 0.
template <class T>
T dot(const std::vector<T>& u, const std::vector<T>& v, int shift) {
    using Sum = sum_type<T>;
    check_shift(shift);
    require(v.size() >= u.size(), "tip_ops: the second list is too short");
    Sum sum = 0;
    for (std::size_t i = 0; i < u.size(); ++i) {
        sum += static_cast<Sum>(u[i]) * static_cast<Sum>(v[i]);
    }
    return shifted(sum, shift);
}

}  // namespace

std::string tip_to_string(const tic_rectangle<int>& rect) {
    using std::to_string;
    return "tip_rectangle [" + to_string(rect.x0) + ".." + to_string(rect.x1) + ") [" +
           to_string(rect.y0) + ".." + to_string(rect.y1) + ")";
}

void tip_ops_abstract::gaussian_kernel(int_kernel& kernel, float sigma, int bits, int r) const {
    float_kernel taps;
    gaussian_kernel(taps, sigma, r);
    kernel = to_fixed_point(taps, bits);
}

void tip_ops_abstract::gaussian_kernel(float_kernel& kernel, float sigma, int r) const {
    kernel = sample_gaussian(sigma, r, [](float) { return 1.0f; });
}

void tip_ops_abstract::gaussian_second_derivative_kernel(int_kernel& kernel, float sigma, int bits,
                                                         int r) const {
    float_kernel taps;
    gaussian_second_derivative_kernel(taps, sigma, r);
    kernel = to_fixed_point(taps, bits);
}

void tip_ops_abstract::gaussian_second_derivative_kernel(float_kernel& kernel, float sigma,
                                                         int r) const {
    const float variance = sigma * sigma;
    // The density times this factor is its second derivative. The factor is negative near the
    // centre, 0 at x = sigma and positive beyond.
    kernel = sample_gaussian(
        sigma, r, [variance](float x) { return x * x / (variance * variance) - 1 / variance; });
    // Cutting the curve off at r leaves a sum other than 0, and a flat image would then give a
    // response. With r = 0 the single tap becomes 0. The integer form truncates after this step,
    // so its taps may miss 0 slightly.
    const float mean =
        std::accumulate(kernel.begin(), kernel.end(), 0.0f) / static_cast<float>(kernel.size());
    for (float& tap : kernel) tap -= mean;
}

void tip_ops_abstract::convolve_x_column(int x, int y, const short_image& image,
                                         const int_kernel& kernel, std::vector<int>& column,
                                         int shift) const {
    convolve_column(x, y, image, kernel, column, shift);
}

void tip_ops_abstract::convolve_x_column(int x, int y, const float_image& image,
                                         const float_kernel& kernel,
                                         std::vector<float>& column) const {
    convolve_column(x, y, image, kernel, column, 0);
}

int tip_ops_abstract::inner_product(const std::vector<int>& u, const std::vector<int>& v,
                                    int shift) const {
    return dot(u, v, shift);
}

float tip_ops_abstract::inner_product(const std::vector<float>& u,
                                      const std::vector<float>& v) const {
    return dot(u, v, 0);
}
