#include "core/src/codecs/stream/CodecGuard.h"

#include <algorithm>
#include <string>

#include "core/src/codecs/stream/StartCodes.h"

namespace quarnel::codecs {
namespace {

/// Some cameras leave the delimiters out. An MPEG-2 slice may have the same code, but hardly such
/// bytes behind it.
bool isH264Sequence(ByteSpan unit) {
    constexpr std::uint8_t kProfiles[] = {66, 77, 88, 100, 110, 122, 244};
    constexpr std::uint8_t kLowestLevel = 9, kHighestLevel = 62;
    return unit.size() > 3 && std::ranges::count(kProfiles, unit[1]) && (unit[2] & 3) == 0 &&
           unit[3] >= kLowestLevel && unit[3] <= kHighestLevel;
}

/// A picture type and the bit that ends it are all that follows the header of a delimiter. MPEG-2
/// slices with the same code are longer, if only by a byte where nothing moves.
bool isDelimiter(ByteSpan unit, std::size_t headerLength) {
    const auto end = findStartCode(unit);
    return end && withoutTrailingZeros(unit.first(*end)).size() == headerLength + 1;
}

}  // namespace

std::optional<VideoCodec> findCodec(const Buffer& payload) {
    constexpr std::size_t kLongestDelimiter = 12;  // with the start codes around it
    std::string start;
    payload.peek(start, kLongestDelimiter);
    const ByteSpan bytes(reinterpret_cast<const std::uint8_t*>(start.data()), start.size());
    const auto prefix = findStartCode(bytes);
    if (!prefix || *prefix > 1 || *prefix + kStartCodeLength == bytes.size()) return std::nullopt;

    const ByteSpan unit = bytes.subspan(*prefix + kStartCodeLength);
    switch (unit[0]) {
        case 0xB3: return VideoCodec::MPEG2;
        case 0xB0: return VideoCodec::MPEG4;
        case 0x27:
        case 0x67: return isH264Sequence(unit) ? std::optional(VideoCodec::H264) : std::nullopt;
        case 0x09: return isDelimiter(unit, 1) ? std::optional(VideoCodec::H264) : std::nullopt;
        case 0x46: return isDelimiter(unit, 2) ? std::optional(VideoCodec::HEVC) : std::nullopt;
        default: return std::nullopt;
    }
}

bool CodecGuard::admits(const Buffer& payload, bool beginsPicture) {
    const auto codec = beginsPicture ? findCodec(payload) : std::nullopt;
    if (!codec) return _admits;
    if (!_codec) _codec = codec;
    // In MPEG-4 the code of an MPEG-2 sequence begins a group of pictures.
    const bool isGroup = codec == VideoCodec::MPEG2 && _codec == VideoCodec::MPEG4;
    return _admits = codec == _codec || isGroup;
}

}  // namespace quarnel::codecs
