/*
 * Builds a steadily rising clock from timestamps that may be missing or jump back: such a frame
 * advances the total by the median step measured on the first frames.
 */
#include "FrameClock.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "FrameReader.h"

FrameClock::FrameClock(const std::string& path, const Program& program) {
    constexpr int kFramesMeasured = 10;
    FrameReader frames(path, program);
    std::vector<std::int64_t> steps;
    for (int i = 0; i < kFramesMeasured && frames.next(); ++i) {
        if (const auto step = stepTo(frames.place())) steps.push_back(*step);
    }
    // Forgets the last measured frame, or the first call of timestampOf would be compared with it.
    _lastTime.reset();
    std::ranges::sort(steps);
    if (!steps.empty()) _usualStep = steps[steps.size() / 2];
}

std::uint64_t FrameClock::timestampOf(const Place& frame) {
    _ticks += stepTo(frame).value_or(_usualStep);
    return _ticks * 1'000'000 / kTicksPerSecond;
}

std::optional<std::int64_t> FrameClock::stepTo(const Place& frame) {
    const auto before = std::exchange(_lastTime, frame.time);
    if (!before || !frame.time || *frame.time <= *before) return std::nullopt;
    return *frame.time - *before;
}
