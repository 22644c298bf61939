#include "Pace.h"

#include <algorithm>
#include <thread>
#include <utility>

namespace {

using Clock = std::chrono::steady_clock;
using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, kTicksPerSecond>>;

constexpr std::chrono::seconds kLongestDelay{1};
/// Between two looks at what the user does.
constexpr std::chrono::milliseconds kNap{50};
/// How much longer than the one before it a step may be.
constexpr std::int64_t kSlowing = 4;

}  // namespace

bool Pace::waitFor(std::int64_t time, Window& window) {
    const std::int64_t step = time - std::exchange(_lastTime, time);
    const std::int64_t usual = std::exchange(_lastStep, step);
    const bool isPause = step > std::max(kTicksPerSecond, kSlowing * usual);
    if (!isPause) _due += std::chrono::duration_cast<Clock::duration>(Ticks(step));
    // A player that was stopped for long goes on from there, and does not race.
    _due = std::max(_due, Clock::now() - kLongestDelay);
    while (Clock::now() < _due) {
        if (!window.update()) return false;
        std::this_thread::sleep_until(std::min(_due, Clock::now() + kNap));
    }
    return true;
}
