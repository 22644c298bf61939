#include "quarnel/codecs/mpeg2/systems/ProgramReverseStreamDecoder.h"

#include "core/src/codecs/mpeg2/systems/program/ProgramState.h"
#include "core/src/codecs/stream/StartCodes.h"
#include "libs/bytes/ByteReader.h"

namespace quarnel::codecs::mpeg2 {
namespace {

/// Whether `unit` holds as many bytes as its length field announces.
bool isWhole(ByteSpan unit) {
    bytes::ByteReader in(unit);
    in.skip(kStartCodeLength + 1);
    return in.skip(in.u16());
}

}  // namespace

void ProgramReverseStreamDecoder::reset() {
    ProgramDemultiplexer::reset();
    _candidate.reset();
}

bool ProgramReverseStreamDecoder::take(ByteSpan chunk) {
    ByteWindow& input = state().input;
    // No unit that begins in this chunk or an earlier one can reach further.
    if (input.size() > kLongestUnit) input.dropBack(input.size() - kLongestUnit);
    if (!input.prepend(chunk)) {
        reset();
        return false;
    }
    state().baseOffset -= chunk.size();
    findCandidateBefore(chunk.size());
    return true;
}

// The input ends where the packet delivered last began. A start code whose unit would reach beyond
// that is a chance pattern in a payload, and is passed over.
bool ProgramReverseStreamDecoder::next(std::uint64_t& offset) {
    while (_candidate) {
        const std::size_t position = *_candidate;
        findCandidateBefore(position);
        ByteSpan unit = state().input.bytes().subspan(position);
        if (!isWhole(unit)) continue;
        if (unit[kStartCodeLength] == kProgramStreamMap) {
            state().readMap(unit);
            continue;
        }
        state().packet.reset();
        if (state().packet.read(unit) != ReadStatusEnum::COMPLETE) continue;
        state().input.dropBack(state().input.size() - position);
        offset = state().baseOffset + position;
        return true;
    }
    return false;
}

void ProgramReverseStreamDecoder::findCandidateBefore(std::size_t end) {
    const ByteSpan bytes = state().input.bytes();
    _candidate.reset();
    if (bytes.empty()) return;
    // The stream id must be there too.
    ByteSpan searched = bytes.first(std::min(end + kStartCodeLength, bytes.size()) - 1);
    while ((_candidate = findLastStartCode(searched))) {
        if (bytes[*_candidate + kStartCodeLength] >= kProgramStreamMap) return;
        searched = bytes.first(*_candidate);
    }
}

}  // namespace quarnel::codecs::mpeg2
