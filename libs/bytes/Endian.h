#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

// Numbers at unaligned addresses, in a stated byte order. Nothing here checks bounds.
namespace quarnel::bytes {

template <class T>
concept Number = std::is_arithmetic_v<T> && !std::is_same_v<T, bool> && sizeof(T) <= 8;

/// Converts between the host's byte order and `Order`, in either direction.
template <std::endian Order, Number T>
void reorder(std::uint8_t* raw) {
    const auto apply = [raw](auto bits, auto swap) {
        std::memcpy(&bits, raw, sizeof bits);
        bits = swap(bits);
        std::memcpy(raw, &bits, sizeof bits);
    };
    if constexpr (Order == std::endian::native) {
        return;
    } else if constexpr (sizeof(T) == 2) {
        apply(std::uint16_t{}, [](std::uint16_t bits) { return __builtin_bswap16(bits); });
    } else if constexpr (sizeof(T) == 4) {
        apply(std::uint32_t{}, [](std::uint32_t bits) { return __builtin_bswap32(bits); });
    } else if constexpr (sizeof(T) == 8) {
        apply(std::uint64_t{}, [](std::uint64_t bits) { return __builtin_bswap64(bits); });
    }
}

template <Number T, std::endian Order = std::endian::big>
T load(const std::uint8_t* source) {
    std::uint8_t raw[sizeof(T)];
    std::memcpy(raw, source, sizeof raw);
    reorder<Order, T>(raw);
    return std::bit_cast<T>(raw);
}

template <Number T, std::endian Order = std::endian::big>
void store(std::uint8_t* target, T value) {
    std::memcpy(target, &value, sizeof value);
    reorder<Order, T>(target);
}

/// The value of the low `bits` (1 to 64) of `value`, taken as two's complement.
constexpr std::int64_t signExtend(std::uint64_t value, unsigned bits) {
    return static_cast<std::int64_t>(value << (64 - bits)) >> (64 - bits);
}

}  // namespace quarnel::bytes
