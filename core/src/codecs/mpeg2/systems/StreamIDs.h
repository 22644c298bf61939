#pragma once

#include <cstddef>
#include <cstdint>

namespace quarnel::codecs::mpeg2 {

/// The bytes that follow a start code in the systems layer (ISO/IEC 13818-1 table 2-22).
enum StreamID : std::uint8_t {
    kProgramEnd = 0xB9,
    kPackHeader = 0xBA,
    kSystemHeader = 0xBB,
    kProgramStreamMap = 0xBC,
    kPadding = 0xBE,
    kPrivateStream2 = 0xBF,
    kEntitlementControl = 0xF0,
    kEntitlementManagement = 0xF1,
    kDSMCC = 0xF2,
    kH222TypeE = 0xF8,
    kProgramStreamDirectory = 0xFF,
};

constexpr std::uint32_t kStartCodePrefix = 0x000001;
/// The start code, the stream id and the 16-bit length of what follows.
constexpr std::size_t kUnitPrefixLength = 6;
constexpr std::size_t kMaxUnitLength = 0xFFFF;

}  // namespace quarnel::codecs::mpeg2
