#pragma once

#include <chrono>

#include "FrameReader.h"
#include "FrameSteps.h"
#include "Window.h"

/// Holds each frame back until its time has come.
class Pace {
public:
    /// To be called with each frame. One that is late does not wait. False once the window is
    /// closed.
    bool waitFor(const FrameReader& frames, Window& window);

private:
    std::chrono::steady_clock::time_point _due = std::chrono::steady_clock::now();
    FrameSteps _steps{kTicksPerSecond};
};
