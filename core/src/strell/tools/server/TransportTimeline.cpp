#include "core/src/strell/tools/server/TransportTimeline.h"

#include "core/src/codecs/mpeg2/systems/StreamIDs.h"
#include "core/src/strell/tools/server/AnnotationMultiplexer.h"
#include "libs/bytes/ByteReader.h"
#include "quarnel/codecs/mpeg2/systems/AdaptationField.h"

namespace quarnel::strell::tools {

using namespace codecs::mpeg2;
using codecs::ByteSpan;

namespace {

constexpr std::size_t kPacketSize = TransportPacket::kSize;
constexpr std::chrono::milliseconds kMoment{100};
/// In ticks. A clock that has stood still while another went on for so long is given up.
constexpr std::uint64_t kPatience = 2 * 90000;
constexpr std::uint64_t kClockMask = (std::uint64_t{1} << 33) - 1;

std::optional<std::uint64_t> readClock(const TransportPacket& packet) {
    AdaptationField field;
    std::uint64_t ticks = 0;
    unsigned short extension = 0;
    if (!packet.hasAdaptationField() ||
        field.read(packet.afterHeader()) != ReadStatusEnum::COMPLETE ||
        !field.getProgramClockReference(ticks, extension)) {
        return std::nullopt;
    }
    return ticks;
}

}  // namespace

std::size_t TransportTimeline::takePiece(ByteSpan block, MediaSource::DirectionEnum direction) {
    _isReverse = direction == MediaSource::REVERSE;
    const std::size_t size = block.size();
    const std::size_t begin = synchronize(block, 0).value_or(_isReverse ? size % kPacketSize : 0);
    const std::size_t count = (size - begin) / kPacketSize;
    // Parts of packets are left for the next block.
    std::size_t length = _isReverse ? size - begin : begin + count * kPacketSize;
    for (std::size_t index = 0; index < count; ++index) {
        const std::size_t at = begin + (_isReverse ? count - 1 - index : index) * kPacketSize;
        const TransportPacket packet(block.subspan(at).first<kPacketSize>());
        if (packet.hasSyncByte()) read(packet);
        // The media before a time is due by then; in reverse, that from there on.
        const std::size_t due = _isReverse ? size - at : at;
        if (due == 0 || _rate.timeSinceBlock() < kMoment) continue;
        length = due;
        break;
    }
    if (length > 0) _rate.addBlock(static_cast<unsigned int>(length));
    return length;
}

void TransportTimeline::read(const TransportPacket& packet) {
    if (const auto ticks = readClock(packet)) add({packet.pid(), *ticks});
    if (!packet.startsUnit() || bytes::ByteReader(packet.payload()).u24() != kStartCodePrefix) {
        return;
    }
    Buffer header(kPacketSize);
    codecs::appendBytes(header, packet.payload());
    PESPacket picture(nullptr);
    if (picture.setHeader(&header) && _video.claims(packet.pid(), picture.isVideo()) &&
        picture.hasPresentationTimestamp()) {
        _lastPTS = picture.getPresentationTimestamp();
        add({Reading::kPictures | packet.pid(), _lastPTS});
    }
}

void TransportTimeline::add(const Reading& reading) {
    const bool isBetter = _clock && _clock->isPicture() && !reading.isPicture();
    if (!_clock || (isBetter && reading != _standing)) return follow(reading);
    if (reading.source == _clock->source) {
        const std::uint64_t passed = ticksBetween(_clock->ticks, reading.ticks);
        // Pictures are reordered; a clock is set back.
        if (passed > kClockMask / 2 && !reading.isPicture()) return follow(reading);
        if (passed != 0) _rivals.clear();
        _clock = reading;
        return _rate.addClock(reading.ticks);
    }
    const auto first = _rivals.try_emplace(reading.source, reading.ticks).first;
    const std::uint64_t passed = ticksBetween(first->second, reading.ticks);
    if (passed > kClockMask / 2) {
        first->second = reading.ticks;
    } else if (passed >= kPatience) {
        _standing = _clock;
        follow({reading.source, first->second});
        add(reading);
    }
}

void TransportTimeline::follow(Reading reading) {
    _clock = reading;
    _rivals.clear();
    _rate.changeClock();
    _rate.addClock(reading.ticks);
}

std::uint64_t TransportTimeline::ticksBetween(std::uint64_t first, std::uint64_t second) const {
    return (_isReverse ? first - second : second - first) & kClockMask;
}

}  // namespace quarnel::strell::tools
