// Outlines.

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "core/src/image/Planes.h"

namespace quarnel {
namespace {

/// Wide enough for the far corner of any rectangle.
struct Corner {
    std::int64_t x, y;
};

// Draws closed outlines by walking each segment along its longer axis and setting a run of pixels
// at every step. It holds a reference to the image, which must outlive it, and clips everything to
// the image, so corners may lie anywhere.
class Pen {
public:
    Pen(Image& image, unsigned int thickness, const Color& color)
        : _image(image), _thickness(thickness), _color(color) {
        // Converted once here, since the colour is the same for every pixel.
        Image::convertRGBToYUV(_luma, _u, _v, color.getRed(), color.getGreen(), color.getBlue());
    }

    void outline(const std::vector<Corner>& corners) {
        if (planes::isEmpty(_image)) return;
        for (std::size_t i = 0; i < corners.size(); ++i) {
            // The modulo joins the last corner to the first. A single corner meets itself, which
            // makes a segment of no length, and nothing is drawn.
            segment(corners[i], corners[(i + 1) % corners.size()]);
        }
    }

private:
    /// Leaves out the end point, with which the next segment starts.
    void segment(const Corner& from, const Corner& to) {
        const std::int64_t dx = to.x - from.x;
        const std::int64_t dy = to.y - from.y;
        // One step moves one pixel along the longer axis and a fraction along the other. From (0,
        // 0) to (6, 3) there are 6 steps of (1, 0.5), and (6, 3) itself is left to the next
        // segment.
        const std::int64_t steps = std::max(std::abs(dx), std::abs(dy));
        if (steps == 0) return;
        // An exact diagonal is neither flat nor steep. It is stepped along y and thickened to the
        // right.
        const bool flat = std::abs(dx) > std::abs(dy);
        const bool steep = std::abs(dx) < std::abs(dy);
        const auto [first, end] = flat ? stepsInSight(from.x, dx, _image.getWidth())
                                       : stepsInSight(from.y, dy, _image.getHeight());
        const double perStep = 1.0 / static_cast<double>(steps);
        const double stepX = static_cast<double>(dx) * perStep;
        const double stepY = static_cast<double>(dy) * perStep;
        // Starts at the first step in sight instead of walking there from the corner.
        double x = static_cast<double>(from.x) + static_cast<double>(first) * stepX;
        double y = static_cast<double>(from.y) + static_cast<double>(first) * stepY;
        for (std::int64_t step = first; step < end; ++step, x += stepX, y += stepY) {
            stroke({nearest(x), nearest(y)}, flat, steep);
        }
    }

    /// Rounds down, lest what lies just outside the image appear on its edge.
    static std::int64_t nearest(double position) {
        // A position of -0.6 gives -1 here, whereas a bare cast would cut -0.1 to 0 and draw on
        // the edge.
        return static_cast<std::int64_t>(std::floor(position + 0.5));
    }

    /// The steps along a segment's longer axis that can fall into [0, limit), so that far corners
    /// cost no time.
    static std::pair<std::int64_t, std::int64_t> stepsInSight(std::int64_t start,
                                                              std::int64_t delta,
                                                              std::int64_t limit) {
        // Leaves room for rounding at both ends. `plot` drops the few positions that fall outside.
        constexpr std::int64_t kSlack = 2;
        // The step at which the segment can first be inside: rising from -1000 it is 1000, and
        // falling from 150 towards a limit of 100 it is 50. With a limit of 100 the first case
        // yields steps 998 to 1101, if the segment is that long. A segment that never comes into
        // sight yields an empty range.
        const std::int64_t entry = delta > 0 ? -start : start - limit;
        return {std::max<std::int64_t>(entry - kSlack, 0),
                std::min(entry + limit + kSlack, std::abs(delta))};
    }

    /// The pen's width at one position: down from a flat segment, and otherwise to the right.
    void stroke(const Corner& at, bool flat, bool steep) {
        const std::int64_t start = flat ? at.y : at.x;
        const std::int64_t limit = flat ? _image.getHeight() : _image.getWidth();
        // Both ends are cut to the image, so a huge thickness costs no time. A start of -2 with
        // thickness 5 leaves i = 2 to 4, which are positions 0 to 2. A thickness of 0 draws
        // nothing.
        const std::int64_t end = std::min(_thickness, limit - start);
        const Image::ColorSpaceEnum space = _image.getColorSpace();
        const bool sharesChroma = space == Image::YUV420 || (space == Image::YUV422 && !steep);
        for (std::int64_t i = std::max<std::int64_t>(-start, 0); i < end; ++i) {
            plot(flat ? Corner{at.x, at.y + i} : Corner{at.x + i, at.y},
                 !sharesChroma || i % 2 == 0);
        }
    }

    void plot(const Corner& at, bool withChroma) {
        // Still needed after the cuts above, since the shorter axis of a segment is not limited
        // beforehand.
        if (at.x < 0 || at.y < 0 || at.x >= _image.getWidth() || at.y >= _image.getHeight()) return;
        const auto x = static_cast<unsigned int>(at.x);
        const auto y = static_cast<unsigned int>(at.y);
        if (_image.isRGB()) {
            _image.setRGBA(x, y, _color.getRed(), _color.getGreen(), _color.getBlue(),
                           _color.getAlpha());
            return;
        }
        _image.setY(x, y, _luma);
        const planes::Subsampling shift = planes::subsampling(_image.getColorSpace(), 1);
        // The last column or row of an odd-sized image may have no chroma sample of its own, and
        // then only its luma is set.
        if (withChroma && x >> shift.x < planes::width(_image, 1) &&
            y >> shift.y < planes::height(_image, 1)) {
            _image.setUV(x, y, _u, _v);
        }
    }

    Image& _image;
    // Signed and 64 bits wide, so that it compares correctly with the possibly negative distance
    // to the image's edge.
    std::int64_t _thickness;
    Color _color;
    unsigned char _luma, _u, _v;
};

}  // namespace

// Joins the points in order and closes the shape from the last back to the first.
void Image::draw(const std::list<Point<int>>& points, unsigned int thickness, unsigned char r,
                 unsigned char g, unsigned char b, unsigned char a) {
    std::vector<Corner> corners;
    for (const Point<int>& point : points) corners.push_back({point.getX(), point.getY()});
    Pen(*this, thickness, Color(r, g, b, a)).outline(corners);
}

void Image::draw(const Rectangle& rectangle, unsigned int thickness, unsigned char r,
                 unsigned char g, unsigned char b, unsigned char a) {
    const Corner first{rectangle.getX(), rectangle.getY()};
    // The corner is the last pixel inside, so x = 2 and width 5 give 6. `first.x` is already 64
    // bits wide, which keeps the sum from overflowing.
    const Corner last{first.x + rectangle.getSize().getWidth() - 1,
                      first.y + rectangle.getSize().getHeight() - 1};
    // Runs along the bottom, up the right side, back along the top and down the left, so each
    // corner pixel starts exactly one segment. Thickness grows down and to the right, and so
    // beyond the rectangle at its bottom and right edges.
    Pen(*this, thickness, Color(r, g, b, a))
        .outline({{first.x, last.y}, last, {last.x, first.y}, first});
}

}  // namespace quarnel
