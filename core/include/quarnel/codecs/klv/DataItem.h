#pragma once

#include "quarnel/codecs/klv/Item.h"

namespace quarnel::codecs::klv {

/// A single item of the metadata dictionary.
class QUARNEL_API DataItem : public Item {
public:
    DataItem() : Item(Kind::DataItem) {}

    /// Bytes 9 to 16 of the key.
    void getItemDesignator(unsigned char designator[8]) const { getDesignator(designator); }
    unsigned int getRegistryDesignator() const { return _key[5]; }

    bool copy(DataItem& target) const {
        target = *this;
        return true;
    }
};

}  // namespace quarnel::codecs::klv
