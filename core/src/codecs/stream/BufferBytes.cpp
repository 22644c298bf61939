/*
 * Copies bytes between a Buffer and contiguous vectors or spans; a source that is too short or a
 * failed write shows in the result.
 */
#include "core/src/codecs/stream/BufferBytes.h"

namespace quarnel::codecs {

std::optional<Bytes> takeBytes(Buffer& source, std::size_t count) {
    if (source.getLength() < count) return std::nullopt;
    Bytes bytes(count);
    if (count > 0) source.read(bytes.data(), static_cast<unsigned int>(count));
    return bytes;
}

Bytes takeUnreadBytes(Buffer& source) {
    // The count asked for is just what the source holds, so there is a value to dereference.
    return *takeBytes(source, source.getLength());
}

Bytes storedBytes(const Buffer& source) {
    Bytes bytes(source.getReadOffset() + source.getLength());
    if (!bytes.empty()) source.copy(bytes.data());
    return bytes;
}

bool appendBytes(Buffer& out, ByteSpan bytes) {
    const auto count = static_cast<unsigned int>(bytes.size());
    return bytes.empty() || out.write(bytes.data(), count) == static_cast<int>(count);
}

}  // namespace quarnel::codecs
