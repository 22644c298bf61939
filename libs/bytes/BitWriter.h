#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <vector>

namespace quarnel::bytes {

/// Appends bit fields, most significant bit first, to a borrowed vector. Each byte arrives there
/// as soon as it is complete; `alignToByte` completes the last one.
class BitWriter {
public:
    explicit BitWriter(std::vector<std::uint8_t>& output) : _output(&output) {}

    /// Bits in the vector, and those waiting for their byte to fill.
    std::size_t position() const { return 8 * _output->size() + _pending; }
    bool isByteAligned() const { return _pending == 0; }

    /// Writes the low `count` bits (0 to 64) of `value`.
    BitWriter& write(unsigned count, std::uint64_t value) {
        const unsigned low = std::min(count, 32u);
        append(count - low, value >> 32);
        append(low, value);
        return *this;
    }

    BitWriter& flag(bool value) { return write(1, value); }
    /// Writes 0 to 64 one bits, the usual value of reserved fields.
    BitWriter& ones(unsigned count) { return write(count, ~std::uint64_t{0}); }

    /// An unsigned Exp-Golomb code (ITU-T H.264, 9.1).
    BitWriter& ue(std::uint32_t value) {
        const std::uint64_t code = std::uint64_t{value} + 1;
        const auto width = static_cast<unsigned>(std::bit_width(code));
        return write(width - 1, 0).write(width, code);
    }

    /// A signed Exp-Golomb code.
    BitWriter& se(std::int32_t value) {
        const std::uint32_t doubled = 2 * static_cast<std::uint32_t>(value);
        return ue(value > 0 ? doubled - 1 : -doubled);
    }

    BitWriter& alignToByte(bool padWithOnes = false) {
        return write((8 - _pending) % 8, padWithOnes ? 0xFF : 0);
    }

private:
    void append(unsigned count, std::uint64_t value) {
        _cache = _cache << count | (value & ((std::uint64_t{1} << count) - 1));
        _pending += count;
        while (_pending >= 8) {
            _pending -= 8;
            _output->push_back(static_cast<std::uint8_t>(_cache >> _pending));
        }
    }

    std::vector<std::uint8_t>* _output;
    std::uint64_t _cache = 0;
    unsigned _pending = 0;
};

}  // namespace quarnel::bytes
