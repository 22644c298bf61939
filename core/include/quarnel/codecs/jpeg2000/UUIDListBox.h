/*
 * Keeps identifiers of 16 bytes each in one vector, whose size is the count that callers see.
 */
#pragma once

#include <array>
#include <vector>

#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

/// "ulst".
class QUARNEL_API UUIDListBox : public Box {
public:
    unsigned int getNumberOfUUIDs() const { return _fields.uuids.size(); }
    bool getUUID(unsigned char uuid[16], unsigned int index) const;

protected:
    // Drops every identifier, so the count is 0 again.
    void clear() override { _fields = {}; }
    bool update() override;

private:
    struct Fields {
        std::vector<std::array<unsigned char, 16>> uuids;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
