/*
 * Holds the bytes of a pack whose elements lie one behind the other, so that a value which ends
 * early just lacks its last elements. A layout turns an element's tag into a byte offset and a
 * coding; getElement and set go through it, while getValue and setValue address byte ranges
 * directly. Both setters end in store, which decides whether the value may grow. The accessors
 * hold _mutex while they touch the value, and store counts on its caller for that.
 */
#include "quarnel/misb/photogrammetry/TruncationPack.h"

#include "core/src/misb/photogrammetry/Layout.h"

namespace quarnel::misb::photogrammetry {

using namespace items;

unsigned int Layout::length() const {
    unsigned int length = headerLength;
    for (const Item& item : elements) length += item.coding.width;
    return length;
}

// An element's offset is the header plus the widths of the elements listed before it, so the order
// of `elements` is part of the wire format.
std::optional<Layout::Place> Layout::find(unsigned int element) const {
    std::size_t offset = headerLength;
    for (const Item& item : elements) {
        if (item.tag == element) return Place{offset, item.coding};
        offset += item.coding.width;
    }
    return std::nullopt;
}

TruncationPack::TruncationPack(const unsigned char* key, unsigned int maximumLength) {
    reset(key, maximumLength);
}

TruncationPack::TruncationPack(const Layout& layout) {
    reset(layout);
}

TruncationPack::~TruncationPack() = default;

void TruncationPack::copyKeyOf(const Layout& layout, unsigned char* key) {
    copyKey(layout.key, key);
}

bool TruncationPack::isKeyOf(const Layout& layout, const unsigned char* key) {
    return isKey(layout.key, key);
}

unsigned int TruncationPack::getLength() const {
    const Lock lock(_mutex);
    return static_cast<unsigned int>(_value.size());
}

unsigned int TruncationPack::getMaximumLength() const {
    const Lock lock(_mutex);
    return _maximumLength;
}

void TruncationPack::clear() {
    const Lock lock(_mutex);
    _value.clear();
}

bool TruncationPack::update(const klv::FixedLengthPack& pack) {
    const Lock lock(_mutex);
    if (!verifyUpdate(pack.getKey().data())) return false;
    _value = codecs::toBytes(pack.getBytes());
    return true;
}

bool TruncationPack::encode(klv::FixedLengthPack& pack) const {
    const Lock lock(_mutex);
    return pack.set(_key, _value);
}

bool TruncationPack::copy(TruncationPack& destination) const {
    if (&destination == this) return true;
    // Locks both mutexes in one step, so that two threads copying in opposite directions cannot
    // deadlock. Self-copy has to be ruled out before, or the same mutex would be locked twice.
    const std::scoped_lock lock(_mutex, destination._mutex);
    if (!verifyCopy(destination.getKey())) return false;
    // Without a layout of its own, this pack leaves the destination's layout in place.
    if (_layout) destination._layout = _layout;
    destination._key = _key;
    destination._maximumLength = _maximumLength;
    destination._value = _value;
    return true;
}

bool TruncationPack::getElement(unsigned int element, double& value) const {
    const Lock lock(_mutex);
    const auto place = _layout ? _layout->find(element) : std::nullopt;
    if (!place) return false;
    bytes::ByteReader reader(_value);
    reader.skip(place->offset);
    const std::uint64_t code = reader.unsignedOf(place->coding.width);
    // A value that ends before or inside the element makes the reader fail, which reports a
    // truncated element as absent.
    return reader.ok() && place->coding.decode(code, value) == Reading::Valid;
}

// Elements of an empty pack must be set in layout order, because store leaves no gaps. If
// headerLength is above zero, the header bytes have to be stored first through setValue.
bool TruncationPack::set(unsigned int element, double value) {
    const Lock lock(_mutex);
    const auto place = _layout ? _layout->find(element) : std::nullopt;
    const auto code = place ? place->coding.encode(value) : std::nullopt;
    if (!code) return false;
    Bytes wire;
    bytes::ByteWriter(wire).unsignedOf(place->coding.width, *code);
    return store(place->offset, wire);
}

bool TruncationPack::getValue(unsigned char* bytes, unsigned int offset, unsigned int width,
                              bool reverse) const {
    const Lock lock(_mutex);
    if (!bytes || _value.empty() || std::size_t{offset} + width > _value.size()) return false;
    std::copy_n(_value.begin() + offset, width, bytes);
    if (reverse) std::reverse(bytes, bytes + width);
    return true;
}

bool TruncationPack::setValue(const unsigned char* bytes, unsigned int offset, unsigned int width,
                              bool reverse) {
    if (!bytes) return false;
    Bytes wire(bytes, bytes + width);
    if (reverse) std::ranges::reverse(wire);
    const Lock lock(_mutex);
    return store(offset, wire);
}

// Overwrites bytes inside the value or appends exactly at its end. With 8 bytes held and room for
// more, 4 bytes at offset 4 overwrite and at offset 8 append; at 6 they would straddle the end and
// at 10 leave a gap, so both are refused.
bool TruncationPack::store(std::size_t offset, ByteSpan bytes) {
    const std::size_t end = offset + bytes.size();
    if (end > _maximumLength) return false;
    if (end > _value.size()) {
        if (offset != _value.size()) return false;
        _value.resize(end);
    }
    std::ranges::copy(bytes, _value.data() + offset);
    return true;
}

bool TruncationPack::verifyCopy(const unsigned char* key) const {
    return isKey(_key, key);
}

bool TruncationPack::verifyUpdate(const unsigned char* key) {
    return isKey(_key, key);
}

void TruncationPack::reset(const unsigned char* key, unsigned int maximumLength) {
    // A null key keeps the present one.
    if (key) _key = klv::toKey(key);
    _maximumLength = maximumLength;
    _value.clear();
}

void TruncationPack::reset(const Layout& layout) {
    // Only the address is kept, so the layout must outlive the pack.
    _layout = &layout;
    reset(layout.key.data(), layout.length());
}

}  // namespace quarnel::misb::photogrammetry
