#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

namespace quarnel::codecs {

/// After 26.5 hours a time of 90 kHz ticks starts again at 0.
constexpr std::uint64_t kClockRange = std::uint64_t{1} << 33;

/// How far `to` is from `from`, by the shorter way round the clock. Negative when it comes before.
std::int64_t distanceBetween(std::uint64_t from, std::uint64_t to);

/// Counts a file's ticks on where the clock wraps, and where it jumps, as between joined
/// recordings. It marks a few packets throughout the file, and counts from the nearest. A leap
/// ahead by less than the time between two marks may be counted.
class Timeline {
public:
    struct Packet {
        std::uint64_t time;  ///< When it is decoded, as that rises from packet to packet.
        std::uint64_t offset;

        bool operator==(const Packet&) const = default;
    };
    /// Gives the first packet from an offset on; null when there is none.
    using Probe = std::function<std::optional<Packet>(std::uint64_t offset)>;

    /// The ticks count from `origin`, the time at which the first picture is shown.
    explicit Timeline(std::uint64_t origin) : _origin(origin) {}

    /// Goes on to the end of the file, which may have grown.
    void extend(const Probe& probe, std::uint64_t fileLength);

    /// Of a time that is found at the offset.
    std::int64_t ticksAt(std::uint64_t time, std::uint64_t offset) const;
    /// Of the first place that has the time; null when there is none.
    std::optional<std::int64_t> ticksOf(std::uint64_t time) const;
    /// From which the times rise to that after so many ticks.
    std::uint64_t offsetBefore(std::int64_t ticks) const;

private:
    struct Mark {
        Packet packet;
        std::int64_t ticks;
    };

    /// Two neighbours.
    struct Jump {
        Packet before;
        Packet after;
    };

    void add(const Packet& packet);
    /// The first packet of a recording, which follows the last mark.
    void addJoined(const Probe& probe, const Packet& first);
    static std::optional<Jump> findJump(const Probe& probe, Packet before, Packet after);

    std::uint64_t _origin;
    std::vector<Mark> _marks;
};

}  // namespace quarnel::codecs
