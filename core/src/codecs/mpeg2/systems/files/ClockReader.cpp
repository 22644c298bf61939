/*
 * Collects the clock references of one PID by scanning a source in chunks of whole packets. The
 * start is first moved to a packet's edge; then next() takes chunks until one yields references,
 * which scan() queues in the order of reading.
 */
#include "core/src/codecs/mpeg2/systems/files/ClockReader.h"

#include "core/src/codecs/mpeg2/systems/transport/StreamClock.h"

namespace quarnel::codecs {
namespace {

using namespace mpeg2;

constexpr std::size_t kPacketSize = TransportPacket::kSize;
/// Packets are told by so many in a row.
constexpr std::size_t kSurePackets = 3;
/// How far they are looked for on either side of a place.
constexpr std::uint64_t kReach = kSurePackets * kPacketSize;

/// Moves `from` to the edge of a packet, so that none is cut between two chunks.
std::uint64_t align(ByteSource& source, std::uint64_t from, DirectionEnum direction) {
    from = std::min(from, source.size());
    const std::uint64_t begin = from - std::min(from, kReach);
    const std::size_t phase = findPackets(source.read(begin, 2 * kReach), 0, kSurePackets);
    // How far `from` lies beyond an edge. With packets of 188 bytes from 0 on and `from` 1000,
    // `begin` is 436, the phase 128 and this 60, so reverse starts at 940 and forward at 1128.
    const std::uint64_t beyond = (from - begin + kPacketSize - phase % kPacketSize) % kPacketSize;
    if (direction == DirectionEnum::REVERSE || beyond == 0) return from - std::min(beyond, from);
    return from + kPacketSize - beyond;
}

}  // namespace

ClockReader::ClockReader(std::shared_ptr<ByteSource> source, std::optional<unsigned short> pid,
                         std::uint64_t from, DirectionEnum direction)
    : _pid(pid),
      _direction(direction),
      _chunks(source, align(*source, from, direction), direction, 88 * kPacketSize) {}

std::optional<Timeline::Packet> ClockReader::next(std::uint64_t limit) {
    while (_found.empty()) {
        // Tested before a chunk is read, so the amount may pass the limit by part of one. It
        // counts from construction, not from this call.
        if (_amount >= limit) return std::nullopt;
        const Chunk chunk = _chunks.next();
        if (chunk.bytes.empty()) return std::nullopt;
        _amount += chunk.bytes.size();
        scan(chunk);
    }
    const Timeline::Packet reference = _found.front();
    _found.pop_front();
    return reference;
}

void ClockReader::scan(const Chunk& chunk) {
    const ByteSpan bytes = chunk.bytes;
    for (std::size_t at = findPackets(bytes, 0, kSurePackets); at + kPacketSize <= bytes.size();
         at += kPacketSize) {
        const TransportPacket packet(bytes.subspan(at).first<kPacketSize>());
        // Without a PID, packets of any are tried until one has a reference, and its PID is kept
        // from then on.
        if (!packet.hasSyncByte() || _pid.value_or(packet.pid()) != packet.pid()) continue;
        const auto ticks = readClockReference(packet);
        if (!ticks) continue;
        _pid = packet.pid();
        // A chunk is scanned in file order even in reverse, where inserting at the front puts its
        // last reference first. The queue is empty whenever a scan begins.
        _found.insert(_direction == DirectionEnum::FORWARD ? _found.end() : _found.begin(),
                      {*ticks, *ticks, chunk.offset + at});
    }
}

}  // namespace quarnel::codecs
