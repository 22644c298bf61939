/*
 * Keeps correlation coefficients by tag and moves them between a KLV local set and typed getters
 * and setters. The external and the internal set share this code; their constructors pass the
 * Definition, which gives the key and the two tags that aren't coefficients. Coefficients stay in
 * the 16-bit codes they travel in and are decoded only when asked for, so what `update` took in is
 * encoded again unchanged. The contents are read and written under the mutex.
 */
#include <bitset>

#include "core/src/misb/photogrammetry/Layout.h"
#include "quarnel/misb/photogrammetry/ExternalParametersCorrelation.h"
#include "quarnel/misb/photogrammetry/InternalParametersCorrelation.h"

namespace quarnel::misb::photogrammetry {

using namespace items;

namespace {

constexpr unsigned int kTagCount = 256;

// An item of any other width gives nullopt rather than being widened or cut.
template <class T>
std::optional<T> readNumber(ByteSpan wire) {
    if (wire.size() != sizeof(T)) return std::nullopt;
    return bytes::ByteReader(wire).read<T>();
}

// The type of `number` sets the width of the item, 2 bytes for a `std::uint16_t`, and `readNumber`
// takes back just that width.
template <class T>
void addNumber(klv::LocalSet& set, unsigned int tag, T number) {
    Bytes wire;
    bytes::ByteWriter(wire).write(number);
    set.add(tag, wire);
}

}  // namespace

struct CorrelationSet::Definition {
    klv::Key key;
    unsigned int timestampTag;
    unsigned int versionTag;
    unsigned int lastTag;

    // That is 1 to 252 in the external set, and 1 to 37 and 40 to 61 in the internal one, where
    // timestamp and version lie in between.
    bool isCoefficient(unsigned int tag) const {
        return tag >= 1 && tag <= lastTag && tag != timestampTag && tag != versionTag;
    }

    static const Definition kExternal, kInternal;
};

constexpr CorrelationSet::Definition CorrelationSet::Definition::kExternal{
    .key = makeKey("06 0E 2B 34 02 0B 01 01 0E 01 03 03 04 00 00 00"),
    .timestampTag = 253,
    .versionTag = 254,
    .lastTag = 254,
};

constexpr CorrelationSet::Definition CorrelationSet::Definition::kInternal{
    .key = makeKey("06 0E 2B 34 02 03 01 01 0E 01 03 03 05 00 00 00"),
    .timestampTag = 38,
    .versionTag = 39,
    .lastTag = 61,
};

bool CorrelationSet::update(const klv::LocalSet& set) {
    if (set.getKey() != _definition.key) return false;
    const Lock lock(_mutex);
    // Timestamp and version are dropped even if the new set brings none, whereas coefficients that
    // it leaves out keep their former codes.
    _contents.timestamp.reset();
    _contents.version.reset();
    std::bitset<kTagCount> seen;
    set.forEachItem([&](unsigned int tag, ByteSpan wire) {
        if (tag >= kTagCount || seen[tag]) return;
        // Marked before the width is checked, so the first occurrence counts even if it is
        // malformed: 3 bytes and then 2 bytes under tag 5 leave coefficient 5 as it was.
        seen[tag] = true;
        const auto code = readNumber<std::uint16_t>(wire);
        if (tag == _definition.timestampTag) _contents.timestamp = readNumber<std::uint64_t>(wire);
        if (tag == _definition.versionTag) _contents.version = code;
        if (code && _definition.isCoefficient(tag)) _contents.coefficients[tag] = *code;
    });
    return true;
}

bool CorrelationSet::encode(klv::LocalSet& set) const {
    const Lock lock(_mutex);
    if (!set.set(_definition.key)) return false;
    if (_contents.timestamp) addNumber(set, _definition.timestampTag, *_contents.timestamp);
    if (_contents.version) addNumber(set, _definition.versionTag, *_contents.version);
    for (const auto& [tag, code] : _contents.coefficients) addNumber(set, tag, code);
    return true;
}

void CorrelationSet::clear() {
    const Lock lock(_mutex);
    _contents = {};
}

bool CorrelationSet::copyTo(CorrelationSet& destination) const {
    if (&destination == this) return true;
    // Takes both mutexes without a deadlock when two threads copy in opposite directions. The
    // check above keeps one mutex from being locked twice.
    const std::scoped_lock lock(_mutex, destination._mutex);
    destination._contents = _contents;
    return true;
}

bool CorrelationSet::getTimestamp(unsigned long long& value) const {
    const Lock lock(_mutex);
    if (_contents.timestamp) value = *_contents.timestamp;
    return _contents.timestamp.has_value();
}

bool CorrelationSet::setTimestamp(unsigned long long value) {
    const Lock lock(_mutex);
    _contents.timestamp = value;
    return true;
}

bool CorrelationSet::getVersion(unsigned short& value) const {
    const Lock lock(_mutex);
    if (_contents.version) value = *_contents.version;
    return _contents.version.has_value();
}

bool CorrelationSet::setVersion(unsigned short value) {
    const Lock lock(_mutex);
    _contents.version = value;
    return true;
}

// Also false for a stored code that doesn't decode to a valid number.
bool CorrelationSet::getCorrelationCoefficient(double& coefficient, unsigned int tag) const {
    const Lock lock(_mutex);
    const auto found = _contents.coefficients.find(tag);
    return found != _contents.coefficients.end() &&
           kCorrelation.decode(found->second, coefficient) == Reading::Valid;
}

// A coefficient of 0.5 is stored as (0.5 + 1) * 16384 = 24576. A refused value or tag leaves the
// old code in place.
bool CorrelationSet::setCorrelationCoefficient(double coefficient, unsigned int tag) {
    const auto code = kCorrelation.encode(coefficient);
    if (!code || !_definition.isCoefficient(tag)) return false;
    const Lock lock(_mutex);
    _contents.coefficients[tag] = static_cast<std::uint16_t>(*code);
    return true;
}

ExternalParametersCorrelation::ExternalParametersCorrelation()
    : CorrelationSet(Definition::kExternal) {}

void ExternalParametersCorrelation::getKey(unsigned char key[16]) {
    copyKey(Definition::kExternal.key, key);
}

bool ExternalParametersCorrelation::checkKey(const unsigned char key[16]) {
    return isKey(Definition::kExternal.key, key);
}

InternalParametersCorrelation::InternalParametersCorrelation()
    : CorrelationSet(Definition::kInternal) {}

void InternalParametersCorrelation::getKey(unsigned char key[16]) {
    copyKey(Definition::kInternal.key, key);
}

bool InternalParametersCorrelation::checkKey(const unsigned char key[16]) {
    return isKey(Definition::kInternal.key, key);
}

}  // namespace quarnel::misb::photogrammetry
