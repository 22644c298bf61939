/*
 * Moves packets from the unseen list to the deferred one and on into finished units by splicing,
 * which keeps the iterators in the index by PID valid.
 */
#include "core/src/codecs/mpeg2/systems/transport/BackwardQueue.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kMaxPackets = 120'000;

}  // namespace

void BackwardQueue::push(ByteSpan packet, std::uint64_t offset) {
    Entry& entry = _unseen.emplace_back();
    std::ranges::copy(packet, entry.bytes.begin());
    entry.offset = offset;

    if (_deferred.size() + _unseen.size() <= kMaxPackets) return;
    if (_deferred.empty()) {
        discard();
    } else {
        // The latest deferred packet also comes first in its PID's list, so both fronts go
        // together.
        _deferredByPID[_deferred.front().packet().pid()].pop_front();
        _deferred.pop_front();
    }
}

void BackwardQueue::clear() {
    *this = {};
}

void BackwardQueue::defer() {
    _deferredByPID[current()->packet().pid()].push_back(_unseen.begin());
    _deferred.splice(_deferred.end(), _unseen, _unseen.begin());
}

BackwardQueue::Entries BackwardQueue::takeUnit() {
    Entries unit;
    auto& continuations = _deferredByPID[current()->packet().pid()];
    // Each goes to the front, which turns latest first into stream order: 9, 7 and then the
    // current 5 become 5, 7, 9.
    for (const Entries::iterator entry : continuations) unit.splice(unit.begin(), _deferred, entry);
    continuations.clear();
    unit.splice(unit.begin(), _unseen, _unseen.begin());
    return unit;
}

}  // namespace quarnel::codecs::mpeg2
