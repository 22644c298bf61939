#pragma once

#include <vector>

#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

/// "cmap": where each channel comes from.
class QUARNEL_API ComponentMappingBox : public Box {
public:
    unsigned int getNumberOfChannels() const { return _fields.channels.size(); }
    /// The component, whether it goes through the palette, and the palette's column.
    unsigned short getCMP(unsigned int channel) const {
        return entry(_fields.channels, channel).component;
    }
    unsigned char getMTYP(unsigned int channel) const {
        return entry(_fields.channels, channel).mappingType;
    }
    unsigned char getPCOL(unsigned int channel) const {
        return entry(_fields.channels, channel).paletteColumn;
    }

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    struct Channel {
        unsigned short component;
        unsigned char mappingType, paletteColumn;
    };

    struct Fields {
        std::vector<Channel> channels;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
