#pragma once

#include <cstdint>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::codecs::h264 {

/// One sei_message() of H.264 clause 7.3.2.3.1: a payloadType of Annex D, and the payload without
/// emulation prevention bytes.
class QUARNEL_API SEIMessage {
public:
    bool isValid() const { return _valid; }
    std::uint32_t getType() const { return _type; }
    unsigned int getPayloadSize() const { return static_cast<unsigned int>(_payload.size()); }
    /// Appends the payload to `out`; false when not valid.
    bool getPayload(Buffer& out) const;

    /// Copies all that `payload` stores, whatever its read position.
    bool set(std::uint32_t type, const Buffer& payload);
    /// False for a null `payload`, which leaves the message reset.
    bool set(std::uint32_t type, const unsigned char* payload, unsigned int length);
    void reset() { *this = {}; }

private:
    bool _valid = false;
    std::uint32_t _type = 0;
    std::vector<std::uint8_t> _payload;
};

}  // namespace quarnel::codecs::h264
