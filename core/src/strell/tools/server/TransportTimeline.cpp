/*
 * Cuts blocks of a transport stream into pieces of about a moment each, and feeds an estimator the
 * times and lengths that it needs for the byte rate. Each packet's clock and picture times are
 * told before the piece is measured, and the finished piece is then added as a block.
 */
#include "core/src/strell/tools/server/TransportTimeline.h"

#include <chrono>

#include "core/src/strell/tools/server/AnnotationMultiplexer.h"

namespace quarnel::strell::tools {

using namespace codecs::mpeg2;
using codecs::ByteSpan;

namespace {

constexpr std::size_t kPacketSize = TransportPacket::kSize;
constexpr std::chrono::milliseconds kMoment{100};

}  // namespace

std::size_t TransportTimeline::takePiece(ByteSpan block, MediaSource::DirectionEnum direction) {
    const bool isReverse = direction == MediaSource::REVERSE;
    const std::size_t size = block.size();
    // Without a packet start to go by, reverse blocks are taken to end with a whole packet, and
    // forward ones to begin with one.
    const std::size_t begin = synchronize(block, 0).value_or(isReverse ? size % kPacketSize : 0);
    // With packets of 188 bytes, a block of 1000 whose first packet begins at 10 has 5 whole ones.
    // Forward, the piece may reach 950; in reverse it may be the last 990.
    const std::size_t count = (size - begin) / kPacketSize;
    // Parts of packets are left for the next block.
    std::size_t length = isReverse ? size - begin : begin + count * kPacketSize;
    for (std::size_t index = 0; index < count; ++index) {
        const std::size_t at = begin + (isReverse ? count - 1 - index : index) * kPacketSize;
        const TransportPacket packet(block.subspan(at).first<kPacketSize>());
        if (packet.hasSyncByte()) read(packet, isReverse);
        // The media before a time is due by then; in reverse, that from there on.
        const std::size_t due = isReverse ? size - at : at;
        // The packet that ends a forward piece opens the next, where `due` is 0, so a piece is
        // never cut to nothing.
        if (due > 0 && _rate.timeSinceBlock() >= kMoment) {
            length = due;
            break;
        }
    }
    if (length > 0) _rate.addBlock(static_cast<unsigned int>(length));
    return length;
}

void TransportTimeline::read(const TransportPacket& packet, bool isReverse) {
    tell(_clock.addPacket(packet, isReverse));
    const auto picture = PictureTime::read(packet);
    if (!picture || !_video.claims(packet.pid(), picture->isVideo)) return;
    _lastPTS = picture->pts;
    tell(_clock.addPicture(packet.pid(), picture->pts, isReverse));
}

void TransportTimeline::tell(const std::optional<StreamClock::Time>& time) {
    if (!time) return;
    if (time->start) {
        // Comes first, so that the new start is not measured against the old clock.
        _rate.changeClock();
        _rate.addTime(*time->start);
    }
    _rate.addTime(time->ticks);
}

}  // namespace quarnel::strell::tools
