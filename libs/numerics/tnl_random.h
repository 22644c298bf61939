#pragma once

#include <cstdint>
#include <span>
#include <utility>

// Seeded generators whose sequences are the same on every platform. Each user owns one, so that no
// result depends on what else has run in the process.

/// Uniform real numbers from a Lehmer generator whose product wraps at 32 bits.
class tnl_sample_uniform {
public:
    explicit tnl_sample_uniform(std::uint32_t seed = 12345) : _state(seed) {}

    /// The next number in [`lower`, `upper`).
    double operator()(double lower, double upper) {
        _state = _state * 16807u % kModulus;
        return lower + static_cast<double>(_state) / kModulus * (upper - lower);
    }

private:
    static constexpr std::uint32_t kModulus = 0x7FFFFFFF;
    std::uint32_t _state;
};

/// Samples without replacement, from Park and Miller's minimal standard generator with seed 1.
class tnl_index_sampler {
public:
    /// The next index in [`first`, `end`), which must not be empty.
    int next(int first, int end) {
        _state = _state * 16807 % 0x7FFFFFFF;
        return first + static_cast<int>((_state - 1) % (end - first));
    }

    /// Swaps a random choice of `count` entries, which `order` must have, to its front.
    void shuffle_front(std::span<int> order, int count) {
        const int size = static_cast<int>(order.size());
        for (int i = 0; i < count; ++i) std::swap(order[i], order[next(i, size)]);
    }

private:
    std::int64_t _state = 1;
};
