// Segments' data on their way from and to files and buffers.

#include <utility>

#include "core/src/nitf/segments/Source.h"
#include "quarnel/base/BufferDeserializer.h"

namespace quarnel::nitf {
namespace {

/// Serializers count bytes in an `int`.
template <class Byte, class Transfer>
bool inPieces(std::span<Byte> bytes, Transfer transfer) {
    // 1 GiB fits an `int`, so 2.5 GiB go in three pieces: 1, 1 and 0.5.
    constexpr std::size_t kLargestPiece = 1 << 30;
    while (!bytes.empty()) {
        const auto length = static_cast<unsigned int>(std::min(bytes.size(), kLargestPiece));
        if (!transfer(bytes.data(), length)) return false;
        bytes = bytes.subspan(length);
    }
    return true;
}

}  // namespace

bool Payload::writeTo(Serializer& out) const {
    return inPieces(bytes(), [&](auto* data, auto length) { return out.serialize(data, length); });
}

std::optional<Payload> Source::peek(std::uint64_t count) {
    // Has to come before the allocation, since `count` may be a length read from the file.
    if (count > remaining()) return std::nullopt;
    Payload payload(count);
    // Zero bytes succeed without a read, even from a file that is not open.
    if (count != 0 && !fill(payload.toFill())) return std::nullopt;
    return payload;
}

std::optional<Payload> Source::peekLast(std::uint64_t count) {
    if (count > remaining()) return std::nullopt;
    // `peek` reads from the position, so this moves it for a while: with 100 bytes and a count of
    // 11 it becomes 89. It is put back whether or not the read succeeds.
    const std::uint64_t resumeAt = std::exchange(_position, _length - count);
    std::optional<Payload> payload = peek(count);
    _position = resumeAt;
    return payload;
}

std::optional<Payload> Source::take(std::uint64_t count) {
    std::optional<Payload> payload = peek(count);
    // Stops at the end if `count` is too large. `Segment::read` relies on this step after a failed
    // peek.
    skip(count);
    return payload;
}

FileSource::FileSource(const std::string& path) : Source(files::length(path).value_or(0)) {
    if (remaining() != 0) _file = files::open(path, "rb");
}

bool FileSource::fill(std::span<std::uint8_t> bytes) {
    // Seeks each time, because `skip` and `peekLast` move the position without touching the file.
    return _file && ::fseeko(_file.get(), static_cast<off_t>(position()), SEEK_SET) == 0 &&
           std::fread(bytes.data(), 1, bytes.size(), _file.get()) == bytes.size();
}

bool BufferSource::fill(std::span<std::uint8_t> bytes) {
    const unsigned int start = _buffer.getReadOffset();
    BufferDeserializer in(&_buffer);
    const bool filled = consume() && inPieces(bytes, [&](auto* data, auto length) {
                            return in.deserialize(data, length);
                        });
    // The seek comes first in the condition, so the buffer gets its old offset back after a failed
    // read too.
    return _buffer.seek(start) && filled;
}

}  // namespace quarnel::nitf
