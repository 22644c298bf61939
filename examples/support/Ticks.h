#pragma once

#include <cstdint>

/// Of the clock by which transport streams state times.
constexpr std::int64_t kTicksPerSecond = 90000;

/// From one timestamp to another, by the shorter way round their 33-bit clock.
constexpr std::int64_t ticksBetween(std::uint64_t from, std::uint64_t to) {
    constexpr std::int64_t kRange = std::int64_t{1} << 33;
    const std::int64_t ahead = (to - from) % kRange;
    return ahead < kRange / 2 ? ahead : ahead - kRange;
}
