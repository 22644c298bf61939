#pragma once

#include <list>

#include "quarnel/base/Buffer.h"
#include "quarnel/codecs/mpeg2/systems/PESPacket.h"
#include "quarnel/codecs/mpeg2/systems/TransportDemultiplexer.h"

namespace quarnel::codecs::mpeg2 {

/// The packets in which one demultiplexer assembles, made as it asks for them.
class PacketSupply {
public:
    /// The next packet, which lasts until the next call; null when more input is needed.
    PESPacket* decode(TransportDemultiplexer& demultiplexer, unsigned short& pid,
                      std::uint64_t& offset) {
        if (_lent) demultiplexer.markUnused(_lent);
        while (demultiplexer.decode(_lent, pid, offset) == DecodeStatusEnum::NEED_PACKET) {
            demultiplexer.add(&_slots.emplace_back().packet);
        }
        return _lent;
    }

    /// Passes over packets, for the sake of the tables among them.
    void drain(TransportDemultiplexer& demultiplexer) {
        unsigned short pid;
        std::uint64_t offset;
        while (decode(demultiplexer, pid, offset)) continue;
    }

private:
    struct Slot {
        Buffer payload;
        PESPacket packet{&payload};
    };

    std::list<Slot> _slots;
    PESPacket* _lent = nullptr;
};

}  // namespace quarnel::codecs::mpeg2
