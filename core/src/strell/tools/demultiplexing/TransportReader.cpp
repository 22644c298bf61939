/*
 * Drives a borrowed demultiplexer one decode at a time. Each step either supplies the packet the
 * demultiplexer asks for or hands a decoded packet or table to the receivers, and tells whether to
 * go on. drain, called after a read, repeats this until data or memory runs out.
 */
#include "core/src/strell/tools/demultiplexing/TransportReader.h"

namespace quarnel::strell::tools {

using namespace codecs::mpeg2;

TransportReader::Progress TransportReader::step() {
    DecodedTypeEnum type{};
    unsigned short pid = 0;
    const DecodeStatusEnum status = _demultiplexer.decode(type, pid);
    if (status == DecodeStatusEnum::NEED_PACKET) return supplyPacket();
    if (status != DecodeStatusEnum::DECODED) return Progress::NeedsData;

    if (type == DecodedTypeEnum::PES_PACKET) handOnPacket(pid);
    if (type == DecodedTypeEnum::PROGRAM_ASSOCIATION_TABLE) handOnAssociations();
    if (type == DecodedTypeEnum::PROGRAM_MAP_TABLE) handOnMap(pid);
    return Progress::Advanced;
}

bool TransportReader::drain() {
    Progress progress = step();
    while (progress == Progress::Advanced) progress = step();
    return progress == Progress::NeedsData;
}

void TransportReader::reset() {
    _demultiplexer.reset();
    _packets.withdraw(_demultiplexer);
}

TransportReader::Progress TransportReader::supplyPacket() {
    try {
        _packets.supply(_demultiplexer);
        return Progress::Advanced;
    } catch (const std::bad_alloc&) {
        return Progress::OutOfMemory;
    }
}

// The packet goes back to the demultiplexer as soon as the receiver returns, so a receiver must
// copy what it wants to keep.
void TransportReader::handOnPacket(unsigned short pid) {
    PESPacket* packet = nullptr;
    if (!_demultiplexer.get(packet, pid)) return;
    _receivers.packet(*packet, pid);
    _demultiplexer.markUnused(packet);
}

void TransportReader::handOnAssociations() {
    ProgramAssociationTable table;
    if (_demultiplexer.get(table) && table.isComplete()) _receivers.associations(table);
}

void TransportReader::handOnMap(unsigned short pid) {
    unsigned short program = 0;
    ProgramMapTable table;
    // Maps are fetched by program number, not by PID, so the number is looked up first.
    if (_demultiplexer.getProgramNumber(program, pid) && _demultiplexer.get(table, program) &&
        table.isValid()) {
        _receivers.map(table);
    }
}

}  // namespace quarnel::strell::tools
