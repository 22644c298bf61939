#pragma once

#include <chrono>
#include <cstdint>

#include "Ticks.h"
#include "Window.h"

/// Holds each frame back until its time has come.
class Pace {
public:
    /// To be called with the time of each frame, in 90 kHz ticks. One that is late does not wait,
    /// nor does one after a pause in the recording. False once the window is closed.
    bool waitFor(std::int64_t time, Window& window);

private:
    std::chrono::steady_clock::time_point _due = std::chrono::steady_clock::now();
    /// As if a minute before the first frame, so that slow video is slow from its start.
    std::int64_t _lastTime = -60 * kTicksPerSecond;
    std::int64_t _lastStep = 0;
};
