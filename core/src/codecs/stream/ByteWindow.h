#pragma once

#include <cstdint>
#include <memory>

#include "core/src/codecs/stream/BufferBytes.h"

namespace quarnel::codecs {

/// A contiguous stretch of a stream that slides forwards or backwards, at an amortised constant
/// cost for each byte.
class ByteWindow {
public:
    /// Valid until the next `append` or `prepend`.
    ByteSpan bytes() const { return {_storage.get() + _begin, _size}; }
    std::size_t size() const { return _size; }

    /// False, with nothing changed, when memory runs out.
    bool append(ByteSpan chunk);
    bool prepend(ByteSpan chunk);

    void dropFront(std::size_t count) {
        _begin += count;
        _size -= count;
    }
    void dropBack(std::size_t count) { _size -= count; }
    void clear() { _size = 0; }

private:
    enum class End { Front, Back };
    bool makeRoom(std::size_t count, End end);

    std::unique_ptr<std::uint8_t[]> _storage;
    std::size_t _capacity = 0;
    std::size_t _begin = 0;
    std::size_t _size = 0;
};

}  // namespace quarnel::codecs
