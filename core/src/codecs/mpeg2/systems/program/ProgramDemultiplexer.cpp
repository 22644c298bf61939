/*
 * Holds what the two reading directions share: input goes in through `take` and packets come out
 * through `next`, both left to the derived decoders, while the state that they work on stays here.
 */
#include "quarnel/codecs/mpeg2/systems/ProgramDemultiplexer.h"

#include "core/src/codecs/mpeg2/systems/program/ProgramState.h"

namespace quarnel::codecs::mpeg2 {

ProgramDemultiplexer::ProgramDemultiplexer() : _state(std::make_unique<ProgramState>()) {}
ProgramDemultiplexer::~ProgramDemultiplexer() = default;

void ProgramDemultiplexer::setBaseOffset(std::uint64_t offset) {
    _state->baseOffset = offset;
}

void ProgramDemultiplexer::reset() {
    _state->input.clear();
    _state->packet.reset();
    _state->map.reset();
}

bool ProgramDemultiplexer::read(const unsigned char* data, unsigned int length) {
    return data && wantsInput() && take({data, length});
}

bool ProgramDemultiplexer::read(Buffer& data, unsigned int length) {
    // Bytes are taken from `data` only if input is wanted, so a refusal for that reason leaves the
    // buffer as it was.
    const auto chunk = wantsInput() ? takeBytes(data, length) : std::nullopt;
    return chunk && take(*chunk);
}

DecodeStatusEnum ProgramDemultiplexer::decode(PESPacket*& packet, std::uint64_t& offset) {
    packet = nullptr;
    if (!next(offset)) return DecodeStatusEnum::NEED_MORE_DATA;
    // This points into the state, so a later `decode` or `reset` can overwrite the packet that the
    // caller holds.
    packet = &_state->packet;
    return DecodeStatusEnum::DECODED;
}

DecodeStatusEnum ProgramDemultiplexer::decode(PESPacket*& packet) {
    std::uint64_t offset = 0;
    return decode(packet, offset);
}

bool ProgramDemultiplexer::get(ProgramStreamMap& map) const {
    return _state->map && _state->map->copy(map);
}

}  // namespace quarnel::codecs::mpeg2
