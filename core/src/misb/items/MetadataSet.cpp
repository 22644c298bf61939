/*
 * Guards a set's values and keys with a mutex and moves the values between the object and KLV
 * sets. Reading compares the set's key with the one held here, then hands the items to `Values`;
 * writing sets the key first, then the items, and last the checksum if the format has one. The
 * functions that read and write whole sets do not take the mutex themselves, unlike the other
 * methods here.
 */
#include "quarnel/misb/MetadataSet.h"

#include "core/src/misb/items/Format.h"

namespace quarnel::misb {
namespace {

template <class Set>
bool readIfKeyMatches(items::Values& values, const Set& set, klv::Key expected) {
    constexpr std::size_t kVersionByte = 7;
    const items::Format& format = values.format();
    // The place of each `clear` is what tells the update modes apart: this one empties the values
    // even if the key then fails to match, the later one only after a match, and `Merges` keeps
    // old items that the new set lacks.
    if (format.update == items::Format::Update::Replaces) values.clear();
    // `expected` is a copy, so the object's own key keeps its version.
    if (format.acceptsAnyVersion) expected[kVersionByte] = set.getKey()[kVersionByte];
    if (set.getKey() != expected) return false;
    if (format.update == items::Format::Update::ReplacesIfAccepted) values.clear();
    values.read(set);
    return true;
}

}  // namespace

// The keys are copied, so changing them affects this object and not the shared format.
MetadataSet::MetadataSet(const items::Format& format)
    : _values(format), _localKey(format.localKey), _universalKey(format.universalKey) {}

void MetadataSet::clear() {
    const Lock lock(_mutex);
    _values.clear();
}

void MetadataSet::clearItem(unsigned int tag) {
    const Lock lock(_mutex);
    _values.clear(tag);
}

bool MetadataSet::has(std::initializer_list<unsigned int> tags) const {
    const Lock lock(_mutex);
    return _values.hasAll(tags);
}

items::Values MetadataSet::snapshot() const {
    const Lock lock(_mutex);
    return _values;
}

void MetadataSet::getLocalSetKey(unsigned char key[16]) const {
    const Lock lock(_mutex);
    items::copyKey(_localKey, key);
}

void MetadataSet::setLocalSetKey(const unsigned char key[16]) {
    const Lock lock(_mutex);
    _localKey = klv::toKey(key);
}

void MetadataSet::getUniversalSetKey(unsigned char key[16]) const {
    const Lock lock(_mutex);
    items::copyKey(_universalKey, key);
}

void MetadataSet::setUniversalSetKey(const unsigned char key[16]) {
    const Lock lock(_mutex);
    _universalKey = klv::toKey(key);
}

bool MetadataSet::read(const klv::LocalSet& set) {
    return readIfKeyMatches(_values, set, _localKey);
}

bool MetadataSet::read(const klv::UniversalSet& set) {
    return readIfKeyMatches(_values, set, _universalKey);
}

bool MetadataSet::write(klv::LocalSet& set) const {
    if (!set.set(_localKey)) return false;
    _values.write(set);
    const items::Checksum& checksum = _values.format().checksum;
    // Has to follow all the items, because the checksum covers them.
    return !checksum.function || checksum.appendTo(set);
}

bool MetadataSet::write(klv::UniversalSet& set) const {
    if (!set.set(_universalKey)) return false;
    _values.write(set);
    return true;
}

}  // namespace quarnel::misb
