#pragma once

#include <chrono>
#include <cstdint>
#include <limits>
#include <optional>

#include "core/src/codecs/mpeg2/systems/transport/StreamClock.h"
#include "core/src/codecs/stream/MediaClock.h"
#include "quarnel/codecs/mpeg2/systems/PESPacket.h"
#include "quarnel/strell/protocol/MediaSource.h"
#include "quarnel/strell/protocol/Playback.h"

namespace quarnel::strell::tools {

/// Says how fast to deliver each block of an MPEG-2 stream, so that it has gone out by the latest
/// time in it. All bytes count, also those of sound, metadata and stuffing.
class ByteRateEstimator {
public:
    using Clock = std::chrono::steady_clock;

    /// Takes the times of a stream. What a new clock shows first means the latest time so far.
    void addTime(const codecs::mpeg2::StreamClock::Time& time);
    /// Takes every PES packet instead. Until there is video, which then tells the time, all do.
    void addPacket(const codecs::mpeg2::PESPacket& packet);
    /// How much media has begun since the last block.
    std::chrono::duration<double> timeSinceBlock() const { return _run.latest - _run.reached; }
    /// Follows the times of each block.
    void addBlock(unsigned int length, Clock::time_point now = Clock::now());

    // In bytes per second of media; 0 while unknown.

    /// For the block that was added last.
    unsigned int blockRate() const { return _blockRate; }
    /// Of the last seconds.
    unsigned int byteRate() const;

    /// After a pause. The rates stay until there are new ones.
    void restart() { _run = {}; }
    /// In reverse, the packets and blocks come from the last to the first.
    void turn(MediaSource::DirectionEnum direction) {
        _isReverse = direction == MediaSource::REVERSE;
        restart();
    }
    void setSpeed(PlaybackSpeedEnum speed, Clock::time_point now = Clock::now());

private:
    using Seconds = std::chrono::duration<double>;
    static constexpr Seconds kForever{std::numeric_limits<double>::infinity()};

    /// A moment, and how much of the run was to have been delivered by then.
    struct Reference {
        Clock::time_point moment;
        Seconds position;
    };

    /// One unbroken stretch of delivery. Its times are those of the media.
    struct Run {
        bool isTimed = false;
        codecs::MediaClock clock;
        Seconds latest{};
        Seconds reached{};          ///< The latest time when a block was added.
        double bytesSince = 0;      ///< Those that came after it.
        Seconds step = kForever;    ///< Between the last two times that were reached.
        Seconds period = kForever;  ///< The shorter of the last two steps.
        Seconds allotted{};         ///< The time given to all blocks so far.
        std::optional<Reference> reference;
    };

    void reachLatest();
    void measure(double bytes, Seconds time);

    Run _run;
    bool _hasVideo = false;
    bool _isReverse = false;
    double _recentBytes = 0;
    Seconds _recentTime{};
    unsigned int _blockRate = 0;
    PlaybackSpeedEnum _speed = SPEED_1X;
};

}  // namespace quarnel::strell::tools
