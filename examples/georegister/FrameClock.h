#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "Program.h"
#include "Timeline.h"

/// Gives each frame a time that rises, whatever the stream's own timestamps do.
class FrameClock {
public:
    /// Measures the frame rate on the first frames of the file.
    FrameClock(const std::string& path, const Program& program);

    double frameRate() const { return double(kTicksPerSecond) / _usualStep; }
    /// Ask for each frame in turn. In microseconds.
    std::uint64_t timestampOf(const Place& frame);

private:
    /// From the frame before, if both have a time and it rises.
    std::optional<std::int64_t> stepTo(const Place& frame);

    std::int64_t _usualStep = kTicksPerSecond / 30;
    std::optional<std::int64_t> _lastTime;
    std::int64_t _ticks = 0;
};
