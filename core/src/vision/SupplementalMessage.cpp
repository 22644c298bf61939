/*
 * Steps through the messages of an SEI unit, each a type, a length and a payload, until the type
 * matches. Position 0 is the unit's header byte.
 */
#include "core/src/vision/SupplementalMessage.h"

#include <algorithm>

namespace quarnel::vision {

std::optional<codecs::Bytes> findMessage(const codecs::h264::NALU& unit, std::size_t type) {
    Buffer unescaped;
    unit.get(unescaped, false);
    const codecs::Bytes bytes = codecs::storedBytes(unescaped);
    std::size_t at = 1;
    // Each 0xFF adds 255 and the first other byte ends the number: FF FF 05 is 255 + 255 + 5 =
    // 515.
    const auto readNumber = [&] {
        std::size_t sum = 0;
        while (at < bytes.size() && bytes[at] == 0xFF) sum += bytes[at++];
        return at < bytes.size() ? sum + bytes[at++] : sum;
    };
    while (at < bytes.size()) {
        const std::size_t found = readNumber();
        const std::size_t length = readNumber();
        if (found == type) return codecs::Bytes(bytes.begin() + at, bytes.end());
        // A length that overstates what is left ends the loop instead of leading past the bytes.
        at += std::min(length, bytes.size() - at);
    }
    return std::nullopt;
}

}  // namespace quarnel::vision
