#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "core/src/strell/tools/demultiplexing/StreamChoice.h"
#include "core/src/strell/tools/server/ByteRateEstimator.h"

namespace quarnel::strell::tools {

/// Tells an estimator the time by the packets of a transport stream, in either direction. A program
/// clock goes on when the camera pauses, and without one. Where none does, the pictures tell it.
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
        _clock.reset();
        _rivals.clear();
        _standing.reset();
        _lastPTS = 0;
    }

private:
    struct Reading {
        static constexpr unsigned int kPictures = 1 << 16;

        bool operator==(const Reading&) const = default;
        bool isPicture() const { return source & kPictures; }

        unsigned int source;  ///< The PID, marked where the time is that of a picture.
        std::uint64_t ticks;
    };

    void read(const codecs::mpeg2::TransportPacket& packet);
    void add(const Reading& reading);
    void follow(Reading reading);
    std::uint64_t ticksBetween(std::uint64_t first, std::uint64_t second) const;

    ByteRateEstimator& _rate;
    StreamChoice& _video;
    bool _isReverse = false;
    std::optional<Reading> _clock;                  ///< The last one of the clock that is followed.
    std::map<unsigned int, std::uint64_t> _rivals;  ///< The first times of others since that.
    std::optional<Reading> _standing;               ///< Of a clock that was given up.
    std::uint64_t _lastPTS = 0;
};

}  // namespace quarnel::strell::tools
