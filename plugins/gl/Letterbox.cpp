#include "plugins/gl/Letterbox.h"

#include <algorithm>
#include <cmath>

namespace quarnel::plugins::gl {
namespace {

Size fit(const Size& display, const Size& picture, double aspectRatio) {
    const double pictureHeight = picture.getHeight();
    const double pictureWidth =
        aspectRatio == 0 ? picture.getWidth() : std::trunc(pictureHeight * aspectRatio);
    if (pictureWidth == 0 || pictureHeight == 0) return display;
    const double ratio = pictureWidth / pictureHeight;
    const double width = std::trunc(display.getHeight() * ratio);
    if (width <= display.getWidth()) return {static_cast<unsigned int>(width), display.getHeight()};
    return {display.getWidth(), static_cast<unsigned int>(display.getWidth() / ratio)};
}

}  // namespace

Rectangle letterbox(const Size& display, const Size& picture, double aspectRatio) {
    const Size size = picture.getWidth() == 0 ? display : fit(display, picture, aspectRatio);
    return {static_cast<int>(display.getWidth() - size.getWidth()) / 2,
            static_cast<int>(display.getHeight() - size.getHeight()) / 2, size};
}

}  // namespace quarnel::plugins::gl
