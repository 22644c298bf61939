#include "core/src/protocols/rtp/endpoints/ReorderWindow.h"

#include <algorithm>

namespace quarnel::protocols::rtp {
namespace {

/// A number further behind than this may come from a sender that has started afresh.
constexpr unsigned int kLongestLag = 500;
constexpr unsigned int kCycle = 65536;

}  // namespace

void ReorderWindow::insert(std::uint16_t number, ByteSpan datagram) {
    if (!_expected) _expected = number;
    if (lead(number) >= kCycle - kLongestLag) return;
    const auto place = std::ranges::lower_bound(
        _held, lead(number), {}, [this](const Held& held) { return lead(held.number); });
    if (place == _held.end() || place->number != number) {
        _held.insert(place, {number, toBytes(datagram)});
    }
}

std::optional<Bytes> ReorderWindow::release() {
    if (_held.empty() || lead(_held.front().number) != 0) return std::nullopt;
    // The stream goes on, so those far behind it were strays. Kept, they would come due one cycle
    // later, in place of the true packets.
    while (lead(_held.back().number) >= kCycle / 2) _held.pop_back();

    Bytes datagram = std::move(_held.front().datagram);
    _held.pop_front();
    ++*_expected;
    return datagram;
}

}  // namespace quarnel::protocols::rtp
