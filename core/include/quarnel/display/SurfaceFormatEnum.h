#pragma once

#include <cstdint>

namespace quarnel::display {

/// The value of a four-character code: its first character is the lowest byte.
constexpr std::uint32_t fourCC(const char (&code)[5]) {
    std::uint32_t value = 0;
    for (int i = 3; i >= 0; --i) value = value << 8 | static_cast<unsigned char>(code[i]);
    return value;
}

/// How the samples of a surface lie in memory. The RGB formats are little-endian numbers whose
/// names start at the highest bits, so `R8G8B8` has its blue byte first.
enum class SurfaceFormatEnum : std::uint32_t {
    UNKNOWN = 0,
    R8G8B8 = 20,
    A8R8G8B8 = 21,
    X8R8G8B8 = 22,
    R5G6B5 = 23,
    X1R5G5B5 = 24,
    A1R5G5B5 = 25,

    YV12 = fourCC("YV12"),  ///< Y, then V, then U; the last two at half the pitch.
    NV12 = fourCC("NV12"),  ///< Y, then rows of U and V in turn.

    UYVY = fourCC("UYVY"),  ///< U Y V Y, also known by the next two names.
    UYNV = fourCC("UYNV"),
    Y422 = fourCC("Y422"),

    YUY2 = fourCC("YUY2"),  ///< Y U Y V, also known by the next two names.
    YUNV = fourCC("YUNV"),
    V422 = fourCC("V422"),
};

}  // namespace quarnel::display
