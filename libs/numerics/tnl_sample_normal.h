#pragma once

#include <cmath>
#include <numbers>
#include <optional>
#include <random>
#include <utility>

/// Standard normal numbers, made in Box-Muller pairs from a Mersenne twister with its default seed.
/// Unlike those of `std::normal_distribution`, they are the same with every standard library.
class tnl_sample_normal {
public:
    double operator()() {
        if (_second) return *std::exchange(_second, std::nullopt);
        const double angle = 2 * std::numbers::pi * uniform();
        const double radius = std::sqrt(-2 * std::log(1 - uniform()));
        _second = radius * std::sin(angle);
        return radius * std::cos(angle);
    }

private:
    double uniform() { return static_cast<double>(_twister()) * 0x1p-32; }

    std::mt19937 _twister;
    std::optional<double> _second;
};
