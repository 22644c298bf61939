#pragma once

#include <Eigen/Core>
#include <algorithm>
#include <vector>

#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision::objects {

/// Red, green, blue, and a fourth value whose meaning its owner sets.
using Colour = Eigen::Array4f;

/// The mean over red, green and blue, in squared grey levels.
inline float squared(const Colour& difference) {
    return difference.head<3>().square().sum() / 3;
}

/// What the colours around an object must be multiplied by to differ as much as in a clear picture.
/// In haze or at dusk, that is more than 1.
float gainFor(const Image& frame, const Rectangle& object, int shrinkage);

/// A part of a picture, to be read between its pixels. Whole coordinates are the corners of pixels.
class View {
public:
    View() = default;
    explicit View(const Rectangle& area)
        : _area(area),
          _pixels(static_cast<std::size_t>(area.getWidth()) * area.getHeight(), Colour::Zero()) {}

    /// Of an `RGB24` or YUV frame that is `shrinkage` times as large; clipped to it. The fourth
    /// value is 0. The colours are multiplied by `gain`.
    static View of(const Image& frame, const Rectangle& area, int shrinkage, float gain = 1);

    const Rectangle& area() const { return _area; }
    Colour& pixel(int x, int y) { return _pixels[indexOf(x, y)]; }
    const Colour& pixel(int x, int y) const { return _pixels[indexOf(x, y)]; }

    bool contains(double x, double y) const {
        x -= _area.getX() + 0.5;
        y -= _area.getY() + 0.5;
        return x >= 0 && y >= 0 && x <= _area.getWidth() - 1.0 && y <= _area.getHeight() - 1.0;
    }
    /// Bilinear, where `contains` is true.
    Colour operator()(double x, double y) const {
        const auto u = static_cast<float>(x - _area.getX() - 0.5);
        const auto v = static_cast<float>(y - _area.getY() - 0.5);
        const int left = static_cast<int>(u);
        const int top = static_cast<int>(v);
        const int right = std::min(left + 1, static_cast<int>(_area.getWidth()) - 1);
        const std::size_t width = _area.getWidth();
        const Colour* upper = &_pixels[top * width];
        const Colour* lower =
            &_pixels[std::min<std::size_t>(top + 1, _area.getHeight() - 1) * width];
        const float across = u - left;
        const float down = v - top;
        return (upper[left] * (1 - across) + upper[right] * across) * (1 - down) +
               (lower[left] * (1 - across) + lower[right] * across) * down;
    }

private:
    std::size_t indexOf(int x, int y) const {
        return static_cast<std::size_t>(y - _area.getY()) * _area.getWidth() + (x - _area.getX());
    }

    Rectangle _area;
    std::vector<Colour> _pixels;
};

}  // namespace quarnel::vision::objects
