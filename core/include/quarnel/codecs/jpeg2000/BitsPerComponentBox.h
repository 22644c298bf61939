/*
 * Keeps one byte for each component, which `update` takes from the box data and `clear` drops.
 */
#pragma once

#include <vector>

#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

/// "bpcc": the depths of components that differ.
class QUARNEL_API BitsPerComponentBox : public Box {
public:
    unsigned int getNumberOfComponents() const { return _fields.bits.size(); }
    // The low seven bits store the depth less one and the top bit the sign: 0x8B is 12 bits,
    // signed.
    unsigned char getBitDepth(unsigned int component) const {
        return component < _fields.bits.size() ? (_fields.bits[component] & 0x7F) + 1 : 0;
    }
    bool isSigned(unsigned int component) const { return entry(_fields.bits, component) & 0x80; }

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    struct Fields {
        std::vector<unsigned char> bits;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
