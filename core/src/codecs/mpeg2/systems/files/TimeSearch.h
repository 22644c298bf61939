#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "core/src/codecs/mpeg2/systems/files/Timeline.h"

namespace quarnel::codecs {

/// Finds a time among the packets of a file by looking at few of them. The times rise, but for the
/// reordering of pictures, until they fall back or jump where a recording was interrupted.
class TimeSearch {
public:
    using Packet = Timeline::Packet;
    /// Gives the first packet from an offset on; null when there is none.
    using Probe = std::function<std::optional<Packet>(std::uint64_t offset)>;

    TimeSearch(Probe probe, std::uint64_t fileLength, std::uint64_t target)
        : _probe(std::move(probe)), _fileLength(fileLength), _target(target) {}

    /// A packet near `target`, or else the nearest of those that it has seen. Where a time comes
    /// more than once, that is the place to which the times rise or fall from `start`, if there is
    /// one. Null when it gives up.
    std::optional<Packet> find(std::uint64_t start);

private:
    std::uint64_t distanceOf(const Packet& packet) const;
    bool isFound() const;
    std::optional<Packet> probe(std::uint64_t offset);

    /// Whether the times rise from `low` to `next`, and that is not beyond the target.
    bool isClimbing(const Packet& low, const std::optional<Packet>& next) const;
    bool isDescending(const Packet& high, const std::optional<Packet>& next) const;
    /// Each goes as far as that is so.
    void climb(Packet low);
    void climb(Packet low, std::uint64_t end);
    void descend(Packet high);
    void descend(Packet high, std::uint64_t begin);
    /// Looks for places from which the target may be reached, all over the file.
    void searchParts();

    const Probe _probe;
    const std::uint64_t _fileLength;
    const std::uint64_t _target;
    std::optional<Packet> _nearest;
    int _probesLeft = 600;
};

}  // namespace quarnel::codecs
