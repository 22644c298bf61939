#pragma once

#include <algorithm>
#include <span>

#include "libs/bytes/Endian.h"

namespace quarnel::bytes {

/// Reads bit fields, most significant bit first, from borrowed, untrusted bytes that need no
/// padding. Past the end it yields zeros and `ok()` turns false. The next 32 bits always wait in a
/// register, so `peek` is a shift; a decoder's inner loop does best with a local copy.
class BitReader {
public:
    BitReader() : BitReader(nullptr, 0) {}
    explicit BitReader(std::span<const std::uint8_t> data) : BitReader(data.data(), data.size()) {}
    BitReader(const std::uint8_t* data, std::size_t size) : _data(data), _size(size) { refill(); }

    /// False once more bits were consumed than there are.
    bool ok() const { return position() <= 8 * _size; }
    /// Bits consumed so far.
    std::size_t position() const { return 8 * _next - _cached; }
    /// Bits left.
    std::size_t remaining() const { return ok() ? 8 * _size - position() : 0; }
    bool isByteAligned() const { return _cached % 8 == 0; }

    /// The whole bytes that are still unread.
    std::span<const std::uint8_t> rest() const {
        return std::span(_data, _size).last(remaining() / 8);
    }

    /// The next `count` bits (0 to 32), left unread.
    std::uint32_t peek(unsigned count) const {
        return static_cast<std::uint32_t>(_cache >> 32 >> (32 - count));
    }

    /// Drops 0 to 32 bits: the quick partner of `peek`.
    void consume(unsigned count) {
        _cache <<= count;
        _cached -= count;
        if (_cached < 32) refill();
    }

    /// Reads 0 to 32 bits.
    std::uint32_t read(unsigned count) {
        const std::uint32_t value = peek(count);
        consume(count);
        return value;
    }

    bool flag() { return read(1) != 0; }

    /// An unsigned Exp-Golomb code (ITU-T H.264, 9.1). One beyond 32 bits fails the reader.
    std::uint32_t ue() {
        const auto zeros = static_cast<unsigned>(std::countl_zero(peek(32)));
        if (zeros == 32) {
            fail();
            return 0;
        }
        consume(zeros);
        return read(zeros + 1) - 1;
    }

    /// A signed Exp-Golomb code.
    std::int32_t se() {
        const std::uint32_t code = ue();
        const auto magnitude = static_cast<std::int32_t>(code / 2 + code % 2);
        return code % 2 ? magnitude : -magnitude;
    }

    /// Drops any number of bits.
    void skip(std::size_t count) {
        if (count <= 32) {
            consume(static_cast<unsigned>(count));
        } else if (count <= remaining()) {
            seek(position() + count);
        } else {
            fail();
        }
    }

    void alignToByte() { consume(_cached % 8); }

    /// Moves to a bit position. One inside the input makes a failed reader good again.
    void seek(std::size_t position) {
        position = std::min(position, 8 * _size + 1);
        _next = position / 8;
        _cache = 0;
        _cached = 0;
        refill();
        consume(position % 8);
    }

    /// Gives the input up, as reading past its end does.
    void fail() { seek(8 * _size + 1); }

private:
    void refill() {
        std::uint32_t word = 0;
        if (_next + 4 <= _size) [[likely]] {
            word = load<std::uint32_t>(_data + _next);
        } else {
            for (std::size_t i = _next; i < _size; ++i) {
                word |= std::uint32_t{_data[i]} << (24 - 8 * (i - _next));
            }
        }
        _cache |= std::uint64_t{word} << (32 - _cached);
        _cached += 32;
        _next += 4;
    }

    const std::uint8_t* _data;
    std::size_t _size;
    std::size_t _next = 0;     ///< The first byte not yet cached; may lie past the end.
    std::uint64_t _cache = 0;  ///< Unread bits, at the top.
    unsigned _cached = 0;
};

}  // namespace quarnel::bytes
