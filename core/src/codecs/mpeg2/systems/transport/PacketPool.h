#pragma once

#include <list>
#include <optional>

#include "core/src/codecs/mpeg2/systems/transport/PIDTable.h"
#include "quarnel/codecs/mpeg2/systems/PESPacket.h"

namespace quarnel::codecs::mpeg2 {

/// The packets that a caller has lent to a demultiplexer. Each is free, being assembled for a PID,
/// or complete and waiting to be given back. Free packets are always empty.
class PacketPool {
public:
    void add(PESPacket* packet);
    bool remove(const PESPacket* packet);
    bool markUnused(const PESPacket* packet);
    void markAllUnused();
    void removeAll();

    /// The packet that is being assembled for `pid`, or else a free one, which from now on is.
    /// Null when there is neither.
    PESPacket* claim(std::uint16_t pid);
    /// Each ends the assembly that `claim` began.
    void complete(std::uint16_t pid);
    void abandon(std::uint16_t pid);

    PESPacket* findComplete(std::uint16_t pid) const;

private:
    struct Slot {
        PESPacket* packet;
        std::uint16_t pid = 0;
    };
    using Slots = std::list<Slot>;

    /// Moves the packet's slot to the end of `destination`.
    bool move(const PESPacket* packet, Slots& destination);
    void endAssembly(std::uint16_t pid, Slots& destination);

    // Each oldest first. Slots move between them without allocation.
    Slots _free;
    Slots _assembling;
    Slots _complete;
    PIDTable<std::optional<Slots::iterator>> _assemblies;
};

}  // namespace quarnel::codecs::mpeg2
