#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>

namespace quarnel::codecs::mpeg2 {

/// Zeroed bytes that start on a cache line. Large blocks cost no memory until they are written, so
/// a header that claims a huge picture costs none either.
class ZeroedMemory {
public:
    ZeroedMemory() = default;
    /// Empty when memory is short.
    explicit ZeroedMemory(std::size_t size) : _block(std::calloc(size + kAlignment, 1)) {
        void* start = _block.get();
        std::size_t room = size + kAlignment;
        if (start) _data = static_cast<std::uint8_t*>(std::align(kAlignment, size, start, room));
        _size = start ? size : 0;
    }

    std::uint8_t* data() const { return _data; }
    std::size_t size() const { return _size; }

private:
    static constexpr std::size_t kAlignment = 64;

    struct Free {
        void operator()(void* block) const { std::free(block); }
    };

    std::unique_ptr<void, Free> _block;
    std::uint8_t* _data = nullptr;
    std::size_t _size = 0;
};

}  // namespace quarnel::codecs::mpeg2
