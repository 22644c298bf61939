/*
 * Holds one KLV item as its key and value bytes, with an index of where each member lies if its
 * kind has members. `set` checks the key, copies the bytes and has `parseValue` build the index
 * from the field widths that the key names, while `addMember` extends value and index together.
 * `getMember` reads through the index, so both ways must leave entries of the same form.
 */
#include "quarnel/codecs/klv/Item.h"

#include "core/src/codecs/klv/SetLayout.h"
#include "core/src/codecs/klv/Wire.h"
#include "quarnel/codecs/klv/FixedLengthPack.h"
#include "quarnel/codecs/klv/GlobalSet.h"
#include "quarnel/codecs/klv/LocalSet.h"
#include "quarnel/codecs/klv/UniversalSet.h"

namespace quarnel::codecs::klv {
namespace {

// Bits 5 and 6 of the sixth key byte, counted from 0, choose the width: 0x53 picks entry 2, so
// two-byte lengths.
std::size_t lengthWidth(const Key& key) {
    constexpr std::size_t kWidths[] = {kBer, 1, 2, 4};
    return kWidths[key[5] >> 5 & 3];
}

/// Moves past the tag or key of a member, and returns the tag if it is a local one.
std::uint32_t readName(bytes::ByteReader& reader, Kind kind, std::size_t width) {
    if (kind == Kind::LocalSet) {
        return width == kBer ? readOid(reader)
                             : static_cast<std::uint32_t>(reader.unsignedOf(width));
    }
    if (kind == Kind::UniversalSet) reader.skip(kKeyLength);
    if (kind == Kind::GlobalSet) {
        const ByteSpan tag = globalTag(reader.rest().data(), reader.remaining());
        // A short tag lies in a padded field, and the padding must be passed too, or it would be
        // read as the length.
        reader.skip(std::max(tag.size(), kShortestGlobalTagField));
    }
    return 0;
}

}  // namespace

void Item::getKey(unsigned char key[16]) const {
    std::ranges::copy(_key, key);
}

void Item::getDesignator(unsigned char designator[8]) const {
    std::copy(_key.begin() + 8, _key.end(), designator);
}

void Item::getValue(Buffer& out) const {
    replaceContents(out, _value);
}

bool Item::accepts(const unsigned char* key) const {
    if (!key || classify(key) != _kind) return false;
    // The class alone is not enough for a data item: its sixth key byte must also lie in 1 to 4.
    return _kind != Kind::DataItem || (key[5] >= 1 && key[5] <= 4);
}

bool Item::set(const Key& key, View value) {
    if (!accepts(key.data())) return false;
    _key = key;
    _value.assign(value.begin(), value.end());
    parseValue();
    return true;
}

bool Item::set(const unsigned char* key, const unsigned char* value, unsigned int length) {
    return key && (value || length == 0) && set(toKey(key), View(value, length));
}

bool Item::set(const unsigned char* key, Buffer& value) {
    // The key is checked before the buffer is touched, so a refusal leaves its bytes there.
    return accepts(key) && set(toKey(key), takeUnreadBytes(value));
}

void Item::parseValue() {
    _index.clear();
    if (_kind == Kind::DataItem || _kind == Kind::Label || _kind == Kind::FixedLengthPack) return;
    const std::size_t tagBytes = tagWidth(_key);
    const std::size_t lengthBytes = lengthWidth(_key);
    bytes::ByteReader reader(_value);
    while (!reader.atEnd()) {
        Entry entry;
        entry.start = static_cast<std::uint32_t>(reader.position());
        entry.tag = readName(reader, _kind, tagBytes);
        entry.length = lengthBytes == kBer
                           ? readBerLength(reader)
                           : static_cast<std::uint32_t>(reader.unsignedOf(lengthBytes));
        entry.offset = static_cast<std::uint32_t>(reader.position());
        // Only a member whose value can be passed in full enters the index, so a cut one is not
        // found later.
        if (reader.skip(entry.length)) _index.push_back(entry);
    }
}

bool Item::getMember(std::size_t index, Buffer& out) const {
    return index < _index.size() && replaceContents(out, valueOf(_index[index]));
}

bool Item::addMember(std::uint32_t tag, View name, View value) {
    constexpr std::size_t kLongestLengthField = 5;
    const std::size_t width = lengthWidth(_key);
    const std::size_t total = _value.size() + name.size() + kLongestLengthField + value.size();
    if (!fits(value.size(), width) || total > kMaximumValueLength) return false;

    const std::uint32_t start = getLength();
    const auto length = static_cast<std::uint32_t>(value.size());
    bytes::ByteWriter writer(_value);
    writer.bytes(name).unsignedOf(width, length);
    if (width == kBer) appendBerLength(_value, length);
    // Pushed between the length field and the value, when `getLength` is just the offset at which
    // the value will begin.
    _index.push_back({tag, start, getLength(), length});
    writer.bytes(value);
    return true;
}

}  // namespace quarnel::codecs::klv
