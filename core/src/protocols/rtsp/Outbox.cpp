/*
 * Cycles between gathering and emptying: `prepare` and `add` alternate until the outbox closes,
 * then `take` lends one packet at a time, and the next period begins where the last one ended.
 * Entries that have left stay in `_held`, counted by `_sent`, because the due times and
 * `countUnfinished` still need them.
 */
#include "core/src/protocols/rtsp/Outbox.h"

#include <algorithm>

namespace quarnel::protocols::rtsp {
namespace {

constexpr std::size_t kMostPackets = 2048;
/// A longer period is a gap in the media, which must not hold back the picture before it.
constexpr Outbox::Ticks kLongestSpread = std::chrono::milliseconds(250);

}  // namespace

void Outbox::restart() {
    _clocks.clear();
    _begin = _end = {};
    _isClosed = false;
}

void Outbox::clear() {
    _held.clear();
    _sent = 0;
    _isClosed = false;
}

Outbox::Item& Outbox::prepare() {
    _item.packet = rtp::RTPPacket(&_item.payload);
    return _item;
}

void Outbox::add() {
    Buffer bytes(2048);
    _item.packet.write(bytes);
    const std::uint32_t timestamp = _item.packet.getTimestamp();
    _held.push_back({codecs::takeUnreadBytes(bytes), timestamp, _item.stream});
    // A stream that begins later begins then.
    auto& clock = _clocks.try_emplace(_item.stream, _end).first->second;
    // A reordered picture's earlier time counts as `_begin`, so it keeps the period open.
    _end = std::max(_begin, clock.advance(timestamp));
    if (_end > _begin) _spread = std::min(_end - _begin, kLongestSpread);
    _isClosed = _end > _begin || _held.size() >= kMostPackets;
}

Outbox::Ticks Outbox::getDueTime() const {
    if (isGathering()) return _begin;
    // With a spread of 3600 ticks and 4 packets held, they are due 0, 900, 1800 and 2700 ticks
    // after `_begin`.
    return _begin + _spread * static_cast<std::int64_t>(_sent) / std::ssize(_held);
}

std::size_t Outbox::countUnfinished() const {
    const auto nextToLeave = _held.begin() + static_cast<std::ptrdiff_t>(_sent);
    // Searches from the back for the last packet whose picture has partly left. With pictures A A
    // B A B and one packet sent, it stops at the third A and gives 4 - 1 = 3.
    for (std::size_t end = _held.size(); end > _sent; --end) {
        const Held& last = _held[end - 1];
        const auto isOfSamePicture = [&](const Held& held) {
            return held.timestamp == last.timestamp && held.stream == last.stream;
        };
        if (std::any_of(_held.begin(), nextToLeave, isOfSamePicture)) return end - _sent;
    }
    return 0;
}

Outbox::Item& Outbox::take() {
    Held& held = _held[_sent++];
    const rtp::Bytes bytes = std::move(held.packet);
    _item.packet.read(bytes.data(), static_cast<unsigned int>(bytes.size()));
    _item.stream = held.stream;
    if (isEmpty()) {
        clear();
        _begin = _end;
    }
    return _item;
}

}  // namespace quarnel::protocols::rtsp
