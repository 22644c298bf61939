#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

namespace quarnel::codecs {

/// Follows the time of one stream by its timestamps of 90 kHz: past reordered pictures, past the
/// wrap of their clock, and past the jumps of joined recordings, at which no time passes.
class MediaClock {
public:
    using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, 90000>>;

    MediaClock() = default;
    explicit MediaClock(Ticks start) : _position(start) {}

    /// Takes the low 32 bits of each timestamp in the order of the stream, and gives the latest
    /// time so far. The first timestamp other than 0 is at the start.
    Ticks advance(std::uint32_t timestamp);

private:
    std::optional<std::uint32_t> _latest;
    std::uint32_t _previous = 0;
    int _earlierOnes = 0;  ///< How many have come since the latest.
    Ticks _position{0};
};

}  // namespace quarnel::codecs
