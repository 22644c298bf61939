/*
 * Holds what demultiplexing needs whatever the direction of reading, and hands the caller's
 * settings, packets and queries to one shared TransportState. Input goes through read() to take(),
 * and results come from next(), which decode() wraps; a direction of reading is defined by these
 * two. Finished items stay in the state, from where the get() methods fetch them.
 */
#include "quarnel/codecs/mpeg2/systems/TransportDemultiplexer.h"

#include "core/src/codecs/mpeg2/systems/transport/TransportState.h"

namespace quarnel::codecs::mpeg2 {

// The constructor and destructor stand here because the unique_ptr can delete the state only where
// its type is complete.
TransportDemultiplexer::TransportDemultiplexer() : _state(std::make_unique<TransportState>()) {}
TransportDemultiplexer::~TransportDemultiplexer() = default;

void ignoreVideoLengths(TransportDemultiplexer& demultiplexer) {
    demultiplexer._state->hasVideoLengths = false;
}

std::uint64_t countLosses(const TransportDemultiplexer& demultiplexer) {
    return demultiplexer._state->losses;
}

void TransportDemultiplexer::setBaseOffset(std::uint64_t offset) {
    _state->baseOffset = offset;
}

void TransportDemultiplexer::add(PESPacket* packet) {
    _state->pool.add(packet);
}

void TransportDemultiplexer::add(std::list<PESPacket*>* packets) {
    // No list adds nothing, whereas remove() below reports it as a failure.
    if (!packets) return;
    for (PESPacket* packet : *packets) add(packet);
}

bool TransportDemultiplexer::remove(PESPacket* packet) {
    return _state->pool.remove(packet);
}

bool TransportDemultiplexer::remove(std::list<PESPacket*>* packets) {
    if (!packets) return false;
    bool foundAll = true;
    // The `&=` does not stop early, so the packets behind one that is not found are still removed.
    // An empty list gives true.
    for (PESPacket* packet : *packets) foundAll &= remove(packet);
    return foundAll;
}

bool TransportDemultiplexer::markUnused(PESPacket* packet) {
    return _state->pool.markUnused(packet);
}

// The reverse reader tests this as it cuts packets from its input, so those already queued are not
// affected. It holds for tables too: with PID 256 set, packets on PID 0 are dropped.
void TransportDemultiplexer::setSinglePID(unsigned short pid) {
    _state->singlePID = pid;
}
void TransportDemultiplexer::clearSinglePID() {
    _state->singlePID.reset();
}

void TransportDemultiplexer::setProgramNumber(unsigned short programNumber) {
    _state->directory.selectProgram(programNumber);
}

void TransportDemultiplexer::clearProgramNumber() {
    _state->directory.selectProgram(std::nullopt);
}

bool TransportDemultiplexer::read(const unsigned char* data, unsigned int length) {
    // Null data is refused even when the length is 0.
    return data && take({data, length});
}

bool TransportDemultiplexer::read(Buffer& data, unsigned int length) {
    const auto chunk = takeBytes(data, length);
    return chunk && take(*chunk);
}

DecodeStatusEnum TransportDemultiplexer::decode(DecodedTypeEnum& type, unsigned short& pid,
                                                std::uint64_t& offset) {
    return next(type, pid, offset);
}

DecodeStatusEnum TransportDemultiplexer::decode(DecodedTypeEnum& type, unsigned short& pid) {
    std::uint64_t offset = 0;
    return decode(type, pid, offset);
}

// Passes over tables and adaptation fields, which can still be fetched with get(), until a PES
// packet is complete or next() gives another status. That status goes to the caller as it is, with
// `packet` null.
DecodeStatusEnum TransportDemultiplexer::decode(PESPacket*& packet, unsigned short& pid,
                                                std::uint64_t& offset) {
    packet = nullptr;
    while (true) {
        DecodedTypeEnum type{};
        const DecodeStatusEnum status = decode(type, pid, offset);
        if (status != DecodeStatusEnum::DECODED) return status;
        if (type == DecodedTypeEnum::PES_PACKET && get(packet, pid)) return status;
    }
}

DecodeStatusEnum TransportDemultiplexer::decode(PESPacket*& packet, unsigned short& pid) {
    std::uint64_t offset = 0;
    return decode(packet, pid, offset);
}

bool TransportDemultiplexer::get(PESPacket*& packet, unsigned short pid) const {
    PESPacket* found = _state->pool.findComplete(pid);
    // Left as it was when nothing is found, so the caller must look at the result.
    if (found) packet = found;
    return found != nullptr;
}

bool TransportDemultiplexer::get(ProgramAssociationTable& table) const {
    const ProgramAssociationTable& held = _state->directory.associations();
    return held.isValid() && held.copy(table);
}

bool TransportDemultiplexer::get(ProgramMapTable& table, unsigned short programNumber) const {
    const ProgramMapTable* held = _state->directory.findMap(programNumber);
    return held && held->copy(table);
}

bool TransportDemultiplexer::getProgramNumber(unsigned short& programNumber,
                                              unsigned short pid) const {
    const ProgramAssociationTable& table = _state->directory.associations();
    // The PID of the network table counts as well, though it belongs to no program.
    return table.isProgram(pid, programNumber) || table.isNetwork(pid);
}

bool TransportDemultiplexer::get(AdaptationField& field, unsigned short pid) const {
    // One field is held for each PID, a later one replacing it.
    const auto held = _state->adaptationFields.find(pid);
    return held != _state->adaptationFields.end() && held->second.copy(field);
}

bool TransportDemultiplexer::clearAdaptationField(unsigned short pid) {
    // False when none was held; afterwards get() fails for this PID until another field is read.
    return _state->adaptationFields.erase(pid) > 0;
}

}  // namespace quarnel::codecs::mpeg2
