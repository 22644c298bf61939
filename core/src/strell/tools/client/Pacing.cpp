/*
 * Sets up a video decoder for a direction and speed, and works out how long a picture stays due
 * from the clock, the frames skipped and the timestamps.
 */
#include "core/src/strell/tools/client/Pacing.h"

#include <algorithm>

#include "libs/numerics/tnl_median.h"

namespace quarnel::strell::tools {

namespace {

/// Both in milliseconds. A longer period is a jump in the timestamps.
constexpr double kLongestReverseWait = 1000;
constexpr double kLongestPeriod = 2000;
// Presentation timestamps run at 90 kHz.
constexpr double kTicksPerMillisecond = 90;
constexpr std::size_t kPeriodsKept = 30;

}  // namespace

void restartDecoder(codecs::VideoDecoder& decoder, MediaSource::DirectionEnum direction) {
    decoder.reset();
    decoder.setFramesToSkip(0);
    decoder.setDirection(direction == MediaSource::FORWARD ? codecs::DirectionEnum::FORWARD
                                                           : codecs::DirectionEnum::REVERSE);
}

unsigned int framesToSkipAt(PlaybackSpeedEnum speed) {
    // A speed value of 2 gives (1 << 2) - 1 = 3 frames skipped for each one shown. Higher speeds
    // than SPEED_8X skip no more than it does.
    return (1u << std::min(speed, SPEED_8X)) - 1;
}

void awaitPicture(ClockTrigger& clock, const codecs::VideoDecoder& decoder,
                  MediaSource::DirectionEnum direction, bool clockWasReset) {
    if (direction == MediaSource::FORWARD) return clock.wait();
    const double period = clock.getPeriod();
    if (clockWasReset || !(period > 0)) return;

    // With 7 frames skipped where 3 are asked for, the picture stands for 8 / 4 = 2 periods. At 40
    // ms, a count of 30 would take 1200 ms and is cut to 1000 / 40 = 25.
    auto count = (decoder.getFramesSkipped() + 1ull) / (decoder.getFramesToSkip() + 1ull);
    if (count * period > kLongestReverseWait) {
        count = static_cast<unsigned long long>(kLongestReverseWait / period);
    }
    for (; count > 0; --count) clock.wait();
}

std::optional<double> FramePeriodMeter::add(std::optional<std::uint64_t> pts,
                                            unsigned int framesSkipped) {
    if (!_previousPTS) {
        _previousPTS = pts;
        return std::nullopt;
    }
    _frames += framesSkipped;
    if (!pts || pts == _previousPTS) {
        ++_frames;
        return std::nullopt;
    }

    // The smaller is taken from the larger because the timestamps are unsigned and fall in some
    // streams. A difference of 7200 over 2 frames gives 7200 / 2 / 90 = 40 ms.
    const std::uint64_t ticks = std::max(*pts, *_previousPTS) - std::min(*pts, *_previousPTS);
    const double period = static_cast<double>(ticks) / _frames / kTicksPerMillisecond;
    if (period > kLongestPeriod) {
        *this = {};
        return std::nullopt;
    }
    _previousPTS = pts;
    _frames = 1;
    _periods.push_back(period);
    // The newest period is included before the oldest is dropped, so the median covers up to 31
    // values.
    const double result = tnl_median(std::vector<double>(_periods.begin(), _periods.end()));
    if (_periods.size() > kPeriodsKept) _periods.pop_front();
    return result;
}

}  // namespace quarnel::strell::tools
