#pragma once

#include <vector>

#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

/// "pclr": a table that turns one component into several.
class QUARNEL_API PaletteBox : public Box {
public:
    unsigned short getNumberOfEntries() const { return _fields.entries; }
    unsigned char getNumberOfPaletteColumns() const { return _fields.bits.size(); }
    unsigned char getBitDepth(unsigned char column) const {
        return column < _fields.bits.size() ? (_fields.bits[column] & 0x7F) + 1 : 0;
    }
    bool isSigned(unsigned char column) const { return entry(_fields.bits, column) & 0x80; }
    /// Entry after entry, each column in whole bytes.
    bool getPalette(Buffer& palette) const;

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    struct Fields {
        unsigned short entries = 0;
        std::vector<unsigned char> bits;
        std::vector<unsigned char> palette;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
