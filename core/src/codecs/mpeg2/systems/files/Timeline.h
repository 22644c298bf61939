#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "core/src/codecs/stream/MediaTimes.h"
#include "quarnel/codecs/DirectionEnum.h"

namespace quarnel::codecs {

/// Counts a file's ticks on where the clock wraps, and where it goes back, as between joined
/// recordings: the first picture after a join follows the last one before it. A clock that goes
/// further ahead than by `longestPause` is that of another recording, too. Where a single packet
/// jumps, its time is damaged.
///
/// It knows every join of 64 MB. In longer files it marks a few packets throughout, and counts from
/// the nearest; what jumps by less than the time between two marks is overlooked, until `noteJoin`
/// tells of it.
class Timeline {
public:
    struct Packet {
        std::uint64_t decoded;  ///< Rises from packet to packet.
        std::uint64_t shown;    ///< When its picture is.
        std::uint64_t offset;
        bool isSequenceStart = false;  ///< Which all before it in a recording are shown before.

        bool operator==(const Packet& other) const {
            return decoded == other.decoded && shown == other.shown && offset == other.offset;
        }
    };
    /// Two neighbours.
    struct Jump {
        Packet before;
        Packet after;
    };
    /// Notices jumps from packet to packet.
    class Watch {
    public:
        explicit Watch(std::uint64_t range = kClockRange,
                       std::int64_t longestPause = kLongestOutage)
            : _range(range), _longestPause(longestPause) {}
        /// To be told of each packet in order.
        std::optional<Jump> follow(const Packet& packet);

    private:
        std::uint64_t _range;
        std::int64_t _longestPause;
        std::optional<Packet> _last;
        std::uint64_t _latest = 0;  ///< Of the times at which pictures are shown.
        /// The latest before that one. Others may come in between, or lead the first of a sequence.
        std::optional<std::uint64_t> _settled;
    };

    /// Gives one packet after another; null at the end.
    using Reader = std::function<std::optional<Packet>()>;
    using Open = std::function<Reader(std::uint64_t from, DirectionEnum direction)>;

    /// The ticks count from `origin`, the time at which the first picture is shown. A clock with a
    /// `range` of 0 never wraps.
    explicit Timeline(std::uint64_t origin, std::uint64_t range = kClockRange,
                      std::int64_t longestPause = kLongestOutage)
        : _origin(origin), _range(range), _longestPause(longestPause) {}

    /// Goes on to the end of the file, which may have grown.
    void extend(const Open& open, std::uint64_t fileLength);

    /// Tells of a jump, which may be known. Later ticks move with it.
    void noteJoin(const Open& open, const Jump& jump);

    /// Of a time that is found at the offset.
    std::int64_t ticksAt(std::uint64_t time, std::uint64_t offset) const;
    /// What `ticksAt` has added to or taken from the time since the origin, but for joins 0.
    std::int64_t shiftAt(std::uint64_t time, std::uint64_t offset) const;
    /// Of the picture that is shown last, which need not be the last in the file. `read` goes
    /// backwards.
    std::int64_t lastTicks(const Reader& read) const;
    /// Of the first place that has the time; null when there is none.
    std::optional<std::int64_t> ticksOf(std::uint64_t time) const;
    /// From which the times rise to that after so many ticks.
    std::uint64_t offsetBefore(std::int64_t ticks) const;
    /// Of the last packet that it knows.
    std::uint64_t end() const { return _marks.empty() ? 0 : _marks.back().packet.offset; }

private:
    struct Mark {
        Packet packet;
        std::int64_t ticks;  ///< When it is decoded.
    };

    std::int64_t distance(std::uint64_t from, std::uint64_t to) const {
        return distanceBetween(from, to, _range);
    }
    void begin(const Open& open);
    bool endsInJoin() const;
    void readOn(const Open& open);
    void takeSamples(const Open& open, std::uint64_t fileLength);
    std::optional<Jump> findJump(const Open& open, Packet before, Packet after) const;
    std::vector<std::int64_t> timesNear(const Open& open, const Packet& nearest, std::uint64_t from,
                                        DirectionEnum direction) const;
    void add(const Packet& packet);
    void addJoined(const Open& open, const Jump& jump);
    std::int64_t ticksAcross(const Open& open, const Jump& jump) const;
    bool isStray(const Open& open, const Jump& jump) const;

    std::uint64_t _origin;
    std::uint64_t _range;
    std::int64_t _longestPause;
    std::vector<Mark> _marks;  ///< By ascending offset.
};

}  // namespace quarnel::codecs
