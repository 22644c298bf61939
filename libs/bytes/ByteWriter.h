/*
 * Serialises numbers, text and raw bytes at the end of a caller's vector, with the byte order
 * fixed at compile time. Whole numbers pass through `store` into a small buffer and odd widths go
 * byte by byte, while `patch` rewrites what is already there. A length can thus be written as a
 * placeholder, its offset taken from `size()` beforehand, and filled in once the body is known.
 */
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "libs/bytes/Endian.h"

namespace quarnel::bytes {

/// Appends to a borrowed vector: `ByteWriter(packet).u8(tag).u16(length).bytes(value);`
template <std::endian Order>
class BasicByteWriter {
public:
    // Only the address is kept, so the vector must outlive the writer.
    explicit BasicByteWriter(std::vector<std::uint8_t>& output) : _output(&output) {}

    /// The size of the vector, and so the offset of the next byte.
    std::size_t size() const { return _output->size(); }

    template <Number T>
    BasicByteWriter& write(T value) {
        std::uint8_t raw[sizeof(T)];
        store<T, Order>(raw, value);
        return bytes(raw);
    }

    BasicByteWriter& u8(std::uint8_t value) {
        _output->push_back(value);
        return *this;
    }
    BasicByteWriter& u16(std::uint16_t value) { return write(value); }
    BasicByteWriter& u24(std::uint32_t value) { return unsignedOf(3, value); }
    BasicByteWriter& u32(std::uint32_t value) { return write(value); }
    BasicByteWriter& u64(std::uint64_t value) { return write(value); }
    BasicByteWriter& i8(std::int8_t value) { return write(value); }
    BasicByteWriter& i16(std::int16_t value) { return write(value); }
    BasicByteWriter& i32(std::int32_t value) { return write(value); }
    BasicByteWriter& i64(std::int64_t value) { return write(value); }
    BasicByteWriter& f32(float value) { return write(value); }
    BasicByteWriter& f64(double value) { return write(value); }

    /// The low `width` bytes of `value`, extended with zeros beyond eight.
    BasicByteWriter& unsignedOf(std::size_t width, std::uint64_t value) {
        for (std::size_t i = 0; i < width; ++i) {
            // `place` counts bytes from the least significant. For width 3 and 0x01020304,
            // big-endian order visits places 2, 1, 0 and writes 02 03 04; little-endian writes 04
            // 03 02. The top byte is dropped.
            const std::size_t place = Order == std::endian::big ? width - 1 - i : i;
            // Shifting a 64-bit value by 64 or more is undefined, hence the test before the shift.
            u8(place < 8 ? static_cast<std::uint8_t>(value >> (8 * place)) : 0);
        }
        return *this;
    }

    // `data` must not view the output vector itself, since `insert` may reallocate it.
    BasicByteWriter& bytes(std::span<const std::uint8_t> data) {
        _output->insert(_output->end(), data.begin(), data.end());
        return *this;
    }

    BasicByteWriter& text(std::string_view characters) {
        return bytes({reinterpret_cast<const std::uint8_t*>(characters.data()), characters.size()});
    }

    BasicByteWriter& fill(std::size_t count, std::uint8_t value = 0) {
        _output->insert(_output->end(), count, value);
        return *this;
    }

    /// Overwrites a field written earlier, such as a length. False when it is not all there.
    template <Number T>
    bool patch(std::size_t offset, T value) {
        // Testing the offset first keeps the subtraction from wrapping; adding `sizeof(T)` to a
        // huge offset could overflow.
        if (offset > size() || size() - offset < sizeof(T)) return false;
        store<T, Order>(_output->data() + offset, value);
        return true;
    }

private:
    std::vector<std::uint8_t>* _output;
};

using ByteWriter = BasicByteWriter<std::endian::big>;
using LittleEndianWriter = BasicByteWriter<std::endian::little>;

}  // namespace quarnel::bytes
