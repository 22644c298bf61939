/*
 * Turns a run of transport packets into a time line and picks the clock to believe. A packet can
 * yield two readings, its program clock reference and the presentation time of a picture that
 * starts in it, and both go through add(). That weighs them against the clock followed last, the
 * one given up and the first times of the rivals, so packets must come in one steady order,
 * forwards or backwards.
 */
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

std::optional<StreamClock::Time> StreamClock::follow(const TransportPacket& packet,
                                                     StreamChoice& video, bool isReverse) {
    const auto reference = readClockReference(packet);
    const auto time = reference ? add({packet.pid(), *reference}, isReverse) : std::nullopt;
    if (!packet.startsUnit() || bytes::ByteReader(packet.payload()).u24() != kStartCodePrefix) {
        return time;
    }
    Buffer header(TransportPacket::kSize);
    appendBytes(header, packet.payload());
    PESPacket picture(nullptr);
    // The claim is tested last because it may choose the stream, which a packet without a picture
    // time must not do.
    if (!picture.setHeader(&header) || !picture.hasPresentationTimestamp() ||
        !video.claims(packet.pid(), picture.isVideo())) {
        return time;
    }
    _lastPTS = picture.getPresentationTimestamp();
    // Beside a clock, a picture is news only where that stands, so no step of it is lost.
    const auto shown = add({kPictures | packet.pid(), _lastPTS}, isReverse);
    return shown ? shown : time;
}

std::optional<StreamClock::Time> StreamClock::add(const Reading& reading, bool isReverse) {
    if (!_last) return change(reading, reading.ticks);
    const auto ticksSince = [&](std::uint64_t earlier) {
        // Backwards, falling ticks count as time gone by, so the rules below hold for both
        // directions.
        return (isReverse ? -1 : 1) * distanceBetween(earlier, reading.ticks);
    };
    // A program clock is better than pictures, unless it still stands.
    const bool isBetter = _last->isPicture() && !reading.isPicture();
    if (isBetter && reading != _standing) return change(reading, reading.ticks);
    if (reading.source == _last->source) {
        const std::int64_t passed = ticksSince(_last->ticks);
        // Pictures are reordered; a clock is set back.
        if (passed < 0 && !reading.isPicture()) return change(reading, reading.ticks);
        // A clock that repeats its time leaves the rivals in place, so their patience goes on
        // adding up.
        if (passed != 0) _rivals.clear();
        _last = reading;
        return Time{reading.ticks, std::nullopt};
    }
    // The first time of a rival is kept until it is beaten: seen first at 1000, it takes over at
    // 181000, two seconds of 90 kHz ticks later, with 1000 as its start.
    std::uint64_t& start = _rivals.try_emplace(reading.source, reading.ticks).first->second;
    const std::int64_t passed = ticksSince(start);
    if (passed < 0) start = reading.ticks;
    if (passed < kPatience) return std::nullopt;
    _standing = _last;
    return change(reading, start);
}

StreamClock::Time StreamClock::change(const Reading& reading, std::uint64_t start) {
    _last = reading;
    _rivals.clear();
    return {reading.ticks, start};
}

}  // namespace quarnel::codecs::mpeg2
