#pragma once

#include <map>
#include <optional>

#include "core/src/codecs/mpeg2/systems/transport/StreamChoice.h"
#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"

namespace quarnel::codecs::mpeg2 {

/// The base of the program clock reference in a transport packet.
std::optional<std::uint64_t> readClockReference(const TransportPacket& packet);

/// Tells the time by the packets of a transport stream. A program clock goes on when the camera
/// pauses, and without one. Where none does, as in a damaged stream, the pictures tell it.
class StreamClock {
public:
    /// In ticks of 90 kHz.
    struct Time {
        std::uint64_t ticks;
        /// There where the time has nothing to do with the last one, as after a change of clock:
        /// since when this one has gone on.
        std::optional<std::uint64_t> start;
    };

    /// Follows the clock on a given PID, or else the first.
    explicit StreamClock(std::optional<std::uint16_t> pid = std::nullopt) {
        if (pid) _last = Reading{*pid, 0};
    }

    /// Gives the time where that is news. The pictures are those of `video`, which a packet may
    /// choose. `isReverse` says that the last packets come first.
    std::optional<Time> follow(const TransportPacket& packet, StreamChoice& video,
                               bool isReverse = false);
    /// Of the last picture; 0 before the first.
    std::uint64_t lastPTS() const { return _lastPTS; }

private:
    static constexpr std::uint32_t kPictures = 1 << 16;

    struct Reading {
        bool operator==(const Reading&) const = default;
        bool isPicture() const { return source & kPictures; }

        std::uint32_t source;  ///< The PID, marked where the time is that of a picture.
        std::uint64_t ticks;
    };

    std::optional<Time> add(const Reading& reading, bool isReverse);
    Time change(const Reading& reading, std::uint64_t start);

    std::optional<Reading> _last;                    ///< Of the clock that is followed.
    std::optional<Reading> _standing;                ///< The last one of a clock that was given up.
    std::map<std::uint32_t, std::uint64_t> _rivals;  ///< The first times of others since `_last`.
    std::uint64_t _lastPTS = 0;
};

}  // namespace quarnel::codecs::mpeg2
