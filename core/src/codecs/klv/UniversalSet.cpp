/*
 * Finds and adds members that are named by full 16-byte keys. The start of an _index entry is the
 * offset in _value at which the member's key lies, so lookups compare the bytes there. The add
 * overloads end in the one taking a View, which hands the key to addMember as the name.
 */
#include "quarnel/codecs/klv/UniversalSet.h"

#include "core/src/codecs/klv/SetLayout.h"
#include "core/src/codecs/klv/Wire.h"

namespace quarnel::codecs::klv {

// Byte 8 only tells which edition of the dictionary the writer took the key from.
std::optional<ByteSpan> UniversalSet::findItem(const Key& key) const {
    constexpr std::size_t kEdition = 7;
    for (const Entry& entry : _index) {
        Key found = toKey(&_value[entry.start]);
        // Changes only the copy: with byte 8 taken from the wanted key, the comparison depends on
        // the other 15.
        found[kEdition] = key[kEdition];
        if (found == key) return valueOf(entry);
    }
    return std::nullopt;
}

bool UniversalSet::getItemByKey(const unsigned char key[16], Buffer& out) const {
    if (!key) return false;
    const auto hasKey = [&](const Entry& entry) {
        return toKey(&_value[entry.start]) == toKey(key);
    };
    const auto found = std::ranges::find_if(_index, hasKey);
    // Needs all 16 bytes to match, unlike findItem; without a match, out keeps its contents.
    return found != _index.end() && replaceContents(out, valueOf(*found));
}

bool UniversalSet::getItemByIndex(unsigned int index, unsigned char key[16], Buffer& out) const {
    if (!getMember(index, out)) return false;
    // The caller's key is written only on success, and needs room for 16 bytes.
    std::copy_n(&_value[_index[index].start], kKeyLength, key);
    return true;
}

UniversalSet::AddStatusEnum UniversalSet::add(const unsigned char* itemKey, View value) {
    if (!itemKey) return INVALID_ARGUMENT;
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

}  // namespace quarnel::codecs::klv
