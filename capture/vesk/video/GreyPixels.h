#pragma once

#include <cstddef>
#include <cstdint>

namespace VideoDecoding {

/// Copies the first byte of each of `count` three-byte pixels.
void CopyFirstOfThree(const std::uint8_t* pixels, std::uint8_t* grey, std::size_t count);

}  // namespace VideoDecoding
