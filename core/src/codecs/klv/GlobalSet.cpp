/*
 * Looks up and appends the members of a set whose names are short byte strings. Such a name is not
 * kept as a number, so the lookups read it back from the value at the entry's `start`, while the
 * index shared with the other item types says where the member's own bytes lie.
 */
#include "quarnel/codecs/klv/GlobalSet.h"

#include "core/src/codecs/klv/SetLayout.h"
#include "core/src/codecs/klv/Wire.h"

namespace quarnel::codecs::klv {

bool GlobalSet::getItemByTag(const unsigned char* tag, Buffer& out) const {
    if (!tag) return false;
    const auto matches = [&](const Entry& entry) {
        return std::ranges::equal(globalTag(tag), globalTag(&_value[entry.start]));
    };
    // A miss gives the size of the index, which `getMember` refuses.
    return getMember(std::ranges::find_if(_index, matches) - _index.begin(), out);
}

bool GlobalSet::getItemByIndex(unsigned int index, unsigned char tag[12], Buffer& out) const {
    if (!getMember(index, out)) return false;
    // Zeroes the whole array first, so a shorter tag leaves no old bytes behind it.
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

}  // namespace quarnel::codecs::klv
