#pragma once

#include <cstdint>

namespace quarnel::protocols::rtp {

// Start codes, with their prefix.
constexpr std::uint32_t kPicture = 0x100;
constexpr std::uint32_t kSequenceHeader = 0x1B3;
constexpr std::uint32_t kGroupOfPictures = 0x1B8;
constexpr std::uint32_t kGroupOfVOPs = 0x1B3;
constexpr std::uint32_t kVOP = 0x1B6;

}  // namespace quarnel::protocols::rtp
