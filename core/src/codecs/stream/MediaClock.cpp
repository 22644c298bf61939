/*
 * Turns 32-bit timestamps into a position that never goes back, by adding up forward steps of up
 * to a minute.
 */
#include "core/src/codecs/stream/MediaClock.h"

#include <utility>

#include "core/src/codecs/stream/MediaTimes.h"

namespace quarnel::codecs {

MediaClock::Ticks MediaClock::advance(std::uint32_t timestamp) {
    if (std::exchange(_previous, timestamp) == timestamp) return _position;
    // The signed difference survives the wrap: from 0xFFFFFF00 to 0x00000100 is a step of 512.
    const Ticks step(static_cast<std::int32_t>(timestamp - _latest.value_or(timestamp)));
    constexpr Ticks kLongestStep(kLongestPause);
    const bool isReordered = step < Ticks::zero() && step >= -kLongestStep;
    // A clock that stays behind has been set back.
    if (isReordered && ++_earlierOnes <= kMostReordered) return _position;

    if (step > Ticks::zero() && step <= kLongestStep) _position += step;
    _latest = timestamp;
    _earlierOnes = 0;
    return _position;
}

}  // namespace quarnel::codecs
