#pragma once

#include <cstdint>
#include <deque>
#include <optional>

#include "core/src/vision/FrameWalk.h"

namespace quarnel::vision {

/// When the frames of a stretch of video are shown. Those without a time of their own are spread
/// between the two neighbours that have one, and behind the last one follow as those before it.
class FrameTimes {
public:
    /// `framePeriod`, in ticks, is that which the headers state; 0 if they don't.
    FrameTimes(FrameWalk walk, double framePeriod, bool isGrowing)
        : _walk(std::move(walk)), _statedTicks(framePeriod / 2), _isGrowing(isGrowing) {}

    /// Of the frame that is shown so many after the one at `time`. Nothing if that is not known, or
    /// the frame is beyond the end.
    std::optional<std::uint64_t> after(std::uint64_t time, std::size_t frames);
    /// Of the last one; nothing if that is not known. Reads to the end.
    std::optional<std::uint64_t> last();
    /// Whether it has come to the end of the file, and doesn't know what was added since.
    bool hasEnded() const { return _hasEnded; }

private:
    bool readOn();
    void dropDamaged(std::uint64_t next);
    void spread(double ticksPerField);

    FrameWalk _walk;
    double _statedTicks;        ///< For each field.
    double _ticksPerField = 0;  ///< Between the last two frames with a time.
    bool _isGrowing;
    bool _hasEnded = false;
    std::deque<std::uint64_t> _times;
    std::uint64_t _lastButOne = 0;     ///< Of the times that frames had themselves.
    std::deque<std::int64_t> _fields;  ///< Of the last frame with a time, and of those since.
};

}  // namespace quarnel::vision
