/*
 * Holds a list of channel entries that is empty after `clear`; the accessors look up one entry by
 * its position in that list.
 */
#pragma once

#include <vector>

#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

/// "cdef": what each channel means.
class QUARNEL_API ChannelDefinitionBox : public Box {
public:
    unsigned short getNumberOfChannels() const { return _fields.channels.size(); }
    // `index` is a position in the list, while the result is the channel number that the entry
    // itself carries, so the two may differ.
    unsigned short getChannelIndex(unsigned short index) const {
        return entry(_fields.channels, index).index;
    }
    unsigned short getChannelType(unsigned short index) const {
        return entry(_fields.channels, index).type;
    }
    unsigned short getChannelAssociation(unsigned short index) const {
        return entry(_fields.channels, index).association;
    }

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    struct Channel {
        unsigned short index, type, association;
    };

    struct Fields {
        std::vector<Channel> channels;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
