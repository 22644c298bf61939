/*
 * Moves bytes between buffers and vectors, and searches them for a pattern.
 */
#include "plugins/support/Bytes.h"

#include <algorithm>
#include <cstring>

#include "libs/checks/Guarded.h"

namespace quarnel::plugins {

std::optional<Bytes> takeBytes(Buffer& source, std::size_t count) {
    if (source.getLength() < count) return std::nullopt;
    return checks::guarded([&] {
        // Allocated before the read, so a failed allocation leaves `source` as it was.
        Bytes bytes(count);
        if (count > 0) source.read(bytes.data(), count);
        return std::optional(std::move(bytes));
    });
}

Bytes storedBytes(const Buffer& source) {
    // The length leaves out what was already read, hence the offset.
    Bytes bytes(std::size_t{source.getReadOffset()} + source.getLength());
    if (!bytes.empty()) source.copy(bytes.data());
    return bytes;
}

bool writeBytes(Buffer& out, ByteSpan bytes) {
    // A partial write counts as a failure.
    return bytes.empty() || out.write(bytes.data(), bytes.size()) == std::ssize(bytes);
}

// Any one value is rare in compressed data, so the C library's scan leaps between candidates.
std::optional<std::size_t> find(ByteSpan bytes, ByteSpan pattern, std::size_t from) {
    for (; from + pattern.size() <= bytes.size(); ++from) {
        // Counts the positions where the whole pattern still fits: 10 bytes, a pattern of 3 and
        // `from` at 2 leave 6, namely 2 to 7. The pattern must not be empty, as its first byte is
        // read.
        const std::size_t starts = bytes.size() - pattern.size() - from + 1;
        const void* candidate = std::memchr(&bytes[from], pattern.front(), starts);
        if (!candidate) break;
        from = static_cast<const std::uint8_t*>(candidate) - bytes.data();
        if (std::ranges::equal(bytes.subspan(from, pattern.size()), pattern)) return from;
    }
    return std::nullopt;
}

}  // namespace quarnel::plugins
