/*
 * Tracks lent packets by moving their slots between three lists. `claim` takes a free one into
 * assembly for a PID, and `complete` or `abandon` ends that. Splicing keeps iterators valid, so
 * `_assemblies` can point at a slot while it is being assembled, and must be reset when the slot
 * leaves.
 */
#include "core/src/codecs/mpeg2/systems/transport/PacketPool.h"

#include <algorithm>

namespace quarnel::codecs::mpeg2 {
namespace {

/// A caller that adds a packet whenever none is free would otherwise be led by a stream of
/// unfinished packets on many PIDs to fill the pool with them.
constexpr std::size_t kEvictionThreshold = 512;

}  // namespace

void PacketPool::add(PESPacket* packet) {
    if (!packet || !packet->getPayload()) return;
    packet->reset();
    _free.push_back({packet});
    const std::size_t size = _free.size() + _assembling.size() + _complete.size();
    // The oldest unfinished packet leaves the pool altogether. If none is being assembled, the
    // pool grows past the threshold.
    if (size > kEvictionThreshold && !_assembling.empty()) remove(_assembling.front().packet);
}

bool PacketPool::remove(const PESPacket* packet) {
    // The slot dies with this list on return; the packet itself is the caller's and stays.
    Slots removed;
    return move(packet, removed);
}

bool PacketPool::markUnused(const PESPacket* packet) {
    if (!move(packet, _free)) return false;
    _free.back().packet->reset();
    return true;
}

void PacketPool::markAllUnused() {
    while (!_assembling.empty()) abandon(_assembling.front().pid);
    while (!_complete.empty()) markUnused(_complete.front().packet);
}

// Assemblies are ended first, so that no entry of `_assemblies` is left pointing at a slot that
// has been destroyed.
void PacketPool::removeAll() {
    while (!_assembling.empty()) endAssembly(_assembling.front().pid, _free);
    _free.clear();
    _complete.clear();
}

PESPacket* PacketPool::claim(std::uint16_t pid) {
    std::optional<Slots::iterator>& slot = _assemblies[pid];
    if (!slot) {
        if (_free.empty()) return nullptr;
        slot = _free.begin();
        (*slot)->pid = pid;
        _assembling.splice(_assembling.end(), _free, *slot);
    }
    return (*slot)->packet;
}

void PacketPool::complete(std::uint16_t pid) {
    endAssembly(pid, _complete);
}

// Needs an assembly for `pid`. The packet is reset first, as ending the assembly clears the way to
// it.
void PacketPool::abandon(std::uint16_t pid) {
    (*_assemblies[pid])->packet->reset();
    endAssembly(pid, _free);
}

PESPacket* PacketPool::findComplete(std::uint16_t pid) const {
    // Completed slots are added at the end, so this finds the oldest for the PID.
    const auto slot = std::ranges::find(_complete, pid, &Slot::pid);
    return slot != _complete.end() ? slot->packet : nullptr;
}

bool PacketPool::move(const PESPacket* packet, Slots& destination) {
    for (Slots* slots : {&_complete, &_assembling, &_free}) {
        const auto slot = std::ranges::find(*slots, packet, &Slot::packet);
        if (slot == slots->end()) continue;
        // Otherwise the next `claim` for this PID would still return the packet that is being
        // moved away.
        if (slots == &_assembling) _assemblies[slot->pid].reset();
        destination.splice(destination.end(), *slots, slot);
        return true;
    }
    return false;
}

void PacketPool::endAssembly(std::uint16_t pid, Slots& destination) {
    std::optional<Slots::iterator>& slot = _assemblies[pid];
    destination.splice(destination.end(), _assembling, *slot);
    slot.reset();
}

}  // namespace quarnel::codecs::mpeg2
