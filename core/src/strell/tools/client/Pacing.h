#pragma once

#include <cstdint>
#include <deque>
#include <optional>

#include "quarnel/base/ClockTrigger.h"
#include "quarnel/codecs/VideoDecoder.h"
#include "quarnel/strell/protocol/MediaSource.h"
#include "quarnel/strell/protocol/Playback.h"

// How the client handlers steer a video decoder, and time its pictures.
namespace quarnel::strell::tools {

/// Readies the decoder for a new stretch of the stream, at normal speed.
void restartDecoder(codecs::VideoDecoder& decoder, MediaSource::DirectionEnum direction);

/// One picture in 1, 2, 4 or 8 is shown.
unsigned int framesToSkipAt(PlaybackSpeedEnum speed);

/// Waits until the picture that was just decoded is due. In reverse it stands for all the frames
/// that the decoder has stepped over, but for no more than a second.
void awaitPicture(ClockTrigger& clock, const codecs::VideoDecoder& decoder,
                  MediaSource::DirectionEnum direction, bool clockWasReset);

/// Finds the frame period of a stream that does not tell it, as the median of the latest ones.
class FramePeriodMeter {
public:
    /// Takes each picture shown. Gives the period in milliseconds whenever it has a new
    /// measurement.
    std::optional<double> add(std::optional<std::uint64_t> pts, unsigned int framesSkipped);

private:
    std::optional<std::uint64_t> _previousPTS;
    unsigned long long _frames = 1;
    std::deque<double> _periods;
};

}  // namespace quarnel::strell::tools
