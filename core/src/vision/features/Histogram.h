#pragma once

#include <algorithm>
#include <array>
#include <cstddef>

namespace quarnel::vision {

/// Counts values from 0 to a positive maximum in a hundred equal bins.
class PercentHistogram {
public:
    static constexpr int kBins = 100;

    explicit PercentHistogram(double maximum) : _maximum(maximum) {}

    void add(double value) {
        ++_counts[std::min(static_cast<int>(value * kBins / _maximum), kBins - 1)];
    }

    /// The fewest leading bins that hold `count` values between them, or else all.
    int binsHolding(double count) const {
        int bins = 0;
        for (double held = 0; bins < kBins && held < count; ++bins) held += _counts[bins];
        return bins;
    }

private:
    double _maximum;
    std::array<std::size_t, kBins> _counts{};
};

}  // namespace quarnel::vision
