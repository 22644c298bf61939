#pragma once

#include <array>
#include <cstdint>

#include "libs/imagecore/tic_image.h"

namespace quarnel::vision::sim {

/// Three bytes, in the order of an image's pixels.
using Colour = std::array<std::uint8_t, 3>;

/// Marks the pixels of a colour mosaic that no image covers.
inline constexpr Colour kKeyColour{0, 128, 0};
/// The colour that files give their transparent pixels.
inline constexpr Colour kNeutralGrey{128, 128, 128};

inline bool hasColour(const std::uint8_t* pixel, const Colour& colour) {
    return pixel[0] == colour[0] && pixel[1] == colour[1] && pixel[2] == colour[2];
}

/// Turns a row into red, green, blue and alpha. Pixels of `key` become transparent `hidden`.
void convertKeyedRow(const std::uint8_t* pixels, int width, const Colour& key, const Colour& hidden,
                     std::uint8_t* rgba);

/// Gives `key` to the pixels that resemble it and to those within two of them, which removes the
/// fringe that filtering leaves. The outermost pixels change only if they resemble it themselves.
void cleanKeyColour(tic_colour_image& image, const Colour& key);

}  // namespace quarnel::vision::sim
