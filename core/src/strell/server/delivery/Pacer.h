#pragma once

#include <algorithm>
#include <chrono>
#include <cstddef>

namespace quarnel::strell {

/// Holds sending to a byte rate. Credit that goes unused carries over, so a late wake-up costs no
/// throughput; it is capped, so a long stall is not followed by a flood.
class Pacer {
public:
    void restart() {
        _credit = 0;
        _last = Clock::now();
    }

    /// Grants from `least` to `most` bytes, or none.
    std::size_t take(double bytesPerSecond, std::size_t least, std::size_t most) {
        const Clock::time_point now = Clock::now();
        const double earned = bytesPerSecond * Seconds(now - _last).count();
        _credit = std::min(_credit + earned, bytesPerSecond * kLongestCatchUp.count() + least);
        _last = now;
        if (_credit < least) return 0;
        const std::size_t granted = std::min(most, static_cast<std::size_t>(_credit));
        _credit -= granted;
        return granted;
    }

    /// How long it takes to earn `bytes`, but never much longer than a moment.
    std::chrono::microseconds timeUntil(double bytesPerSecond, std::size_t bytes) const {
        const Seconds wait =
            bytesPerSecond > 0 ? Seconds((bytes - _credit) / bytesPerSecond) : kLongestWait;
        return std::chrono::ceil<std::chrono::microseconds>(std::min(wait, kLongestWait));
    }

private:
    using Clock = std::chrono::steady_clock;
    using Seconds = std::chrono::duration<double>;
    static constexpr Seconds kLongestCatchUp{0.5};
    static constexpr Seconds kLongestWait{1.0};

    double _credit = 0;
    Clock::time_point _last = Clock::now();
};

}  // namespace quarnel::strell
