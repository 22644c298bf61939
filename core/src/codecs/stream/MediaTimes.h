#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

// What holds for the times of all video streams, in ticks of 90 kHz.
namespace quarnel::codecs {

constexpr double kTicksPerSecond = 90000;
/// After 26.5 hours they start again at 0.
constexpr std::uint64_t kClockRange = std::uint64_t{1} << 33;
/// A minute. A longer gap is no pause of the camera, but one between recordings.
constexpr std::int64_t kLongestPause = 60 * kTicksPerSecond;
/// An hour. A clock that goes further ahead is that of another recording.
constexpr std::int64_t kLongestOutage = 60 * kLongestPause;

/// No more pictures are decoded before one that is shown earlier, as H.264 has it.
constexpr int kMostReordered = 16;
/// Reordered pictures stay among so many packets, as each may be two fields.
constexpr int kReorderedPackets = 2 * kMostReordered;
/// So far they are moved at most, unless the video is slow.
constexpr std::uint64_t kReorderingReach = kTicksPerSecond;

/// How far `to` is from `from`, by the shorter way round the clock. Negative when it comes before.
inline std::int64_t distanceBetween(std::uint64_t from, std::uint64_t to,
                                    std::uint64_t range = kClockRange) {
    const auto ticks = static_cast<std::int64_t>(to - from);
    const auto period = static_cast<std::int64_t>(range);
    if (std::max(from, to) >= range || std::abs(ticks) <= period / 2) return ticks;
    return ticks < 0 ? ticks + period : ticks - period;
}

}  // namespace quarnel::codecs
