#pragma once

#include <cstddef>
#include <cstdint>

#include "quarnel/image/Image.h"

namespace quarnel::blending {

/// Composes `count` four-byte pixels whose last byte is alpha. `out` may be either input.
void blendRow(std::uint8_t* out, const std::uint8_t* first, const std::uint8_t* second,
              std::size_t count, Image::AlphaBlendOperationEnum operation);

}  // namespace quarnel::blending
