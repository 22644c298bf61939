#pragma once

#include <functional>
#include <memory>
#include <string>

#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/codecs/DirectionEnum.h"

namespace quarnel::codecs {

/// An offset beyond every file.
constexpr std::uint64_t kEndOfFile = -1;

/// Bytes that can be read at any offset.
class ByteSource {
public:
    /// A file that cannot be opened is empty.
    static std::shared_ptr<ByteSource> open(const std::string& filename, bool sliced);
    static std::shared_ptr<ByteSource> of(Bytes bytes);
    /// `source`, which gives no more bytes once `isInterrupted`, if there is such a function.
    static std::shared_ptr<ByteSource> interruptible(std::shared_ptr<ByteSource> source,
                                                     const std::function<bool()>& isInterrupted);

    virtual ~ByteSource() = default;
    virtual bool isOpen() const = 0;
    virtual std::uint64_t size() const = 0;
    /// Fewer than `length` at the end, and none on failure.
    virtual Bytes read(std::uint64_t offset, std::size_t length) = 0;
};

/// Consecutive bytes and where they lie. Empty at the end.
struct Chunk {
    Bytes bytes;
    std::uint64_t offset = 0;
};

/// Walks through a source in either direction; each chunk has its bytes in file order.
class ChunkReader {
public:
    ChunkReader(std::shared_ptr<ByteSource> source, std::uint64_t from, DirectionEnum direction,
                std::size_t chunkLength = 16384);

    Chunk next();
    std::uint64_t position() const { return _position; }

private:
    std::shared_ptr<ByteSource> _source;
    std::uint64_t _position;
    DirectionEnum _direction;
    std::size_t _chunkLength;
};

}  // namespace quarnel::codecs
