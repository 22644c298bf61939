#pragma once

#include <array>
#include <cstdint>
#include <type_traits>

#include "core/src/image/Planes.h"

/// What the single-frame enhancements share. Channels are numbered in memory order.
namespace quarnel::vision::enhancement {

/// Output levels by input level.
using LookupTable = std::array<std::uint8_t, 256>;

/// Shapes the output like the input, and copies what an enhancement of `region` leaves alone: the
/// pixels around the region, and the alpha inside it.
bool prepareOutput(Image& output, const Image& input, const Rectangle& region);

constexpr unsigned int colorChannels(unsigned int bytesPerPixel) {
    return bytesPerPixel == 1 ? 1 : 3;
}

/// Calls `work` with a packed or grey image's bytes per pixel as a compile-time constant.
template <typename Work>
void withPixelWidth(const Image& image, Work work) {
    switch (image.getBytesPerPixel()) {
        case 1: return work(std::integral_constant<unsigned int, 1>());
        case 3: return work(std::integral_constant<unsigned int, 3>());
        default: return work(std::integral_constant<unsigned int, 4>());
    }
}

/// The first byte of row `y` of a region; const if the image is.
template <typename AnyImage>
auto* regionRow(AnyImage& image, const Rectangle& region, unsigned int y) {
    return planes::at(image, region.getX(), region.getY() + y);
}

}  // namespace quarnel::vision::enhancement
