#pragma once

#include "quarnel/codecs/klv/Item.h"

namespace quarnel::codecs::klv {

/// A run of values, each with its length and none with a tag.
class QUARNEL_API VariableLengthPack : public Item {
public:
    enum AddStatusEnum { INVALID_KEY, EMPTY_VALUE, LENGTH_OUT_OF_RANGE, FAILURE, SUCCESS };

    VariableLengthPack() : Item(Kind::VariableLengthPack) {}

    /// Bytes 9 to 16 of the key.
    void getVariableLengthPackDesignator(unsigned char designator[8]) const {
        getDesignator(designator);
    }

    unsigned int getNumberOfItems() const { return static_cast<unsigned int>(_index.size()); }
    /// Replaces the contents of `out`.
    bool getItemByIndex(unsigned int index, Buffer& out) const { return getMember(index, out); }

    /// Appends a value and its length.
    AddStatusEnum add(std::span<const std::uint8_t> value);
    AddStatusEnum add(const unsigned char* value, unsigned int length);
    AddStatusEnum add(const Buffer& value);

    bool copy(VariableLengthPack& target) const {
        target = *this;
        return true;
    }
};

}  // namespace quarnel::codecs::klv
