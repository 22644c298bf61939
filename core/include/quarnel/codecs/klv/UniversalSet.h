#pragma once

#include <optional>

#include "quarnel/codecs/klv/Item.h"

namespace quarnel::codecs::klv {

/// A set of members with 16-byte keys and BER lengths.
class QUARNEL_API UniversalSet : public Item {
public:
    enum AddStatusEnum { INVALID_KEY, INVALID_ARGUMENT, LENGTH_OUT_OF_RANGE, FAILURE, SUCCESS };

    UniversalSet() : Item(Kind::UniversalSet) {}

    /// Bytes 9 to 16 of the key.
    void getUniversalSetDesignator(unsigned char designator[8]) const { getDesignator(designator); }

    unsigned int getNumberOfItems() const { return static_cast<unsigned int>(_index.size()); }
    /// Each replaces the contents of `out`. Of members with one key, the first is found.
    bool getItemByKey(const unsigned char key[16], Buffer& out) const;
    bool getItemByIndex(unsigned int index, unsigned char key[16], Buffer& out) const;
    /// The value of the first member with this key in any version, byte 8, in place.
    std::optional<std::span<const std::uint8_t>> findItem(const Key& key) const;

    /// Appends a member, which may be empty.
    AddStatusEnum add(const unsigned char* itemKey, std::span<const std::uint8_t> value);
    AddStatusEnum add(const unsigned char* itemKey, const unsigned char* value,
                      unsigned int length);
    AddStatusEnum add(const unsigned char* itemKey, const Buffer& value);

    bool copy(UniversalSet& target) const {
        target = *this;
        return true;
    }
};

}  // namespace quarnel::codecs::klv
