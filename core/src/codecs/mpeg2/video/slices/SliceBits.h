#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "libs/bytes/Endian.h"

namespace quarnel::codecs::mpeg2 {

/// The bit reader of the slice layer. Unlike `bytes::BitReader` it refills without a branch, which
/// in this data would be mispredicted every few codes; for that it needs padded input and explicit
/// `refill` calls. Past the end it yields zeros, which no code continues with.
class SliceBits {
public:
    /// The zero bytes that must follow the slice in memory.
    static constexpr std::size_t kPadding = 8;

    SliceBits() = default;
    explicit SliceBits(std::span<const std::uint8_t> slice)
        : _next(slice.data()), _end(slice.data() + slice.size()) {
        refill();
    }

    /// Makes at least 56 bits available.
    void refill() {
        _window |= bytes::load<std::uint64_t>(_next) >> _count;
        _next = std::min(_next + ((63 - _count) >> 3), _end);
        _count |= 56;
    }

    /// The next 1 to 32 bits.
    unsigned peek(unsigned count) const { return _window >> (64 - count); }
    /// Bit number `position` (from 1) of those to come, as 0 or -1.
    int maskAt(unsigned position) const {
        return static_cast<std::int64_t>(_window << (position - 1)) >> 63;
    }
    void skip(unsigned count) {
        _window <<= count;
        _count -= count;
    }
    /// Reads 0 to 32 bits.
    unsigned read(unsigned count) {
        const unsigned value = _window >> 1 >> (63 - count);
        skip(count);
        return value;
    }

private:
    std::uint64_t _window = 0;
    unsigned _count = 0;
    const std::uint8_t* _next = nullptr;
    const std::uint8_t* _end = nullptr;
};

}  // namespace quarnel::codecs::mpeg2
