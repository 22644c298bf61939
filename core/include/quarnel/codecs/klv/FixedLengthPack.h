#pragma once

#include "quarnel/codecs/klv/Item.h"

namespace quarnel::codecs::klv {

/// A run of values without tags or lengths; only its definition can take it apart.
class QUARNEL_API FixedLengthPack : public Item {
public:
    enum AddStatusEnum { INVALID_KEY, INVALID_ARGUMENT, FAILURE, SUCCESS };

    FixedLengthPack() : Item(Kind::FixedLengthPack) {}

    /// Bytes 9 to 16 of the key.
    void getFixedLengthPackDesignator(unsigned char designator[8]) const {
        getDesignator(designator);
    }

    using Item::set;
    /// Consumes exactly `length` bytes; false when `value` holds fewer.
    bool set(const unsigned char* key, Buffer& value, unsigned int length);

    /// Appends the bytes as they are.
    AddStatusEnum add(std::span<const std::uint8_t> value);
    AddStatusEnum add(const unsigned char* value, unsigned int length);
    AddStatusEnum add(const Buffer& value);

    bool copy(FixedLengthPack& target) const {
        target = *this;
        return true;
    }
};

}  // namespace quarnel::codecs::klv
