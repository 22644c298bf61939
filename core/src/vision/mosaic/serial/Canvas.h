#pragma once

#include <array>
#include <deque>
#include <optional>

#include "quarnel/base/Color.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Homography.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision::serial {

/// What is to be drawn of a frame in the canvas's colour space, and where.
struct Stroke {
    const Image& frame;
    Rectangle region;
    const Mask* mask;  ///< Null for none.
    Homography frameToMosaic;
};

/// A window of fixed size on a mosaic. Moving it writes into a second buffer, which is then shown.
class Canvas {
public:
    /// `scale` is canvas pixels per unit of the mosaic. A size of 0 x 0 allocates nothing.
    bool allocate(const Size& size, double scale);

    /// `blend` needs them.
    bool allocateWeights();

    /// Zeroes the pixels, and forgets where the frames have been.
    void reset();

    /// Relabels the pixels as `RGBA32` or `BGRA32`.
    void setColorSpace(Image::ColorSpaceEnum colorSpace);
    void clearBuffers(const Color& background);

    const Image& image() const { return _colors[_shown]; }
    Rectangle bounds() const { return {0, 0, image().getSize()}; }

    /// From the mosaic to the canvas.
    Homography placement() const;

    /// Places the canvas with a point of the mosaic at its centre. The pixels stay where they are.
    void centerOn(const Point<double>& point);

    bool isOutOfMosaicBounds(const Rectangle& region, const Homography& frameToMosaic) const;

    /// Moves the pixels.
    bool warp(const Homography& oldToNew, const Color& background);

    /// Draws over what is there.
    bool paint(const Stroke& stroke);

    /// Scrolls towards the middle of the latest frames, this one included.
    bool follow(const Stroke& stroke, const Color& background);

    /// Draws the pixels that lie nearer their frame's centre than those that are there did.
    bool blend(const Stroke& stroke);

private:
    using Corners = std::vector<Point<double>>;

    Point<double> centerOfTrail() const;
    bool scroll(int right, int down, const Color& background);
    Rectangle getDestinationROI(const Corners& corners) const;
    bool fillDistanceBuffer(const Size& frameSize);
    bool drawSelected(const Stroke& stroke, bool byWeight);
    bool warpPatches(const Stroke& stroke, const Rectangle& box, bool withWeights);

    std::array<Image, 2> _colors;
    std::array<Image, 2> _weights;  ///< Of the pixel last drawn at each place; 0 for none.
    int _shown = 0;
    double _scale = 1;
    Point<double> _offset;

    std::deque<Corners> _trail;  ///< The latest frames in the scaled mosaic, the newest first.
    std::optional<Point<double>> _smoothedCenter;

    Image _centerWeights;  ///< Of a frame's pixels: 255 at the centre, and never 0.

    // A warped frame, at the canvas's coordinates. Only the box of its corners is written.
    Image _colorPatch;
    Image _weightPatch;
    Image _maskPatch;
};

}  // namespace quarnel::vision::serial
