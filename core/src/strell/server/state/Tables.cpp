/*
 * Implements the tables that record what is in use and the server's properties. Most grants are a
 * `Claim` whose deleter undoes the entry under the table's own lock. A table must therefore
 * outlive its claims, and the last copy of a claim must not be dropped while that lock is held.
 */
#include "core/src/strell/server/state/Tables.h"

#include <algorithm>

namespace quarnel::strell {

namespace {

/// A claim that takes `item` out of its table again.
template <class Table>
Claim claimOn(std::mutex& mutex, Table& table, typename Table::iterator item) {
    // Iterators of these containers survive other insertions and removals, so each claim erases
    // exactly its own entry, even among equal ones.
    return Claim(&table, [&mutex, item](Table* owner) {
        const std::lock_guard lock(mutex);
        owner->erase(item);
    });
}

}  // namespace

Claim Recordings::claim(unsigned int conduitNumber, const ArchiveID& archive) {
    const std::lock_guard lock(_mutex);
    // `emplace` leaves an existing entry as it is, so the first conduit keeps the archive.
    const auto [item, isNew] = _conduits.emplace(archive, conduitNumber);
    return isNew ? claimOn(_mutex, _conduits, item) : nullptr;
}

std::optional<unsigned int> Recordings::conduitOf(const ArchiveID& archive) const {
    const std::lock_guard lock(_mutex);
    const auto found = _conduits.find(archive);
    return found == _conduits.end() ? std::nullopt : std::optional(found->second);
}

// Searches by value; for a conduit with several archives, the first in key order is returned.
std::optional<ArchiveID> Recordings::archiveOf(unsigned int conduitNumber) const {
    const std::lock_guard lock(_mutex);
    for (const auto& [archive, conduit] : _conduits) {
        if (conduit == conduitNumber) return archive;
    }
    return std::nullopt;
}

// Duplicates are kept: with two claims on one archive, `contains` stays true until both are gone.
Claim OpenArchives::claim(const ArchiveID& archive) {
    const std::lock_guard lock(_mutex);
    return claimOn(_mutex, _archives, _archives.insert(archive));
}

bool OpenArchives::contains(const ArchiveID& archive) const {
    const std::lock_guard lock(_mutex);
    return _archives.contains(archive);
}

Claim FeedPorts::claim(unsigned int port, unsigned int conduitNumber) {
    const std::lock_guard lock(_mutex);
    return claimOn(_mutex, _conduits, _conduits.emplace(port, conduitNumber));
}

bool FeedPorts::isHeld(unsigned int port, std::optional<unsigned int> except) const {
    const std::lock_guard lock(_mutex);
    const auto [first, last] = _conduits.equal_range(port);
    // With port 5000 held by conduit 3 alone, the answer is false for `except` 3 and true for 4.
    // An empty `except` equals no number, so then any holder counts.
    return std::any_of(first, last, [&](const auto& holder) { return holder.second != except; });
}

Claim Allowance::claim(std::size_t bytes) {
    const std::lock_guard lock(_mutex);
    // Tested before subtracting, since the unsigned count would wrap. From 100 bytes, a claim of
    // 60 leaves 40, and one of 50 is then refused until the first is released.
    if (bytes > _left) return nullptr;
    _left -= bytes;
    return Claim(this, [bytes](Allowance* allowance) {
        const std::lock_guard returning(allowance->_mutex);
        allowance->_left += bytes;
    });
}

void DeliveryPorts::setRange(Range range) {
    const std::lock_guard lock(_mutex);
    _range = range;
}

DeliveryPorts::Range DeliveryPorts::getRange() const {
    const std::lock_guard lock(_mutex);
    return _range;
}

Claim DeliveryPorts::claim(unsigned short& port) {
    const std::lock_guard lock(_mutex);
    port = 0;
    // No range is set, so there is nothing to give back, but the claim must be non-null to differ
    // from a failure.
    if (_range.first == 0) return Claim(this, [](DeliveryPorts*) {});
    // With the range 6000 to 6002 and 6000 in use, this yields 6001. The counter is wider than a
    // port, so the loop also ends when the range reaches 65535.
    for (unsigned int candidate = _range.first; candidate <= _range.second; ++candidate) {
        if (const auto [item, isFree] = _inUse.insert(candidate); isFree) {
            port = *item;
            return claimOn(_mutex, _inUse, item);
        }
    }
    return nullptr;
}

// Refuses a key that exists, while `set` refuses one that does not; keys thus stay unique.
bool Properties::add(const std::string& key, const std::string& value) {
    const std::lock_guard lock(_mutex);
    if (std::ranges::find(_all, key, &Property::key) != _all.end()) return false;
    _all.push_back({key, value});
    return true;
}

bool Properties::set(const std::string& key, const std::string& value) {
    const std::lock_guard lock(_mutex);
    const auto found = std::ranges::find(_all, key, &Property::key);
    if (found == _all.end()) return false;
    found->value = value;
    return true;
}

// `value` is left untouched when the key is missing.
bool Properties::get(const std::string& key, std::string& value) const {
    const std::lock_guard lock(_mutex);
    const auto found = std::ranges::find(_all, key, &Property::key);
    if (found == _all.end()) return false;
    value = found->value;
    return true;
}

bool Properties::remove(const std::string& key) {
    const std::lock_guard lock(_mutex);
    return _all.remove_if([&](const Property& property) { return property.key == key; }) > 0;
}

std::list<std::string> Properties::keys() const {
    const std::lock_guard lock(_mutex);
    std::list<std::string> keys;
    for (const Property& property : _all) keys.push_back(property.key);
    return keys;
}

void Properties::clear() {
    const std::lock_guard lock(_mutex);
    _all.clear();
}

}  // namespace quarnel::strell
