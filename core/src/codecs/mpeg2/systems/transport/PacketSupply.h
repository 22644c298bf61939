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
            supply(demultiplexer);
        }
        return _lent;
    }

    /// Passes over packets, for the sake of the tables among them.
    void drain(TransportDemultiplexer& demultiplexer) {
        unsigned short pid;
        std::uint64_t offset;
        while (decode(demultiplexer, pid, offset)) continue;
    }

    /// Answers `NEED_PACKET`. A stream that leaves packets unfinished on ever more PIDs loses the
    /// oldest, so that memory stays bounded.
    void supply(TransportDemultiplexer& demultiplexer) {
        if (_slots.size() == kMostPackets) {
            demultiplexer.remove(&_slots.front().packet);
            _slots.pop_front();
        }
        demultiplexer.add(&_slots.emplace_back().packet);
    }

    /// Takes all packets back.
    void withdraw(TransportDemultiplexer& demultiplexer) {
        for (Slot& slot : _slots) demultiplexer.remove(&slot.packet);
        _slots.clear();
        _lent = nullptr;
    }

    std::size_t size() const { return _slots.size(); }

private:
    static constexpr std::size_t kMostPackets = 512;

    struct Slot {
        Buffer payload;
        PESPacket packet{&payload};
    };

    std::list<Slot> _slots;
    PESPacket* _lent = nullptr;
};

}  // namespace quarnel::codecs::mpeg2
