#include "Pace.h"

#include <algorithm>
#include <cmath>
#include <thread>

namespace {

using Clock = std::chrono::steady_clock;
using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, kTicksPerSecond>>;

constexpr std::chrono::seconds kLongestDelay{1};
/// Between two looks at what the user does.
constexpr std::chrono::milliseconds kNap{50};
constexpr double kDefaultPeriod = 40;

}  // namespace

bool Pace::waitFor(const FrameReader& frames, Window& window) {
    double milliseconds = kDefaultPeriod;
    frames.decoder().getFramePeriod(milliseconds);
    const std::int64_t step =
        _steps.stepTo(frames.place().time, std::llround(milliseconds * kTicksPerSecond / 1000));
    _due += std::chrono::duration_cast<Clock::duration>(Ticks(step));
    // A player that was stopped for long goes on from there, and does not race.
    _due = std::max(_due, Clock::now() - kLongestDelay);
    while (Clock::now() < _due) {
        if (!window.update()) return false;
        std::this_thread::sleep_until(std::min(_due, Clock::now() + kNap));
    }
    return true;
}
