#pragma once

#include <algorithm>
#include <chrono>
#include <cstddef>

namespace quarnel::strell {

/// Holds sending to a byte rate, which may differ from call to call. Time that goes unused carries
/// over, so a late wake-up costs no throughput; it is capped, so a long stall is not followed by a
/// flood.
class Pacer {
public:
    void restart() {
        _credit = {};
        _last = Clock::now();
    }

    /// Grants from `least` to `most` bytes, or none.
    std::size_t take(double bytesPerSecond, std::size_t least, std::size_t most) {
        const Clock::time_point now = Clock::now();
        _credit = std::min<Seconds>(_credit + (now - _last),
                                    kLongestCatchUp + Seconds(least / bytesPerSecond));
        _last = now;
        const double earned = _credit.count() * bytesPerSecond;
        if (!(earned >= least)) return 0;
        const std::size_t granted = earned < most ? static_cast<std::size_t>(earned) : most;
        _credit -= Seconds(granted / bytesPerSecond);
        return granted;
    }

    /// How long it takes to earn `bytes`, but never much longer than a moment.
    std::chrono::microseconds timeUntil(double bytesPerSecond, std::size_t bytes) const {
        const Seconds wait =
            bytesPerSecond > 0 ? Seconds(bytes / bytesPerSecond) - _credit : kLongestWait;
        return std::chrono::ceil<std::chrono::microseconds>(std::min(wait, kLongestWait));
    }

private:
    using Clock = std::chrono::steady_clock;
    using Seconds = std::chrono::duration<double>;
    static constexpr Seconds kLongestCatchUp{0.5};
    static constexpr Seconds kLongestWait{1.0};

    Seconds _credit{};
    Clock::time_point _last = Clock::now();
};

}  // namespace quarnel::strell
