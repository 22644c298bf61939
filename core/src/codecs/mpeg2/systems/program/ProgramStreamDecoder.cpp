/*
 * Reads a program stream forwards. `next` has `seekPacket` find a packet, then feeds it input
 * until it is complete, over several calls if need be. Bytes that are dealt with leave the input
 * through `advance`, which keeps the base offset in step with them.
 */
#include "quarnel/codecs/mpeg2/systems/ProgramStreamDecoder.h"

#include "core/src/codecs/mpeg2/systems/program/ProgramState.h"
#include "core/src/codecs/stream/StartCodes.h"

namespace quarnel::codecs::mpeg2 {

void ProgramStreamDecoder::reset() {
    ProgramDemultiplexer::reset();
    _packetOffset.reset();
}

bool ProgramStreamDecoder::take(ByteSpan chunk) {
    return state().input.append(chunk);
}

bool ProgramStreamDecoder::next(std::uint64_t& offset) {
    while (_packetOffset || seekPacket()) {
        ByteSpan rest = state().input.bytes();
        const ReadStatusEnum status = state().packet.read(rest);
        advance(state().input.size() - rest.size());
        // `_packetOffset` stays set, so the next call goes on with this packet instead of seeking.
        if (status == ReadStatusEnum::NEED_MORE_DATA) break;
        offset = *_packetOffset;
        _packetOffset.reset();
        if (status == ReadStatusEnum::COMPLETE) return true;
    }
    return false;
}

/// Brings the start code of a PES packet to the front of the input, reading any maps on the way.
bool ProgramStreamDecoder::seekPacket() {
    const ByteWindow& input = state().input;
    while (input.size() > kStartCodeLength) {
        // The last byte is kept out of the search so that a start code found has its stream id.
        // Without one, the last three bytes stay, as they may begin one.
        const auto start = findStartCode(input.bytes().first(input.size() - 1));
        advance(start.value_or(input.size() - kStartCodeLength));
        if (!start) break;

        ByteSpan rest = input.bytes();
        const std::uint8_t streamID = rest[kStartCodeLength];
        if (streamID > kProgramStreamMap) {
            state().packet.reset();
            _packetOffset = state().baseOffset;
            return true;
        }
        if (streamID == kProgramStreamMap &&
            state().readMap(rest) == ReadStatusEnum::NEED_MORE_DATA) {
            break;
        }
        // A map that was read goes as a whole. Otherwise `rest` is unchanged and only the start
        // code goes: max(0, 3) = 3.
        advance(std::max(input.size() - rest.size(), kStartCodeLength));
    }
    return false;
}

void ProgramStreamDecoder::advance(std::size_t count) {
    state().input.dropFront(count);
    state().baseOffset += count;
}

}  // namespace quarnel::codecs::mpeg2
