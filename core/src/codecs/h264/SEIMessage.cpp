/*
 * Holds the type and a copy of the payload of one message.
 */
#include "quarnel/codecs/h264/SEIMessage.h"

#include "core/src/codecs/stream/BufferBytes.h"

namespace quarnel::codecs::h264 {

bool SEIMessage::getPayload(Buffer& out) const {
    return _valid && appendBytes(out, _payload);
}

bool SEIMessage::set(std::uint32_t type, const Buffer& payload) {
    _payload = storedBytes(payload);
    _type = type;
    _valid = true;
    return true;
}

// A null payload is refused even with length 0, and the earlier contents are gone by then.
bool SEIMessage::set(std::uint32_t type, const unsigned char* payload, unsigned int length) {
    reset();
    if (!payload) return false;
    _payload.assign(payload, payload + length);
    _type = type;
    _valid = true;
    return true;
}

}  // namespace quarnel::codecs::h264
