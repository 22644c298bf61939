/*
 * Turns a transport or program stream into a sequence of its video packets, forward or backward.
 * The constructor creates one of two demultiplexers, and next() alternates between draining it and
 * feeding it another chunk. Each packet that is given leaves its offset and loss count behind for
 * the accessors, which describe that packet until the following call.
 */
#include "core/src/codecs/mpeg2/systems/files/PacketReader.h"

#include <algorithm>
#include <array>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "core/src/codecs/mpeg2/systems/transport/TransportState.h"
#include "core/src/codecs/stream/CodecGuard.h"
#include "core/src/codecs/stream/StartCodes.h"
#include "quarnel/codecs/mpeg2/systems/ProgramReverseStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/ProgramStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/TransportReverseStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"

namespace quarnel::codecs {
namespace {

using namespace mpeg2;

template <class Forward, class Reverse, class Base>
void start(std::unique_ptr<Base>& demultiplexer, DirectionEnum direction, std::uint64_t offset) {
    if (direction == DirectionEnum::FORWARD) {
        demultiplexer = std::make_unique<Forward>();
    } else {
        demultiplexer = std::make_unique<Reverse>();
    }
    demultiplexer->initialize();
    // The position comes from the chunk reader, which has already limited `from` to the file's
    // size; otherwise offsets counted from kEndOfFile would be meaningless.
    demultiplexer->setBaseOffset(offset);
}

}  // namespace

PacketReader::PacketReader(std::shared_ptr<ByteSource> source, Container container,
                           std::uint64_t from, DirectionEnum direction)
    : _chunks(std::move(source), from, direction), _pid(container.pid) {
    if (container.type != SystemUtilities::TRANSPORT_STREAM) {
        start<ProgramStreamDecoder, ProgramReverseStreamDecoder>(_program, direction,
                                                                 _chunks.position());
        return;
    }
    start<TransportStreamDecoder, TransportReverseStreamDecoder>(_transport, direction,
                                                                 _chunks.position());
    ignoreVideoLengths(*_transport);
    // Without a PID, all streams are decoded until decodeTransport() has chosen one.
    if (_pid) _transport->setSinglePID(*_pid);
}

const PESPacket* PacketReader::next(std::uint64_t limit) {
    // isAfterLoss() compares the two counts, so it covers what this call has passed through.
    _lossesBefore = _losses;
    for (;;) {
        // What was fed earlier is used up before the limit is looked at, so packets may still come
        // once it is reached. The limit applies to all bytes since construction.
        if (const PESPacket* packet = _transport ? decodeTransport() : decodeProgram()) {
            if (_transport) _losses = countLosses(*_transport);
            _packet = packet;
            return packet;
        }
        if (_amount >= limit) return nullptr;
        const Bytes bytes = _chunks.next().bytes;
        _amount += bytes.size();
        const auto feed = [&](auto& demultiplexer) {
            return demultiplexer->read(bytes.data(), static_cast<unsigned int>(bytes.size()));
        };
        if (bytes.empty() || !(_transport ? feed(_transport) : feed(_program))) return nullptr;
    }
}

std::optional<Timeline::Packet> PacketReader::nextTimes(std::uint64_t limit) {
    while (const PESPacket* packet = next(limit)) {
        if (packet->hasPresentationTimestamp()) return times();
    }
    return std::nullopt;
}

Timeline::Packet PacketReader::times() const {
    const std::uint64_t shown = _packet->getPresentationTimestamp();
    // A packet with only a presentation time is decoded at that same time.
    return {_packet->hasDecodingTimestamp() ? _packet->getDecodingTimestamp() : shown, shown,
            _offset, isSequenceStart()};
}

bool PacketReader::isSequenceStart() const {
    constexpr int kDelimiter = 9, kSequenceParameterSet = 7;
    constexpr unsigned int kReach = 32;
    const Buffer& payload = *_packet->getPayload();
    const auto codec = findCodec(payload);
    if (codec != VideoCodec::H264) return codec == VideoCodec::MPEG2;

    // The zeros behind a shorter payload form no start code, so they add no unit.
    std::array<std::uint8_t, kReach> start{};
    payload.peek(start.data(), std::min<unsigned int>(kReach, payload.getLength()));
    // The first unit that is no delimiter decides. In 00 00 01 09 F0 00 00 01 67, 0x09 has type 9
    // and is skipped, and 0x67 & 0x1F is 7, a sequence parameter set; 0x65 instead would give 5
    // and thus false. The bound keeps the type byte within the array.
    for (auto at = findStartCode(start); at && *at + kStartCodeLength < start.size();
         at = findStartCode(start, *at + 1)) {
        const int type = start[*at + kStartCodeLength] & 0x1F;
        if (type != kDelimiter) return type == kSequenceParameterSet;
    }
    return false;
}

const PESPacket* PacketReader::decodeTransport() {
    unsigned short pid;
    while (const PESPacket* packet = _pool.decode(*_transport, pid, _offset)) {
        // The first video packet met settles the PID for good; in reverse that is one near the end
        // of the range.
        if (!_pid && packet->isVideo()) _pid = pid;
        if (_pid == pid) return packet;
    }
    return nullptr;
}

const PESPacket* PacketReader::decodeProgram() {
    PESPacket* packet;
    while (_program->decode(packet, _offset) == DecodeStatusEnum::DECODED) {
        // Video of any stream is given here, as `_pid` plays no part in a program stream.
        if (packet->isVideo()) return packet;
    }
    return nullptr;
}

}  // namespace quarnel::codecs
