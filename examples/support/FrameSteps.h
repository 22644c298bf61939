#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <utility>

#include "Timeline.h"

/// Tells how long after the one before it each frame is shown, but closes the breaks where
/// recordings were joined or paused.
class FrameSteps {
public:
    /// What takes longer is a break, unless the frames have been about as far apart before.
    explicit FrameSteps(std::int64_t longestPause) : _longestPause(longestPause) {}

    /// For each frame in turn, with its time on a `Timeline`. Nothing where the frame rate must do:
    /// for the first frame, at a break, and where a time is missing or does not rise.
    std::optional<std::int64_t> stepTo(std::optional<std::int64_t> time) {
        const auto before = std::exchange(_lastTime, time);
        if (!before || !time || *time <= *before) return std::nullopt;
        const std::int64_t step = *time - *before;
        const std::int64_t usual = std::exchange(_lastStep, step);
        if (step > std::max(_longestPause, kSlowing * usual)) return std::nullopt;
        return step;
    }

private:
    /// How much longer than the one before it a step may be.
    static constexpr std::int64_t kSlowing = 4;

    std::int64_t _longestPause;
    std::optional<std::int64_t> _lastTime;
    std::int64_t _lastStep = Timeline::kReach;  ///< Slow video is slow from its start.
};
