#pragma once

#include <array>
#include <list>
#include <map>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"

namespace quarnel::codecs::mpeg2 {

/// Transport packets that arrive latest first, and wait until the one that starts their unit has
/// come. Every operation takes constant time for each packet that it touches.
class BackwardQueue {
public:
    struct Entry {
        std::array<std::uint8_t, TransportPacket::kSize> bytes;
        std::uint64_t offset;

        TransportPacket packet() const { return TransportPacket(bytes); }
    };
    using Entries = std::list<Entry>;

    /// A full queue loses its latest packet.
    void push(ByteSpan packet, std::uint64_t offset);
    void clear();

    /// The latest packet that has not been dealt with; null when there is none.
    const Entry* current() const { return _unseen.empty() ? nullptr : &_unseen.front(); }

    // The ways to deal with it.
    void discard() { _unseen.pop_front(); }
    /// Keeps it until `takeUnit` for its PID.
    void defer();
    /// It, and the packets of its PID that were deferred, in stream order.
    Entries takeUnit();

private:
    // Both latest first. All deferred packets are later than the unseen ones.
    Entries _deferred;
    Entries _unseen;
    std::map<std::uint16_t, std::list<Entries::iterator>> _deferredByPID;
};

}  // namespace quarnel::codecs::mpeg2
