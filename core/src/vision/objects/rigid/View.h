#pragma once

#include <Eigen/Core>
#include <algorithm>
#include <cmath>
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

/// Brings the colours of a picture into another light. Clouds and exposure multiply them; haze,
/// black levels and the automatic levels of thermal cameras also add to them.
struct Tone {
    Colour factor = Colour::Ones();
    Colour offset = Colour::Zero();

    Colour operator()(const Colour& colour) const { return factor * colour + offset; }
    Tone after(const Tone& first) const { return {factor * first.factor, (*this)(first.offset)}; }
    /// In grey levels: by how much it changes a colour, at the most.
    float strength() const {
        const Colour white = Colour::Constant(255);
        return offset.abs().max(((*this)(white)-white).abs()).maxCoeff();
    }
};

/// Lets the colours around an object differ as much as in a clear picture: in haze or at dusk, they
/// are closer together.
Tone toneFor(const Image& frame, const Rectangle& object, int shrinkage);

/// A part of a picture, to be read between its pixels. Whole coordinates are the corners of pixels.
class View {
public:
    View() = default;
    explicit View(const Rectangle& area)
        : _area(area),
          _pixels(static_cast<std::size_t>(area.getWidth()) * area.getHeight(), Colour::Zero()) {}

    /// Of an `RGB24`, `RGBA32` or YUV frame that is `shrinkage` times as large; clipped to it. The
    /// fourth value is 0, or -1 where the frame is transparent, as text hides the scene there. The
    /// colours are seen in the light that `tone` brings them into.
    static View of(const Image& frame, const Rectangle& area, int shrinkage, const Tone& tone = {});

    const Rectangle& area() const { return _area; }
    Colour& pixel(int x, int y) { return _pixels[indexOf(x, y)]; }
    const Colour& pixel(int x, int y) const { return _pixels[indexOf(x, y)]; }

    bool contains(double x, double y) const {
        x -= _area.getX() + 0.5;
        y -= _area.getY() + 0.5;
        return x >= 0 && y >= 0 && x <= _area.getWidth() - 1.0 && y <= _area.getHeight() - 1.0;
    }
    /// Of a frame: whether the scene is seen there.
    bool showsScene(double x, double y) const {
        return contains(x, y) &&
               pixel(static_cast<int>(std::floor(x)), static_cast<int>(std::floor(y)))[3] == 0;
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
