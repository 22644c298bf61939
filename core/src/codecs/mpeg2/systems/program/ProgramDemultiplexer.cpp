#include "quarnel/codecs/mpeg2/systems/ProgramDemultiplexer.h"

#include "core/src/codecs/mpeg2/systems/StreamIDs.h"
#include "core/src/codecs/stream/ByteWindow.h"
#include "core/src/codecs/stream/StartCodes.h"
#include "libs/bytes/ByteReader.h"
#include "quarnel/codecs/mpeg2/systems/ProgramReverseStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/ProgramStreamDecoder.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kLongestUnit = kUnitPrefixLength + kMaxUnitLength;

/// Whether `unit` holds as many bytes as its length field announces.
bool isWhole(ByteSpan unit) {
    bytes::ByteReader in(unit);
    in.skip(kStartCodeLength + 1);
    return in.skip(in.u16());
}

}  // namespace

struct ProgramState {
    bool initialized = false;
    ByteWindow input;
    std::uint64_t baseOffset = 0;  ///< Of the input's first byte.
    Buffer payload{kLongestUnit};
    PESPacket packet{&payload};
    std::optional<ProgramStreamMap> map;

    ReadStatusEnum readMap(ByteSpan& bytes) {
        ProgramStreamMap candidate;
        const ReadStatusEnum status = candidate.read(bytes);
        if (status == ReadStatusEnum::COMPLETE) map = std::move(candidate);
        return status;
    }
};

ProgramDemultiplexer::ProgramDemultiplexer() : _state(std::make_unique<ProgramState>()) {}
ProgramDemultiplexer::~ProgramDemultiplexer() = default;

bool ProgramDemultiplexer::initialize() {
    return _state->initialized = true;
}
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
    const auto chunk = wantsInput() ? takeBytes(data, length) : std::nullopt;
    return chunk && take(*chunk);
}

DecodeStatusEnum ProgramDemultiplexer::decode(PESPacket*& packet, std::uint64_t& offset) {
    packet = nullptr;
    if (!_state->initialized) return DecodeStatusEnum::NOT_INITIALIZED;
    if (!next(offset)) return DecodeStatusEnum::NEED_MORE_DATA;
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

// Forwards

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
            state().readMap(rest) == ReadStatusEnum::NEED_MORE_DATA)
            break;
        advance(std::max(input.size() - rest.size(), kStartCodeLength));
    }
    return false;
}

void ProgramStreamDecoder::advance(std::size_t count) {
    state().input.dropFront(count);
    state().baseOffset += count;
}

// Backwards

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
