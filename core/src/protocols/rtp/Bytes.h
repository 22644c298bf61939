#pragma once

#include <algorithm>

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::protocols::rtp {

using bytes::ByteReader;
using bytes::ByteWriter;
using codecs::appendBytes;
using codecs::Bytes;
using codecs::ByteSpan;
using codecs::toBytes;

/// A copy of the unread bytes, which stay unread.
inline Bytes peekBytes(const Buffer& source) {
    Bytes copy(source.getLength());
    if (!copy.empty()) source.peek(copy.data(), source.getLength());
    return copy;
}

/// Takes `length` bytes out of `source` and hands them to `sink` in place, piece by piece. False
/// when there are fewer, or when the sink says so.
template <class Sink>
bool takePieces(Buffer& source, unsigned int length, Sink sink) {
    while (length > 0) {
        const ByteSpan block = source.peekContiguous();
        const auto count = static_cast<unsigned int>(std::min<std::size_t>(block.size(), length));
        if (count == 0 || !sink(block.first(count))) return false;
        source.seek(count, true);
        length -= count;
    }
    return true;
}

}  // namespace quarnel::protocols::rtp
