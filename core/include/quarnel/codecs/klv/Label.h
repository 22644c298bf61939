#pragma once

#include "quarnel/codecs/klv/Item.h"

namespace quarnel::codecs::klv {

/// A key that stands alone, without length or value.
class QUARNEL_API Label : public Item {
public:
    Label() : Item(Kind::Label) {}

    /// Bytes 9 to 16 of the key.
    void getLabelDesignator(unsigned char designator[8]) const { getDesignator(designator); }

    bool copy(Label& target) const {
        target = *this;
        return true;
    }
};

}  // namespace quarnel::codecs::klv
