#pragma once

#include <span>
#include <string_view>

#include "libs/bytes/Endian.h"

namespace quarnel::bytes {

/// Reads borrowed, untrusted bytes. A read past the end yields zero or an empty view and fails the
/// reader for good, with nothing remaining, so a parser may read a whole record and ask once:
///
///     ByteReader reader(packet);
///     const auto tag = reader.u8();
///     const auto value = reader.bytes(reader.u16());
///     if (!reader.ok()) return false;
template <std::endian Order>
class BasicByteReader {
public:
    BasicByteReader() = default;
    explicit BasicByteReader(std::span<const std::uint8_t> data) : _data(data) {}
    BasicByteReader(const std::uint8_t* data, std::size_t size) : _data(data, size) {}

    bool ok() const { return _ok; }
    bool atEnd() const { return remaining() == 0; }
    std::size_t size() const { return _data.size(); }
    std::size_t position() const { return _position; }
    std::size_t remaining() const { return _data.size() - _position; }
    /// The unread bytes, which stay unread.
    std::span<const std::uint8_t> rest() const { return _data.subspan(_position); }

    /// Gives the input up, as a short read does. Always false.
    bool fail() {
        _position = _data.size();
        return _ok = false;
    }

    bool skip(std::size_t count) {
        if (count > remaining()) return fail();
        _position += count;
        return _ok;
    }

    bool seek(std::size_t position) {
        if (!_ok || position > _data.size()) return fail();
        _position = position;
        return true;
    }

    template <Number T>
    T read() {
        const std::size_t start = _position;
        return skip(sizeof(T)) ? load<T, Order>(_data.data() + start) : T{};
    }

    /// The next value, left unread; zero when it is not all there.
    template <Number T = std::uint8_t>
    T peek() const {
        return BasicByteReader(*this).read<T>();
    }

    std::uint8_t u8() { return read<std::uint8_t>(); }
    std::uint16_t u16() { return read<std::uint16_t>(); }
    std::uint32_t u24() { return static_cast<std::uint32_t>(unsignedOf(3)); }
    std::uint32_t u32() { return read<std::uint32_t>(); }
    std::uint64_t u64() { return read<std::uint64_t>(); }
    std::int8_t i8() { return read<std::int8_t>(); }
    std::int16_t i16() { return read<std::int16_t>(); }
    std::int32_t i32() { return read<std::int32_t>(); }
    std::int64_t i64() { return read<std::int64_t>(); }
    float f32() { return read<float>(); }
    double f64() { return read<double>(); }

    /// An integer of `width` bytes. More than eight fail the reader.
    std::uint64_t unsignedOf(std::size_t width) {
        if (width > 8) fail();
        const auto field = bytes(width);
        std::uint64_t value = 0;
        for (std::size_t i = 0; i < field.size(); ++i) {
            value = value << 8 | field[Order == std::endian::big ? i : field.size() - 1 - i];
        }
        return value;
    }

    std::int64_t signedOf(std::size_t width) {
        const std::uint64_t value = unsignedOf(width);
        return value == 0 ? 0 : signExtend(value, static_cast<unsigned>(8 * width));
    }

    /// A view into the input.
    std::span<const std::uint8_t> bytes(std::size_t count) {
        const std::size_t start = _position;
        return skip(count) ? _data.subspan(start, count) : std::span<const std::uint8_t>();
    }

    std::string_view text(std::size_t count) {
        const auto field = bytes(count);
        return {reinterpret_cast<const char*>(field.data()), field.size()};
    }

    /// A reader confined to the next `count` bytes; already failed when they are not there.
    BasicByteReader sub(std::size_t count) {
        BasicByteReader inner(bytes(count));
        inner._ok = _ok;
        return inner;
    }

private:
    std::span<const std::uint8_t> _data;
    std::size_t _position = 0;
    bool _ok = true;
};

/// Big-endian, the order of networks and of most media formats.
using ByteReader = BasicByteReader<std::endian::big>;
using LittleEndianReader = BasicByteReader<std::endian::little>;

}  // namespace quarnel::bytes
