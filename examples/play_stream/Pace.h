#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "FrameReader.h"

/// Holds each frame back until its time has come.
class Pace {
public:
    /// To be called with each frame. One that is late does not wait.
    void waitFor(const FrameReader& frames);

private:
    std::chrono::steady_clock::time_point _due = std::chrono::steady_clock::now();
    std::optional<std::int64_t> _lastTime;  ///< On the `Timeline`.
};
