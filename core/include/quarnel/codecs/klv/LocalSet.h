#pragma once

#include "quarnel/codecs/klv/Item.h"

namespace quarnel::codecs::klv {

/// A set of members with short tags. Byte 6 of the key says how tags and lengths are coded.
class QUARNEL_API LocalSet : public Item {
public:
    enum AddStatusEnum {
        INVALID_KEY,
        EMPTY_VALUE,
        TAG_OUT_OF_RANGE,
        LENGTH_OUT_OF_RANGE,
        FAILURE,
        SUCCESS
    };

    LocalSet() : Item(Kind::LocalSet) {}

    /// Bytes 9 to 16 of the key.
    void getLocalSetDesignator(unsigned char designator[8]) const { getDesignator(designator); }

    unsigned int getNumberOfItems() const { return static_cast<unsigned int>(_index.size()); }
    /// Each replaces the contents of `out`. Of members with one tag, the first is found.
    bool getItemByTag(unsigned int tag, Buffer& out) const;
    bool getItemByIndex(unsigned int index, unsigned int& tag, Buffer& out) const;
    /// Calls `visit(tag, bytes)` for each member in order, without copying.
    template <class Visitor>
    void forEachItem(Visitor&& visit) const {
        for (const Entry& entry : _index) visit(entry.tag, valueOf(entry));
    }

    /// Appends a member, even if its tag is there already.
    AddStatusEnum add(unsigned int tag, std::span<const std::uint8_t> value);
    AddStatusEnum add(unsigned int tag, const unsigned char* value, unsigned int length);
    AddStatusEnum add(unsigned int tag, const Buffer& value);

    bool copy(LocalSet& target) const {
        target = *this;
        return true;
    }
};

}  // namespace quarnel::codecs::klv
