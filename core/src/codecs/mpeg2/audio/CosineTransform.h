#pragma once

#include <array>
#include <cmath>
#include <numbers>

namespace quarnel::codecs::mpeg2 {

/// A small cosine transform as a table, laid out so that the compiler vectorises the product.
template <std::size_t Inputs, std::size_t Outputs = Inputs>
class CosineTransform {
public:
    /// Output n is the sum over k of input k times cos(pi (2k + 1)(step n + offset) / period).
    CosineTransform(double step, double offset, double period) {
        for (std::size_t k = 0; k < Inputs; ++k) {
            for (std::size_t n = 0; n < Outputs; ++n) {
                _basis[k][n] =
                    std::cos(std::numbers::pi * (2 * k + 1) * (step * n + offset) / period);
            }
        }
    }

    std::array<double, Outputs> operator()(const double* input, std::size_t stride = 1) const {
        std::array<double, Outputs> sums{};
        for (std::size_t k = 0; k < Inputs; ++k) {
            const double value = input[k * stride];
            for (std::size_t n = 0; n < Outputs; ++n) sums[n] += value * _basis[k][n];
        }
        return sums;
    }

private:
    alignas(16) double _basis[Inputs][Outputs];
};

}  // namespace quarnel::codecs::mpeg2
