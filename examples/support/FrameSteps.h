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

    /// For each frame in turn, with its time on a `Timeline`. The frame rate's `period` must do for
    /// the first frame, at a break, and where a time is missing or does not rise, as behind lost
    /// packets. The steps that follow make up for that.
    std::int64_t stepTo(std::optional<std::int64_t> time, std::int64_t period) {
        const bool isOutOfOrder = time && _lastTime && *time <= *_lastTime;
        if (!time || (isOutOfOrder && _ahead < kLongestDisorder)) {
            _ahead += period;
            return period;
        }
        const std::int64_t ahead = std::exchange(_ahead, 0);
        const auto before = std::exchange(_lastTime, time);
        if (!before || isOutOfOrder) return period;
        const std::int64_t step = *time - *before;
        const std::int64_t usual = std::exchange(_lastStep, step);
        if (step > std::max(_longestPause, kSlowing * usual)) {
            ++_breaks;
            return period;
        }
        const std::int64_t shown = std::max(step - ahead, std::min(step, period) / kHurry);
        _ahead = shown - (step - ahead);
        return shown;
    }

    /// How many breaks were closed.
    int breaks() const { return _breaks; }

private:
    /// How much longer than the one before it a step may be.
    static constexpr std::int64_t kSlowing = 4;
    /// How much shorter a step may become that makes up for others.
    static constexpr std::int64_t kHurry = 4;
    /// Where times stay behind for longer than this, the one before them was damaged.
    static constexpr std::int64_t kLongestDisorder = kTicksPerSecond;

    std::int64_t _longestPause;
    std::optional<std::int64_t> _lastTime;
    std::int64_t _lastStep = Timeline::kReach;  ///< Slow video is slow from its start.
    std::int64_t _ahead = 0;  ///< How much later than at `_lastTime` the last frame was shown.
    int _breaks = 0;
};
