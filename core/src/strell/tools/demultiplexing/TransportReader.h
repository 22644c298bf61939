#pragma once

#include <functional>

#include "core/src/codecs/mpeg2/systems/transport/PacketSupply.h"
#include "quarnel/codecs/mpeg2/systems/ProgramAssociationTable.h"
#include "quarnel/codecs/mpeg2/systems/ProgramMapTable.h"

namespace quarnel::strell::tools {

/// Runs a borrowed demultiplexer: supplies its packets, and hands on what it finds.
class TransportReader {
public:
    /// Each gets only what is valid and complete, for the length of the call.
    struct Receivers {
        std::function<void(codecs::mpeg2::PESPacket&, unsigned short pid)> packet;
        std::function<void(codecs::mpeg2::ProgramAssociationTable&)> associations;
        std::function<void(codecs::mpeg2::ProgramMapTable&)> map;
    };

    enum class Progress { Advanced, NeedsData, OutOfMemory };

    TransportReader(codecs::mpeg2::TransportDemultiplexer& demultiplexer, Receivers receivers)
        : _demultiplexer(demultiplexer), _receivers(std::move(receivers)) {}

    bool read(const unsigned char* data, unsigned int length) {
        return _demultiplexer.read(data, length);
    }

    /// Handles one item.
    Progress step();
    /// Handles all that has been read; false when memory runs out.
    bool drain();
    void reset();

private:
    Progress supplyPacket();
    void handOnPacket(unsigned short pid);
    void handOnAssociations();
    void handOnMap(unsigned short pid);

    codecs::mpeg2::TransportDemultiplexer& _demultiplexer;
    Receivers _receivers;
    codecs::mpeg2::PacketSupply _packets;
};

}  // namespace quarnel::strell::tools
