#include "core/src/codecs/mpeg2/systems/transport/StreamClock.h"

#include "core/src/codecs/mpeg2/systems/StreamIDs.h"
#include "core/src/codecs/stream/MediaTimes.h"
#include "libs/bytes/ByteReader.h"
#include "quarnel/codecs/mpeg2/systems/AdaptationField.h"
#include "quarnel/codecs/mpeg2/systems/PESPacket.h"

namespace quarnel::codecs::mpeg2 {
namespace {

/// In ticks. A clock that has stood still while another went on for so long is given up.
constexpr std::int64_t kPatience = 2 * kTicksPerSecond;

}  // namespace

std::optional<std::uint64_t> readClockReference(const TransportPacket& packet) {
    AdaptationField field;
    std::uint64_t base = 0;
    unsigned short extension = 0;
    const bool hasReference = packet.hasAdaptationField() &&
                              field.read(packet.afterHeader()) == ReadStatusEnum::COMPLETE &&
                              field.getProgramClockReference(base, extension);
    return hasReference ? std::optional(base) : std::nullopt;
}

std::optional<PictureTime> PictureTime::read(const TransportPacket& packet) {
    if (!packet.startsUnit() || bytes::ByteReader(packet.payload()).u24() != kStartCodePrefix) {
        return std::nullopt;
    }
    Buffer header(TransportPacket::kSize);
    appendBytes(header, packet.payload());
    PESPacket picture(nullptr);
    if (!picture.setHeader(&header) || !picture.hasPresentationTimestamp()) return std::nullopt;
    return PictureTime{picture.getPresentationTimestamp(), picture.isVideo()};
}

std::optional<StreamClock::Time> StreamClock::addPacket(const TransportPacket& packet,
                                                        bool isReverse) {
    const auto ticks = readClockReference(packet);
    return ticks ? add({packet.pid(), *ticks}, isReverse) : std::nullopt;
}

std::optional<StreamClock::Time> StreamClock::add(const Reading& reading, bool isReverse) {
    if (!_last) return follow(reading, reading.ticks);
    const auto ticksSince = [&](std::uint64_t earlier) {
        return (isReverse ? -1 : 1) * distanceBetween(earlier, reading.ticks);
    };
    // A program clock is better than pictures, unless it still stands.
    const bool isBetter = _last->isPicture() && !reading.isPicture();
    if (isBetter && reading != _standing) return follow(reading, reading.ticks);
    if (reading.source == _last->source) {
        const std::int64_t passed = ticksSince(_last->ticks);
        // Pictures are reordered; a clock is set back.
        if (passed < 0 && !reading.isPicture()) return follow(reading, reading.ticks);
        if (passed != 0) _rivals.clear();
        _last = reading;
        return Time{reading.ticks, std::nullopt};
    }
    std::uint64_t& start = _rivals.try_emplace(reading.source, reading.ticks).first->second;
    const std::int64_t passed = ticksSince(start);
    if (passed < 0) start = reading.ticks;
    if (passed < kPatience) return std::nullopt;
    _standing = _last;
    return follow(reading, start);
}

StreamClock::Time StreamClock::follow(const Reading& reading, std::uint64_t start) {
    _last = reading;
    _rivals.clear();
    return {reading.ticks, start};
}

}  // namespace quarnel::codecs::mpeg2
