/*
 * Fits a picture's proportions into a display, at full height if the width allows and otherwise at
 * full width, and centres the result.
 */
#include "plugins/gl/Letterbox.h"

#include <cmath>

namespace quarnel::plugins::gl {
namespace {

/// No ratio is exact, so what should be a whole number of pixels may lie just below it.
double truncate(double pixels) {
    // 1919.9999999 becomes 1920, while 1919.5 still becomes 1919.
    return std::floor(pixels + 1e-6);
}

Size fit(const Size& display, const Size& picture, double aspectRatio) {
    const double pictureHeight = picture.getHeight();
    const double pictureWidth =
        aspectRatio == 0 ? picture.getWidth() : truncate(pictureHeight * aspectRatio);
    // A tiny picture's width can be truncated to 0, and the ratio is a divisor below.
    if (pictureWidth == 0 || pictureHeight == 0) return display;
    const double ratio = pictureWidth / pictureHeight;
    // For 1920 x 1080 in 800 x 600 this gives 1066, which is too wide, so the result is 800 x 450,
    // placed at (0, 75).
    const double width = truncate(display.getHeight() * ratio);
    if (width <= display.getWidth()) return {static_cast<unsigned int>(width), display.getHeight()};
    return {display.getWidth(), static_cast<unsigned int>(truncate(display.getWidth() / ratio))};
}

}  // namespace

Rectangle letterbox(const Size& display, const Size& picture, double aspectRatio) {
    const Size size = picture.getWidth() == 0 ? display : fit(display, picture, aspectRatio);
    return {static_cast<int>(display.getWidth() - size.getWidth()) / 2,
            static_cast<int>(display.getHeight() - size.getHeight()) / 2, size};
}

}  // namespace quarnel::plugins::gl
