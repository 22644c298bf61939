#include "core/src/protocols/rtsp/Outbox.h"

#include <algorithm>

namespace quarnel::protocols::rtsp {
namespace {

constexpr std::size_t kMostPackets = 2048;
/// A longer period is a gap in the media, which must not hold back the picture before it.
constexpr Pacer::Ticks kLongestSpread = std::chrono::milliseconds(250);

}  // namespace

void Outbox::restart() {
    _pacer = {};
    _begin = _end = {};
    _isClosed = false;
}

void Outbox::clear() {
    _count = _sent = 0;
    _isClosed = false;
}

Outbox::Item& Outbox::prepare() {
    Item& item = _count < _items.size() ? _items[_count] : _items.emplace_back();
    item.packet = rtp::RTPPacket(&item.payload);
    return item;
}

void Outbox::add() {
    _end = std::max(_begin, _pacer.advance(_items[_count++].packet.getTimestamp()));
    if (_end > _begin) _spread = std::min(_end - _begin, kLongestSpread);
    _isClosed = _end > _begin || _count >= kMostPackets;
}

Pacer::Ticks Outbox::getDueTime() const {
    if (isGathering()) return _begin;
    return _begin + _spread * static_cast<std::int64_t>(_sent) / static_cast<std::int64_t>(_count);
}

std::size_t Outbox::countUnfinished() const {
    const auto nextToLeave = _items.begin() + static_cast<std::ptrdiff_t>(_sent);
    for (std::size_t end = _count; end > _sent; --end) {
        const Item& last = _items[end - 1];
        const auto isOfSamePicture = [&](const Item& item) {
            return item.packet.getTimestamp() == last.packet.getTimestamp() &&
                   item.stream == last.stream;
        };
        if (std::any_of(_items.begin(), nextToLeave, isOfSamePicture)) return end - _sent;
    }
    return 0;
}

Outbox::Item& Outbox::take() {
    Item& item = _items[_sent++];
    if (isEmpty()) {
        clear();
        _begin = _end;
    }
    return item;
}

}  // namespace quarnel::protocols::rtsp
