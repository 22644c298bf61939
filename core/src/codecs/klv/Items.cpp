/*
 * Keeps a KLV item as a key plus one run of value bytes, and reads and builds the members inside
 * that run. The sixth key byte sets the widths of tag and length fields; `parseValue` and
 * `addMember` both follow it, so parsed and appended members share one form of index entry. The
 * lookups search that index and copy the bytes out. The `add` overloads of a type lead to one that
 * checks its arguments and hands the finished name to `addMember`, except in fixed-length packs,
 * which have no index and append directly.
 */
#include <limits>

#include "core/src/codecs/klv/Wire.h"
#include "quarnel/codecs/klv/FixedLengthPack.h"
#include "quarnel/codecs/klv/GlobalSet.h"
#include "quarnel/codecs/klv/LocalSet.h"
#include "quarnel/codecs/klv/UniversalSet.h"
#include "quarnel/codecs/klv/VariableLengthPack.h"

namespace quarnel::codecs::klv {
namespace {

constexpr std::size_t kBer = 0;  // in place of a fixed width
constexpr std::size_t kMaximumValueLength = std::numeric_limits<std::uint32_t>::max();
constexpr std::size_t kLongestGlobalTag = 12;
constexpr std::size_t kShortestGlobalTagField = 3;

// Uses bits 3 and 4 of the sixth key byte, counted from 0. 0x53 shifted by 3 is 10, whose low two
// bits give 2, so tags have two bytes; 0x0B gives 1, so tags are BER OIDs of varying length.
std::size_t tagWidth(const Key& key) {
    constexpr std::size_t kWidths[] = {1, kBer, 2, 4};
    return kWidths[key[5] >> 3 & 3];
}

// Uses the two bits above those of the tag: 0x53 gives 2, a two-byte length, and 0x0B gives 0, a
// BER length. `kBer` stands first here but second in `tagWidth`, so the tables cannot be shared.
std::size_t lengthWidth(const Key& key) {
    constexpr std::size_t kWidths[] = {kBer, 1, 2, 4};
    return kWidths[key[5] >> 5 & 3];
}

// `kBer` is 0 and needs its own case, since a variable field grows with its number. With width 1,
// 255 fits and 256, which takes two bytes, does not.
bool fits(std::uint64_t number, std::size_t width) {
    return width == kBer || byteWidth(number) <= width;
}

/// The global tag at `bytes`, with its closing zero.
ByteSpan globalTag(const std::uint8_t* bytes, std::size_t available = kLongestGlobalTag) {
    // While parsing, the value may end inside a tag, so the search must also stop at `available`.
    const std::size_t limit = std::min(available, kLongestGlobalTag);
    std::size_t length = 0;
    while (length < limit && bytes[length] != 0) ++length;
    // Counts the zero only if one came in time: 5, 0 gives 2 bytes, but twelve nonzero bytes give
    // 12, not 13.
    return {bytes, std::min(length + 1, limit)};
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
        // `add` pads names to three bytes, so the tag 5, 0 fills the field 5, 0, 0. Passing only
        // its 2 bytes would take the last zero for a length.
        reader.skip(std::max(tag.size(), kShortestGlobalTagField));
    }
    // Other names have no number and are read again from the entry's `start`; a variable-length
    // pack has no name to pass at all.
    return 0;
}

bool replaceContents(Buffer& out, ByteSpan bytes) {
    out.clear();
    return appendBytes(out, bytes);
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
    // A null value is allowed for length 0 alone, and then gives an item with an empty value.
    return key && (value || length == 0) && set(toKey(key), View(value, length));
}

bool Item::set(const unsigned char* key, Buffer& value) {
    return accepts(key) && set(toKey(key), takeUnreadBytes(value));
}

void Item::parseValue() {
    _index.clear();
    if (_kind == Kind::DataItem || _kind == Kind::Label || _kind == Kind::FixedLengthPack) return;
    const std::size_t tagBytes = tagWidth(_key);
    const std::size_t lengthBytes = lengthWidth(_key);
    bytes::ByteReader reader(_value);
    while (!reader.atEnd()) {
        // With 0x53 in the key, a local member with a one-byte value takes five bytes: `start` is
        // 0, `offset` is 4 after two bytes each of tag and length, and `length` is 1. The next
        // member starts at 5.
        Entry entry;
        entry.start = static_cast<std::uint32_t>(reader.position());
        entry.tag = readName(reader, _kind, tagBytes);
        entry.length = lengthBytes == kBer
                           ? readBerLength(reader)
                           : static_cast<std::uint32_t>(reader.unsignedOf(lengthBytes));
        entry.offset = static_cast<std::uint32_t>(reader.position());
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
    // The total allows five bytes for the length field, the most that BER needs for 32 bits, so
    // offsets stay within 32 bits. Both limits are tested before the first write, so a refused
    // member leaves value and index as they were.
    if (!fits(value.size(), width) || total > kMaximumValueLength) return false;

    const std::uint32_t start = getLength();
    const auto length = static_cast<std::uint32_t>(value.size());
    bytes::ByteWriter writer(_value);
    writer.bytes(name).unsignedOf(width, length);
    if (width == kBer) appendBerLength(_value, length);
    // `getLength` must be asked after the length field and before the value, or `offset` would
    // point behind the member's bytes instead of at them.
    _index.push_back({tag, start, getLength(), length});
    writer.bytes(value);
    return true;
}

bool LocalSet::getItemByTag(unsigned int tag, Buffer& out) const {
    // The first of several members with the same tag wins. If none has it, the distance equals the
    // size of the index, and `getMember` refuses that without touching `out`.
    return getMember(std::ranges::find(_index, tag, &Entry::tag) - _index.begin(), out);
}

bool LocalSet::getItemByIndex(unsigned int index, unsigned int& tag, Buffer& out) const {
    if (!getMember(index, out)) return false;
    tag = _index[index].tag;
    return true;
}

LocalSet::AddStatusEnum LocalSet::add(unsigned int tag, View value) {
    if (value.empty()) return EMPTY_VALUE;
    if (!accepts(_key.data())) return INVALID_KEY;
    const std::size_t width = tagWidth(_key);
    // With one-byte tags, 300 is refused here instead of losing its high byte; OID tags pass
    // whatever their size.
    if (!fits(tag, width)) return TAG_OUT_OF_RANGE;
    Bytes name;
    bytes::ByteWriter(name).unsignedOf(width, tag);
    if (width == kBer) appendOid(name, tag);
    return addMember(tag, name, value) ? SUCCESS : LENGTH_OUT_OF_RANGE;
}

LocalSet::AddStatusEnum LocalSet::add(unsigned int tag, const unsigned char* value,
                                      unsigned int length) {
    return value ? add(tag, View(value, length)) : EMPTY_VALUE;
}

LocalSet::AddStatusEnum LocalSet::add(unsigned int tag, const Buffer& value) {
    return add(tag, storedBytes(value));
}

// The span points into `_value`, so it lasts only until the value next changes.
std::optional<ByteSpan> UniversalSet::findItem(const Key& key) const {
    for (const Entry& entry : _index) {
        if (std::equal(key.begin(), key.end(), &_value[entry.start])) return valueOf(entry);
    }
    return std::nullopt;
}

bool UniversalSet::getItemByKey(const unsigned char key[16], Buffer& out) const {
    const auto value = key ? findItem(toKey(key)) : std::nullopt;
    return value && replaceContents(out, *value);
}

bool UniversalSet::getItemByIndex(unsigned int index, unsigned char key[16], Buffer& out) const {
    if (!getMember(index, out)) return false;
    std::copy_n(&_value[_index[index].start], kKeyLength, key);
    return true;
}

UniversalSet::AddStatusEnum UniversalSet::add(const unsigned char* itemKey, View value) {
    if (!itemKey) return INVALID_ARGUMENT;
    // The set's own key must be of its kind, but the member's need only begin with the common
    // prefix. An empty value is allowed, unlike in local and global sets.
    if (!accepts(_key.data()) || !hasKeyPrefix(itemKey)) return INVALID_KEY;
    return addMember(0, toKey(itemKey), value) ? SUCCESS : LENGTH_OUT_OF_RANGE;
}

UniversalSet::AddStatusEnum UniversalSet::add(const unsigned char* itemKey,
                                              const unsigned char* value, unsigned int length) {
    return value ? add(itemKey, View(value, length)) : INVALID_ARGUMENT;
}

UniversalSet::AddStatusEnum UniversalSet::add(const unsigned char* itemKey, const Buffer& value) {
    return add(itemKey, storedBytes(value));
}

bool GlobalSet::getItemByTag(const unsigned char* tag, Buffer& out) const {
    if (!tag) return false;
    const auto matches = [&](const Entry& entry) {
        // Both sides are cut at their first zero, so neither the padding in the value nor bytes
        // after the caller's zero count.
        return std::ranges::equal(globalTag(tag), globalTag(&_value[entry.start]));
    };
    return getMember(std::ranges::find_if(_index, matches) - _index.begin(), out);
}

bool GlobalSet::getItemByIndex(unsigned int index, unsigned char tag[12], Buffer& out) const {
    if (!getMember(index, out)) return false;
    std::fill_n(tag, kLongestGlobalTag, 0);
    std::ranges::copy(globalTag(&_value[_index[index].start]), tag);
    return true;
}

GlobalSet::AddStatusEnum GlobalSet::add(const unsigned char* tag, View value) {
    if (!tag || value.empty()) return EMPTY_VALUE;
    if (!accepts(_key.data())) return INVALID_KEY;
    Bytes name = toBytes(globalTag(tag));
    while (name.size() < kShortestGlobalTagField) name.push_back(0);
    return addMember(0, name, value) ? SUCCESS : LENGTH_OUT_OF_RANGE;
}

GlobalSet::AddStatusEnum GlobalSet::add(const unsigned char* tag, const unsigned char* value,
                                        unsigned int length) {
    return value ? add(tag, View(value, length)) : EMPTY_VALUE;
}

GlobalSet::AddStatusEnum GlobalSet::add(const unsigned char* tag, const Buffer& value) {
    return add(tag, storedBytes(value));
}

VariableLengthPack::AddStatusEnum VariableLengthPack::add(View value) {
    if (value.empty()) return EMPTY_VALUE;
    if (!accepts(_key.data())) return INVALID_KEY;
    // With an empty name only length and value are written, so members are told apart by their
    // position alone.
    return addMember(0, {}, value) ? SUCCESS : LENGTH_OUT_OF_RANGE;
}

VariableLengthPack::AddStatusEnum VariableLengthPack::add(const unsigned char* value,
                                                          unsigned int length) {
    return value ? add(View(value, length)) : EMPTY_VALUE;
}

VariableLengthPack::AddStatusEnum VariableLengthPack::add(const Buffer& value) {
    return add(storedBytes(value));
}

bool FixedLengthPack::set(const unsigned char* key, Buffer& value, unsigned int length) {
    if (!accepts(key)) return false;
    const auto taken = takeBytes(value, length);
    return taken && set(toKey(key), *taken);
}

// Appends neither a length nor an index entry, so the bytes of successive calls run together. An
// empty value succeeds and changes nothing, while a variable-length pack refuses it.
FixedLengthPack::AddStatusEnum FixedLengthPack::add(View value) {
    if (!accepts(_key.data())) return INVALID_KEY;
    if (_value.size() + value.size() > kMaximumValueLength) return FAILURE;
    bytes::ByteWriter(_value).bytes(value);
    return SUCCESS;
}

FixedLengthPack::AddStatusEnum FixedLengthPack::add(const unsigned char* value,
                                                    unsigned int length) {
    return value || length == 0 ? add(View(value, length)) : INVALID_ARGUMENT;
}

FixedLengthPack::AddStatusEnum FixedLengthPack::add(const Buffer& value) {
    return add(storedBytes(value));
}

}  // namespace quarnel::codecs::klv
