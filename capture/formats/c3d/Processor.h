#pragma once

#include <cstdint>
#include <span>

/// The byte order and float format of a C3D file.
enum EC3DProcessor : std::int32_t { EC3DIntel = 1, EC3DDec = 2, EC3DMips = 3 };

inline constexpr int kC3DBlockSize = 512;
inline constexpr std::uint8_t kC3DKey = 0x50;

inline bool IsC3DProcessor(int type) {
    return type >= EC3DIntel && type <= EC3DMips;
}

/// Convert arrays of 16-bit words and of 32-bit floats in place.
void ConvertWords(std::span<std::uint8_t> bytes, int from, int to);
void ConvertFloats(std::span<std::uint8_t> bytes, int from, int to);
