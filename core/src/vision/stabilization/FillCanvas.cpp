/*
 * Fills the borders that a moved frame leaves bare with what earlier frames showed there. Two
 * canvases take turns: draw carries the latest one into the other along the view's motion, but
 * only around where the new frame will land, then draws the frame and cuts the view out of the
 * middle. shapeFor has to succeed first, as it gives both canvases their size and drops what they
 * held.
 */
#include "core/src/vision/stabilization/FillCanvas.h"

#include <algorithm>

#include "core/src/image/Planes.h"
#include "core/src/image/matrix/Truncate.h"
#include "core/src/vision/stabilization/Motion.h"

namespace quarnel::vision::stabilization {
namespace {

constexpr double kCanvasScale = 1.3;
// On each side, as a share of the frame's length. It is tied to kCanvasScale: 0.15 + 1 + 0.15 =
// 1.3 keeps the view in the middle.
constexpr double kViewMargin = 0.15;
/// The rim of a frame is often black or smeared, and would leave trails.
constexpr unsigned int kFrameRim = 20;

/// Even, so that neither the picture nor its chroma is shifted.
int marginOf(unsigned int length) {
    // Halved before truncating and doubled after: a length of 100 gives 7.5, then 7, then 14.
    return 2 * truncateTo<int>(kViewMargin / 2 * length);
}

/// The four strips of a canvas around what `region` is sure to cover once it is transformed.
std::array<Rectangle, 4> stripsAround(const Rectangle& region, const Homography& transform,
                                      const Size& canvas) {
    const auto corner = [&](int x, int y) { return transform * Point<double>(x, y); };
    const int endX = region.getRight();
    const int endY = region.getTop();
    const Point<double> topLeft = corner(region.getX(), region.getY());
    const Point<double> topRight = corner(endX, region.getY());
    const Point<double> bottomLeft = corner(region.getX(), endY);
    const Point<double> bottomRight = corner(endX, endY);

    // The inner of an edge's two corners counts, as the edge may be tilted. Rounding goes inward
    // past it, so 10.3 becomes 12 and the strip reaches under the frame's border.
    const auto after = [](double a, double b, int limit) {
        return std::clamp(truncateTo<int>(std::max(a, b) + 1.999), 0, limit);
    };
    const auto before = [](double a, double b, int start, int limit) {
        return std::clamp(truncateTo<int>(std::min(a, b)), start, limit);
    };
    const int width = canvas.getWidth();
    const int height = canvas.getHeight();
    const int top = after(topLeft.getY(), topRight.getY(), height);
    const int left = after(topLeft.getX(), bottomLeft.getX(), width);
    // Starting from `top` keeps the clamp's bounds in order and the heights from going negative,
    // even if the region lands outside the canvas.
    const int bottom = before(bottomLeft.getY(), bottomRight.getY(), top, height);
    const int right = before(topRight.getX(), bottomRight.getX(), left, width);
    return {Rectangle(0, 0, Size(width, top)), Rectangle(0, bottom, Size(width, height - bottom)),
            Rectangle(0, top, Size(left, bottom - top)),
            Rectangle(right, top, Size(width - right, bottom - top))};
}

}  // namespace

bool FillCanvas::shapeFor(const Image& frame) {
    const auto enlarged = [&](unsigned int length) {
        const auto result = truncateTo<unsigned int>(kCanvasScale * length);
        // The chroma of YUV needs even sides: 50 gives 65, then 66.
        return frame.isYUV() ? result + result % 2 : result;
    };
    const Size size(enlarged(frame.getWidth()), enlarged(frame.getHeight()));
    forget();
    return std::ranges::all_of(_canvases, [&](Image& canvas) {
        return canvas.setParameters(size, frame.getColorSpace(), frame.getOrigin());
    });
}

bool FillCanvas::draw(Image& output, const Image& frame, const Homography& toView,
                      const Homography& viewMotion) {
    const int viewX = marginOf(frame.getWidth());
    const int viewY = marginOf(frame.getHeight());
    const Homography frameToCanvas = translation(viewX, viewY) * toView;
    Rectangle drawn = planes::bounds(frame);
    drawn.shrink(kFrameRim);

    Image& previous = _canvases[_latest];
    Image& target = _canvases[1 - _latest];
    const Rectangle whole = planes::bounds(target);
    if (_holdsFrame) {
        // Canvas to view, the motion, and back: `viewMotion` counts from the view's corner, so a
        // turn applied directly would pivot on the canvas's corner.
        const Homography carry =
            translation(viewX, viewY) * viewMotion * translation(-viewX, -viewY);
        for (const Rectangle& strip : stripsAround(drawn, frameToCanvas, whole.getSize())) {
            if (!planes::isEmpty(strip.getSize())) {
                previous.insert(target, strip, whole, carry, false);
            }
        }
    } else {
        // Both, or an earlier scene would creep in from the other's edge.
        previous.clear();
        target.clear();
    }
    if (!frame.insert(target, whole, drawn, frameToCanvas, false)) return false;

    // Only once the frame is drawn do the canvases swap roles; after a failure the old contents
    // remain the latest.
    _latest = 1 - _latest;
    _holdsFrame = true;
    return target.copy(output, {viewX, viewY, frame.getSize()});
}

}  // namespace quarnel::vision::stabilization
