#pragma once

#include "quarnel/codecs/klv/Item.h"

namespace quarnel::codecs::klv {

/// A set whose tags are byte strings that end with their first zero, or after 12 bytes.
class QUARNEL_API GlobalSet : public Item {
public:
    enum AddStatusEnum { INVALID_KEY, EMPTY_VALUE = 2, LENGTH_OUT_OF_RANGE, FAILURE, SUCCESS };

    GlobalSet() : Item(Kind::GlobalSet) {}

    /// Bytes 9 to 16 of the key.
    void getGlobalSetDesignator(unsigned char designator[8]) const { getDesignator(designator); }

    unsigned int getNumberOfItems() const { return static_cast<unsigned int>(_index.size()); }
    /// Each replaces the contents of `out`. Of members with one tag, the first is found.
    bool getItemByTag(const unsigned char* tag, Buffer& out) const;
    /// `tag` is filled up with zeros.
    bool getItemByIndex(unsigned int index, unsigned char tag[12], Buffer& out) const;

    /// Appends a member, even if its tag is there already.
    AddStatusEnum add(const unsigned char* tag, std::span<const std::uint8_t> value);
    AddStatusEnum add(const unsigned char* tag, const unsigned char* value, unsigned int length);
    AddStatusEnum add(const unsigned char* tag, const Buffer& value);

    bool copy(GlobalSet& target) const {
        target = *this;
        return true;
    }
};

}  // namespace quarnel::codecs::klv
