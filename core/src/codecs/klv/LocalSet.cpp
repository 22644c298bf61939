/*
 * Reads and writes the tagged members of a local set. The add overloads end in the one taking a
 * View, which checks value, key and tag before addMember gets the encoded tag.
 */
#include "quarnel/codecs/klv/LocalSet.h"

#include "core/src/codecs/klv/SetLayout.h"
#include "core/src/codecs/klv/Wire.h"

namespace quarnel::codecs::klv {

bool LocalSet::getItemByTag(unsigned int tag, Buffer& out) const {
    // With duplicate tags the first entry wins; an absent tag gives _index.size(), one past the
    // last member.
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
    if (!fits(tag, width)) return TAG_OUT_OF_RANGE;
    Bytes name;
    bytes::ByteWriter(name).unsignedOf(width, tag);
    // Under kBer the tag has no fixed width and is written seven bits a byte, so 300 becomes 82
    // 2C.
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

}  // namespace quarnel::codecs::klv
