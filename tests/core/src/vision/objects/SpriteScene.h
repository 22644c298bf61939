#pragma once

#include <cmath>
#include <numbers>

#include "core/src/image/Planes.h"
#include "tests/support/frames/Frames.h"

namespace quarnel::test {

/// A textured square, or a smaller box of it, that can be drawn anywhere, to a fraction of a pixel,
/// over aerial ground.
class SpriteScene {
public:
    static constexpr int kSide = 48;

    /// A loop with changing speed and direction, of up to 4.5 pixels a frame.
    static Point<double> path(int frame) {
        return {200 + 120 * std::sin(frame * 0.03), 150 + 55 * std::sin(frame * 0.05)};
    }

    /// What holds the sprite tightly.
    static Rectangle regionAt(const Point<double>& centre, double degrees = 0,
                              const Size& size = Size(kSide, kSide)) {
        const double c = std::abs(std::cos(degrees * std::numbers::pi / 180));
        const double s = std::abs(std::sin(degrees * std::numbers::pi / 180));
        const long width = std::lround(size.getWidth() * c + size.getHeight() * s);
        const long height = std::lround(size.getWidth() * s + size.getHeight() * c);
        return {static_cast<int>(std::lround(centre.getX() - width / 2.0)),
                static_cast<int>(std::lround(centre.getY() - height / 2.0)), Size(width, height)};
    }

    /// Makes a frame of 400 x 300 pixels of the ground from (x, y).
    const Image& ground(int x = 100, int y = 100) {
        _ground.clip(_frame, x, y, Size(400, 300));
        return _frame;
    }

    /// Adds the sprite to that frame.
    const Image& draw(const Point<double>& centre, double degrees = 0,
                      const Size& size = Size(kSide, kSide)) {
        const tnl_vector_2 middle(220, 116);
        const vision::Homography toSprite =
            toHomography(similarity(-degrees, 1, {centre.getX(), centre.getY()},
                                    middle - tnl_vector_2(centre.getX(), centre.getY())));
        vision::Homography toFrame;
        toSprite.invert(toFrame);
        Rectangle reach = regionAt(centre);
        reach.grow(kSide / 4);
        reach = reach.intersection({0, 0, _frame.getSize()});
        _frame.copy(_layer);
        _sprite.insert(_layer, reach, _sprite.bounds(), toFrame, false);

        // A camera mixes sprite and ground in the pixels that its edge crosses.
        const auto cover = [](double offset, unsigned int side) {
            return std::clamp(side / 2.0 + 0.5 - std::abs(offset + 0.5), 0.0, 1.0);
        };
        for (int y = reach.getY(); y < reach.getTop(); ++y) {
            for (int x = reach.getX(); x < reach.getRight(); ++x) {
                const Point<double> at = toSprite * Point<double>(x, y);
                unsigned char& pixel = *planes::at(_frame, x, y);
                pixel = std::lround(std::lerp(pixel, *planes::at(_layer, x, y),
                                              cover(at.getX() - middle.x(), size.getWidth()) *
                                                  cover(at.getY() - middle.y(), size.getHeight())));
            }
        }
        return _frame;
    }

    /// The sprite alone on still ground.
    const Image& with(const Point<double>& centre, double degrees = 0) {
        ground();
        return draw(centre, degrees);
    }

private:
    const GreyFrame _ground{"aero1.jpg"};
    const GreyFrame _sprite{"astronaut.png"};
    Image _frame;
    Image _layer;
};

}  // namespace quarnel::test
