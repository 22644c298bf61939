#pragma once

#include <chrono>
#include <cstdint>

namespace quarnel::protocols::rtsp {

/// Turns the RTP timestamps of one run of playing into the time since its start.
class Pacer {
public:
    using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, 90000>>;

    /// Takes each packet's timestamp in turn. The first other than 0 is the start, and so is any
    /// that lies before the start.
    Ticks advance(std::uint32_t timestamp);

private:
    bool _hasStarted = false;
    std::uint32_t _last = 0;
    Ticks _position{0};
};

}  // namespace quarnel::protocols::rtsp
