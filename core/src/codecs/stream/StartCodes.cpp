#include "core/src/codecs/stream/StartCodes.h"

#include <cstring>

namespace quarnel::codecs {

// Any one value is rare in compressed data, so both searches let the C library's vectorised scan
// leap from one candidate to the next.

std::optional<std::size_t> findZeroPair(ByteSpan bytes, std::size_t from, std::uint8_t lowest,
                                        std::uint8_t highest) {
    while (from + kStartCodeLength <= bytes.size()) {
        const auto* zero =
            static_cast<const std::uint8_t*>(std::memchr(&bytes[from], 0, bytes.size() - from - 2));
        if (!zero) break;
        const auto position = static_cast<std::size_t>(zero - bytes.data());
        if (zero[1] == 0 && zero[2] >= lowest && zero[2] <= highest) return position;
        from = position + 1;
    }
    return std::nullopt;
}

std::optional<std::size_t> findLastStartCode(ByteSpan bytes) {
    while (bytes.size() >= kStartCodeLength) {
        const auto* one = static_cast<const std::uint8_t*>(memrchr(&bytes[2], 1, bytes.size() - 2));
        if (!one) break;
        bytes = {bytes.data(), one};
        if (one[-1] == 0 && one[-2] == 0) return bytes.size() - 2;
    }
    return std::nullopt;
}

}  // namespace quarnel::codecs
