#pragma once

#include <cstdint>

#include "core/src/codecs/mpeg2/systems/transport/StreamClock.h"
#include "core/src/strell/tools/demultiplexing/StreamChoice.h"
#include "core/src/strell/tools/server/ByteRateEstimator.h"

namespace quarnel::strell::tools {

/// Tells an estimator the time by the packets of a transport stream, in either direction.
class TransportTimeline {
public:
    TransportTimeline(ByteRateEstimator& rate, StreamChoice& video) : _rate(rate), _video(video) {}

    /// Takes the next piece of `block`, in reverse off its end, and gives its length. It ends where
    /// a moment has passed, so that little media comes before its time, however sparse it is.
    std::size_t takePiece(codecs::ByteSpan block, MediaSource::DirectionEnum direction);
    /// Of the last picture; 0 before the first.
    std::uint64_t lastPTS() const { return _lastPTS; }
    /// For another place in the stream.
    void restart() {
        _clock = codecs::mpeg2::StreamClock();
        _lastPTS = 0;
    }

private:
    void read(const codecs::mpeg2::TransportPacket& packet, bool isReverse);
    void tell(const std::optional<codecs::mpeg2::StreamClock::Time>& time);

    ByteRateEstimator& _rate;
    StreamChoice& _video;
    codecs::mpeg2::StreamClock _clock;
    std::uint64_t _lastPTS = 0;
};

}  // namespace quarnel::strell::tools
