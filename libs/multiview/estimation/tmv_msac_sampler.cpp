/*
 * Draws samples of distinct indices in two ways: by shuffling the front of a permutation that is
 * kept between draws, or by drawing afresh and rejecting repeats.
 */
#include "libs/multiview/estimation/tmv_msac_sampler.h"

#include <algorithm>
#include <numeric>

#include "libs/numerics/tnl_exception.h"

tmv_msac_sampler2::tmv_msac_sampler2(int n, int s, std::uint32_t seed)
    : _state(std::uint64_t{seed} << 16 | 0x330E) {
    tmv_msac_sampler2::reset(n, s);
}

void tmv_msac_sampler2::reset(int n, int s) {
    tnl_require(s >= 0 && s <= n);
    _s = s;
    _order.resize(n);
    std::iota(_order.begin(), _order.end(), 0);
}

void tmv_msac_sampler2::draw(std::vector<int>& sample) {
    for (int i = 0; i < _s; ++i) {
        // The product may wrap at 64 bits without harm, since 2^48 divides 2^64.
        _state = (_state * 0x5DEECE66D + 0xB) % (std::uint64_t{1} << 48);
        // Swaps only with places from i on, so earlier picks stay and none repeats: with n = 5 and
        // i = 2, the partner is 2, 3 or 4.
        std::swap(_order[i], _order[i + (_state >> 17) % (_order.size() - i)]);
    }
    sample.assign(_order.begin(), _order.begin() + _s);
}

void tmv_msac_sampler::reset(int n, int s) {
    tnl_require(s >= 0 && s <= n);
    _n = n;
    _s = s;
}

void tmv_msac_sampler::draw(std::vector<int>& sample) {
    sample.clear();
    while (std::ssize(sample) < _s) {
        const int index = static_cast<int>(_uniform(0, _n));
        const auto place = std::ranges::lower_bound(sample, index);
        // Inserting at the lower bound keeps the sample sorted, which the binary search relies on.
        if (place == sample.end() || *place != index) sample.insert(place, index);
    }
}
