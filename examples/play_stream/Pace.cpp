#include "Pace.h"

#include <algorithm>
#include <thread>

namespace {

using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr std::chrono::seconds kLongestDelay{1};
/// Between two looks at what the user does.
constexpr std::chrono::milliseconds kNap{50};
constexpr double kDefaultPeriod = 40;

}  // namespace

bool Pace::waitFor(const FrameReader& frames, Window& window) {
    double milliseconds = kDefaultPeriod;
    frames.decoder().getFramePeriod(milliseconds);
    if (const auto step = _steps.stepTo(frames.place().time)) {
        milliseconds = *step * 1000.0 / kTicksPerSecond;
    }
    _due += std::chrono::duration_cast<Clock::duration>(Milliseconds(milliseconds));
    // A player that was stopped for long goes on from there, and does not race.
    _due = std::max(_due, Clock::now() - kLongestDelay);
    while (Clock::now() < _due) {
        if (!window.update()) return false;
        std::this_thread::sleep_until(std::min(_due, Clock::now() + kNap));
    }
    return true;
}
