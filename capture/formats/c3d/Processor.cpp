#include "capture/formats/c3d/Processor.h"

#include <algorithm>
#include <bit>

static_assert(std::endian::native == std::endian::little, "Values in memory count as Intel's.");

namespace {

using Float = std::span<std::uint8_t, 4>;

/// Goes between Intel's byte order and the processor's, in either direction.
void Reorder(Float value, int processor) {
    if (processor == EC3DMips) std::ranges::reverse(value);
    if (processor == EC3DDec) std::rotate(value.begin(), value.begin() + 2, value.end());
}

}  // namespace

void ConvertWords(std::span<std::uint8_t> bytes, int from, int to) {
    if ((from == EC3DMips) == (to == EC3DMips)) return;
    for (std::size_t at = 0; at + 2 <= bytes.size(); at += 2) std::swap(bytes[at], bytes[at + 1]);
}

void ConvertFloats(std::span<std::uint8_t> bytes, int from, int to) {
    if (from == to) return;
    // The exponent of a DEC F-float is higher by 2, which is 1 in the top byte.
    const int correction = (to == EC3DDec) - (from == EC3DDec);
    for (; bytes.size() >= 4; bytes = bytes.subspan(4)) {
        const Float value = bytes.first<4>();
        Reorder(value, from);
        if (std::ranges::any_of(value, std::identity())) value[3] += correction;
        Reorder(value, to);
    }
}
