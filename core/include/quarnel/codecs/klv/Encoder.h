#pragma once

#include "quarnel/codecs/klv/Item.h"

namespace quarnel::codecs::klv {

class Label;

/// Writes items as SMPTE ST 336 packets. Holds no state.
class QUARNEL_API Encoder {
public:
    /// Appends the key, the shortest BER length and the value of a data item, set or pack.
    bool encode(const Item& item, Buffer& output) const;
    /// Appends the key alone.
    bool encode(const Label& label, Buffer& output) const;
};

}  // namespace quarnel::codecs::klv
