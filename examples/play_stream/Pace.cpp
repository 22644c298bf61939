#include "Pace.h"

#include <algorithm>
#include <thread>

#include "Timeline.h"

namespace {

using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr Milliseconds kLongestPause{1000};
constexpr double kDefaultPeriod = 40;

}  // namespace

void Pace::waitFor(const FrameReader& frames) {
    const std::optional<std::int64_t> time = frames.place().time;
    Milliseconds step(time && _lastTime ? (*time - *_lastTime) * 1000.0 / kTicksPerSecond : 0);
    _lastTime = time;

    // Recordings that were joined leave a gap in the timestamps.
    if (step <= Milliseconds::zero() || step > kLongestPause) {
        double period = kDefaultPeriod;
        frames.decoder().getFramePeriod(period);
        step = Milliseconds(period);
    }
    using Clock = std::chrono::steady_clock;
    _due += std::chrono::duration_cast<Clock::duration>(step);
    // A player that was stopped for long goes on from there, and does not race.
    _due =
        std::max(_due, Clock::now() - std::chrono::duration_cast<Clock::duration>(kLongestPause));
    std::this_thread::sleep_until(_due);
}
