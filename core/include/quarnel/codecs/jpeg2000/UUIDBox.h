/*
 * Keeps a 16-byte identifier and a separate run of data bytes in one struct, which `clear`
 * replaces whole.
 */
#pragma once

#include <array>
#include <vector>

#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

/// "uuid": data whose meaning an identifier gives.
class QUARNEL_API UUIDBox : public Box {
public:
    void getUUID(unsigned char uuid[16]) const;
    bool getUUIDData(Buffer& data) const;

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    struct Fields {
        // The braces zero it, so `clear` leaves sixteen zero bytes.
        std::array<unsigned char, 16> uuid{};
        std::vector<unsigned char> data;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
