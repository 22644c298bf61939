#pragma once

#include <algorithm>
#include <array>

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"
#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

constexpr unsigned int kMaximumComponents = 16384;

inline std::array<unsigned char, 16> readUUID(bytes::ByteReader& reader) {
    std::array<unsigned char, 16> uuid{};
    std::ranges::copy(reader.bytes(uuid.size()), uuid.begin());
    return uuid;
}

/// Reads each box of a superbox into the member that `memberFor(type)` names, which must be one.
template <class MemberFor>
bool readMembers(ByteSpan contents, MemberFor memberFor) {
    Buffer boxes;
    if (!appendBytes(boxes, contents)) return false;
    for (unsigned int type = 0; Box::getType(type, boxes);) {
        Box* member = memberFor(type);
        if (!member || !member->read(boxes, boxes.getLength())) return false;
    }
    return true;
}

}  // namespace quarnel::codecs::jpeg2000
