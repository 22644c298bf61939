/*
 * Appends values to a variable-length pack, whose members carry neither tag nor key.
 */
#include "quarnel/codecs/klv/VariableLengthPack.h"

#include "core/src/codecs/klv/Wire.h"

namespace quarnel::codecs::klv {

VariableLengthPack::AddStatusEnum VariableLengthPack::add(View value) {
    if (value.empty()) return EMPTY_VALUE;
    if (!accepts(_key.data())) return INVALID_KEY;
    // With tag 0 and an empty name for each member, only their order tells them apart.
    return addMember(0, {}, value) ? SUCCESS : LENGTH_OUT_OF_RANGE;
}

VariableLengthPack::AddStatusEnum VariableLengthPack::add(const unsigned char* value,
                                                          unsigned int length) {
    // Null counts as an empty value, whatever the length.
    return value ? add(View(value, length)) : EMPTY_VALUE;
}

VariableLengthPack::AddStatusEnum VariableLengthPack::add(const Buffer& value) {
    return add(storedBytes(value));
}

}  // namespace quarnel::codecs::klv
