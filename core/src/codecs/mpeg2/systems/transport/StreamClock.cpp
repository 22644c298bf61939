#include "core/src/codecs/mpeg2/systems/transport/StreamClock.h"

#include "core/src/codecs/mpeg2/systems/StreamIDs.h"
#include "libs/bytes/ByteReader.h"
#include "quarnel/codecs/mpeg2/systems/AdaptationField.h"
#include "quarnel/codecs/mpeg2/systems/PESPacket.h"

namespace quarnel::codecs::mpeg2 {
namespace {

/// In ticks. A clock that has stood still while another went on for so long is given up.
constexpr std::uint64_t kPatience = 2 * 90000;
constexpr std::uint64_t kClockMask = (std::uint64_t{1} << 33) - 1;

/// More than half the clock's range when `second` comes before.
std::uint64_t ticksBetween(std::uint64_t first, std::uint64_t second, bool isReverse) {
    return (isReverse ? first - second : second - first) & kClockMask;
}

}  // namespace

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
    AdaptationField field;
    std::uint64_t ticks = 0;
    unsigned short extension = 0;
    if (!packet.hasAdaptationField() ||
        field.read(packet.afterHeader()) != ReadStatusEnum::COMPLETE ||
        !field.getProgramClockReference(ticks, extension)) {
        return std::nullopt;
    }
    return add({packet.pid(), ticks}, isReverse);
}

std::optional<StreamClock::Time> StreamClock::add(const Reading& reading, bool isReverse) {
    const bool isBetter = _last && _last->isPicture() && !reading.isPicture();
    if (!_last || (isBetter && reading != _standing)) return follow(reading, reading.ticks);
    if (reading.source == _last->source) {
        const std::uint64_t passed = ticksBetween(_last->ticks, reading.ticks, isReverse);
        // Pictures are reordered; a clock is set back.
        if (passed > kClockMask / 2 && !reading.isPicture()) return follow(reading, reading.ticks);
        if (passed != 0) _rivals.clear();
        _last = reading;
        return Time{reading.ticks, std::nullopt};
    }
    std::uint64_t& start = _rivals.try_emplace(reading.source, reading.ticks).first->second;
    const std::uint64_t passed = ticksBetween(start, reading.ticks, isReverse);
    if (passed > kClockMask / 2) start = reading.ticks;
    if (passed > kClockMask / 2 || passed < kPatience) return std::nullopt;
    _standing = _last;
    return follow(reading, start);
}

StreamClock::Time StreamClock::follow(const Reading& reading, std::uint64_t start) {
    _last = reading;
    _rivals.clear();
    return {reading.ticks, start};
}

}  // namespace quarnel::codecs::mpeg2
