#pragma once

#include <cstdint>
#include <vector>

#include "libs/numerics/tnl_random.h"

/// A source of minimal samples.
class tmv_msac_sampler_base {
public:
    virtual ~tmv_msac_sampler_base() = default;

    /// For samples of `s` out of `n`. Throws tnl_exception unless 0 <= s <= n.
    virtual void reset(int n, int s) = 0;
    /// Replaces `sample` by `s` different indices below `n`.
    virtual void draw(std::vector<int>& sample) = 0;
};

/// Goes on shuffling the front of one permutation, with the 48-bit generator of POSIX's lrand48.
class tmv_msac_sampler2 : public tmv_msac_sampler_base {
public:
    tmv_msac_sampler2(int n, int s, std::uint32_t seed);

    /// The generator is not reset.
    void reset(int n, int s) override;
    void draw(std::vector<int>& sample) override;

private:
    int _s = 0;
    std::vector<int> _order;
    std::uint64_t _state;
};

/// Draws indices until enough differ, and returns them in ascending order.
class tmv_msac_sampler : public tmv_msac_sampler_base {
public:
    void reset(int n, int s) override;
    void draw(std::vector<int>& sample) override;

private:
    int _n = 0;
    int _s = 0;
    tnl_sample_uniform _uniform;
};
