/*
 * Fills a pack whose value is bare bytes without tags or lengths: `set` replaces them from a
 * buffer, and the `add` overloads lead to the one that appends.
 */
#include "quarnel/codecs/klv/FixedLengthPack.h"

#include "core/src/codecs/klv/SetLayout.h"
#include "core/src/codecs/klv/Wire.h"

namespace quarnel::codecs::klv {

bool FixedLengthPack::set(const unsigned char* key, Buffer& value, unsigned int length) {
    // Refusing the key first leaves the buffer's bytes where they are.
    if (!accepts(key)) return false;
    const auto taken = takeBytes(value, length);
    return taken && set(toKey(key), *taken);
}

FixedLengthPack::AddStatusEnum FixedLengthPack::add(View value) {
    if (!accepts(_key.data())) return INVALID_KEY;
    if (_value.size() + value.size() > kMaximumValueLength) return FAILURE;
    bytes::ByteWriter(_value).bytes(value);
    return SUCCESS;
}

FixedLengthPack::AddStatusEnum FixedLengthPack::add(const unsigned char* value,
                                                    unsigned int length) {
    // A null pointer passes only with length 0, which appends nothing.
    return value || length == 0 ? add(View(value, length)) : INVALID_ARGUMENT;
}

FixedLengthPack::AddStatusEnum FixedLengthPack::add(const Buffer& value) {
    return add(storedBytes(value));
}

}  // namespace quarnel::codecs::klv
