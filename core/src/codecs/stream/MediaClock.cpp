#include "core/src/codecs/stream/MediaClock.h"

#include <utility>

namespace quarnel::codecs {
namespace {

/// A longer step is no pause of the camera, but a jump to another clock.
constexpr std::chrono::minutes kLongestStep{1};
/// H.264 holds back no more pictures than this, so that a clock that stays behind has been set
/// back.
constexpr int kMostReordered = 16;

}  // namespace

MediaClock::Ticks MediaClock::advance(std::uint32_t timestamp) {
    if (std::exchange(_previous, timestamp) == timestamp) return _position;
    const Ticks step(static_cast<std::int32_t>(timestamp - _latest.value_or(timestamp)));
    const bool isReordered = step < Ticks::zero() && step >= -kLongestStep;
    if (isReordered && ++_earlierOnes <= kMostReordered) return _position;

    if (step > Ticks::zero() && step <= kLongestStep) _position += step;
    _latest = timestamp;
    _earlierOnes = 0;
    return _position;
}

}  // namespace quarnel::codecs
