/*
 * Draws frames into a fixed window on a mosaic and moves that window. Two colour buffers take
 * turns: moving the pixels fills the hidden one, and `_shown` flips only once that has succeeded,
 * so a failure leaves the visible picture as it was. A point p of the mosaic lies at `_scale` * p
 * + `_offset` on the canvas. Unmasked painting warps a frame straight into the shown buffer;
 * masked or weighted strokes go through patches, from which pixels are picked one by one.
 * `allocate` must precede `allocateWeights`, which takes its size from the colours.
 */
#include "core/src/vision/mosaic/serial/Canvas.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/src/vision/mosaic/serial/CanvasOperations.h"

namespace quarnel::vision::serial {
namespace {

constexpr std::size_t kTrailLength = 100;

/// Beyond this a position is no longer a pixel's, and its sums would overflow.
constexpr double kFarthest = 1e8;

Homography scaleAndShift(double scale, const Point<double>& shift) {
    Homography map;
    map(0, 0) = map(1, 1) = scale;
    map.setTranslation(shift.getX(), shift.getY());
    return map;
}

// A NaN fails the comparison, so corners that have no finite place are refused too.
bool areUsable(const std::vector<Point<double>>& corners) {
    return std::ranges::all_of(corners, [](const auto& p) { return p.getLength() < kFarthest; });
}

bool isEmpty(const Rectangle& box) {
    return box.getWidth() == 0 || box.getHeight() == 0;
}

bool shapeLike(Image& image, const Image& model, Image::ColorSpaceEnum colorSpace) {
    return image.setParameters(model.getSize(), colorSpace, Image::TOP_LEFT);
}

// Points at the box's left edge, so callers count x from there and not from the canvas's edge.
unsigned char* rowOf(Image& image, const Rectangle& box, int y) {
    return RegionKernels::getPixelAddress(image, {box.getX(), y});
}

}  // namespace

bool Canvas::allocate(const Size& size, double scale) {
    _scale = scale;
    if (size == Size()) return true;
    return std::ranges::all_of(_colors, [&](Image& colors) {
        return colors.setParameters(size, Image::BGRA32, Image::TOP_LEFT) &&
               colors.getBaseAddress();
    });
}

// A weight of 0 loses to every positive one, so the first frame to reach a pixel with such a
// weight is drawn there.
bool Canvas::allocateWeights() {
    for (Image& weights : _weights) {
        if (!shapeLike(weights, image(), Image::GREYSCALE)) return false;
        weights.clear();
    }
    return true;
}

// Scale, offset and the cached centre weights stay, so the canvas keeps its place on the mosaic.
void Canvas::reset() {
    _shown = 0;
    _trail.clear();
    _smoothedCenter.reset();
    for (Image& colors : _colors) colors.clear();
    for (Image& weights : _weights) weights.clear();
}

void Canvas::setColorSpace(Image::ColorSpaceEnum colorSpace) {
    // Both are relabelled, since either may be shown next. `warpIntoCanvas` would remake and clear
    // a canvas whose colour space differs from the frame's.
    for (Image& colors : _colors) colors.setColorSpace(colorSpace);
}

// Only the shown pair needs it: `warp` and `scroll` fill the hidden colours before they use them.
void Canvas::clearBuffers(const Color& background) {
    fillColorRectangle(_colors[_shown], bounds(), background);
    _weights[_shown].clear();
}

// ---- Placing and moving ----

Homography Canvas::placement() const {
    return scaleAndShift(_scale, _offset);
}

void Canvas::centerOn(const Point<double>& point) {
    // Solves centre = point * scale + offset. With a scale of 2, a centre of (100, 50) and the
    // point (10, 5), the offset is (80, 40).
    _offset = bounds().getCenter() - point * _scale;
}

bool Canvas::isOutOfMosaicBounds(const Rectangle& region, const Homography& frameToMosaic) const {
    return std::ranges::any_of(placement() * frameToMosaic * region, [&](const Point<double>& p) {
        return p.getX() < 0 || p.getX() >= image().getWidth() || p.getY() < 0 ||
               p.getY() >= image().getHeight();
    });
}

// `oldToNew` maps canvas pixels to canvas pixels. The background goes in first because the warp
// leaves alone what the old picture does not reach. `_offset` stays, so a new placement is up to
// the caller.
bool Canvas::warp(const Homography& oldToNew, const Color& background) {
    Image& next = _colors[1 - _shown];
    if (!fillColorRectangle(next, bounds(), background) ||
        !warpIntoCanvas(next, bounds(), image(), bounds(), oldToNew, Interpolation::Cubic)) {
        return false;
    }
    _shown = 1 - _shown;
    return true;
}

bool Canvas::follow(const Stroke& stroke, const Color& background) {
    // Scaled but without `_offset`, so that corners already in the trail stay valid when the
    // canvas scrolls.
    Corners corners = scaleAndShift(_scale, {}) * stroke.frameToMosaic * stroke.region;
    if (!areUsable(corners)) return false;
    _trail.push_front(std::move(corners));
    if (_trail.size() > kTrailLength) _trail.pop_back();

    const Point<double> center = centerOfTrail();
    // Goes half the way to the new centre each time, which damps jumps; the first frame's centre
    // is taken as it is.
    _smoothedCenter = (center + _smoothedCenter.value_or(center)) * 0.5;
    const Point<double> shift = bounds().getCenter() - *_smoothedCenter - _offset;
    // The casts drop the fraction, so pixels move by whole steps and need no resampling. Nothing
    // is lost: of a shift of 3.7 the canvas scrolls 3, and the other 0.7 is still in the
    // difference from `_offset` at the next call.
    return scroll(static_cast<int>(shift.getX()), static_cast<int>(shift.getY()), background);
}

/// Of the box around as many of the latest frames as it takes to outgrow the canvas.
Point<double> Canvas::centerOfTrail() const {
    Rectangle box;
    for (const Corners& corners : _trail) {
        for (const Point<double>& corner : corners) box.include(corner);
        // Tested after a whole frame is included, so the frame that makes the box too large still
        // counts, and the newest always does.
        if (box.getWidth() > image().getWidth() || box.getHeight() > image().getHeight()) break;
    }
    return box.getCenter() - Point<double>(0.5, 0.5);
}

bool Canvas::scroll(int right, int down, const Color& background) {
    if (right == 0 && down == 0) return true;
    const int next = 1 - _shown;
    if (!fillColorRectangle(_colors[next], bounds(), background) ||
        !fillGreyRectangle(_weights[next], bounds(), 0)) {
        return false;
    }
    // What stays visible, at its new and its old place. On a canvas 100 wide, `right` = 30 copies
    // columns 0 to 69 to 30 to 99. A shift of 100 or more leaves `to` empty, and only background
    // remains.
    const Rectangle to = bounds().intersection({right, down, image().getSize()});
    const Rectangle from(to.getX() - right, to.getY() - down, to.getSize());
    if (!isEmpty(to) && !(RegionKernels::copyRegion(_colors[next], to, image(), from) &&
                          RegionKernels::copyRegion(_weights[next], to, _weights[_shown], from))) {
        return false;
    }
    _shown = next;
    // Changes along with the flip, so that `placement` always fits the pixels shown.
    _offset = _offset + Point<double>(right, down);
    return true;
}

// ---- Drawing ----

bool Canvas::paint(const Stroke& stroke) {
    if (stroke.mask) return drawSelected(stroke, false);
    const Homography toCanvas = placement() * stroke.frameToMosaic;
    // An empty box means that the frame misses the canvas. That is a success with nothing to draw.
    const Rectangle box = getDestinationROI(toCanvas * stroke.region);
    return isEmpty(box) || warpIntoCanvas(_colors[_shown], box, stroke.frame, stroke.region,
                                          toCanvas, Interpolation::Linear);
}

bool Canvas::blend(const Stroke& stroke) {
    return fillDistanceBuffer(stroke.frame.getSize()) && drawSelected(stroke, true);
}

/// The part of the canvas that a warp with these corners can change.
Rectangle Canvas::getDestinationROI(const Corners& corners) const {
    // Corners too far out give no usable box, so the whole canvas is taken.
    if (!areUsable(corners)) return bounds();
    Rectangle box;
    for (const Point<double>& corner : corners) box.include(corner);
    box.grow(1);
    return box.intersection(bounds());
}

// Depends on the frame's size alone, so it is computed anew only when that changes.
bool Canvas::fillDistanceBuffer(const Size& frameSize) {
    if (_centerWeights.getSize() == frameSize) return true;
    if (!_centerWeights.setParameters(frameSize, Image::GREYSCALE, Image::TOP_LEFT)) return false;
    const Point<double> center = Rectangle(0, 0, frameSize).getCenter();
    const double reach = center.getLength() + 1;
    for (unsigned int y = 0; y < frameSize.getHeight(); ++y) {
        for (unsigned int x = 0; x < frameSize.getWidth(); ++x) {
            const double distance = (Point<double>(x, y) - center).getLength();
            // Falls off linearly from the centre. With the centre at (320, 240) `reach` is 401,
            // and a pixel 200 away gets (1 - 200 / 401) * 255, cut to 127.
            _centerWeights.setGrey(x, y, static_cast<unsigned char>((1 - distance / reach) * 255));
        }
    }
    return true;
}

bool Canvas::drawSelected(const Stroke& stroke, bool byWeight) {
    constexpr int kPixelBytes = 4;
    // No masked pixel has more than a trace in one that is drawn.
    constexpr unsigned char kLeastTrue = 250;
    const Rectangle box = getDestinationROI(placement() * stroke.frameToMosaic * stroke.region);
    if (isEmpty(box)) return true;
    // The canvas is still untouched here, so a failure cannot leave a stroke half drawn.
    if (!warpPatches(stroke, box, byWeight)) return false;

    const std::size_t width = box.getWidth();
    for (int y = box.getY(); y < box.getTop(); ++y) {
        unsigned char* colors = rowOf(_colors[_shown], box, y);
        const unsigned char* newColors = rowOf(_colorPatch, box, y);
        unsigned char* weights = byWeight ? rowOf(_weights[_shown], box, y) : nullptr;
        const unsigned char* newWeights = byWeight ? rowOf(_weightPatch, box, y) : nullptr;
        const unsigned char* mask = stroke.mask ? rowOf(_maskPatch, box, y) : nullptr;
        for (std::size_t x = 0; x < width; ++x) {
            // It must not keep others from a pixel that it leaves alone itself.
            if (mask && mask[x] < kLeastTrue) continue;
            if (weights) {
                // On a tie the older pixel stays. Where the frame does not reach, the patch holds
                // 0 and never wins.
                if (newWeights[x] <= weights[x]) continue;
                weights[x] = newWeights[x];
            }
            std::memcpy(colors + x * kPixelBytes, newColors + x * kPixelBytes, kPixelBytes);
        }
    }
    return true;
}

bool Canvas::warpPatches(const Stroke& stroke, const Rectangle& box, bool withWeights) {
    const Homography toCanvas = placement() * stroke.frameToMosaic;
    // Clears the box only. Elsewhere the patch may keep an earlier stroke's values, which
    // `drawSelected` does not read.
    const auto blank = [&](Image& patch) {
        return shapeLike(patch, image(), Image::GREYSCALE) && fillGreyRectangle(patch, box, 0);
    };
    // The frame's smoothed edge fades into what the patch holds, so that must be the canvas.
    if (!shapeLike(_colorPatch, image(), image().getColorSpace()) ||
        !RegionKernels::copyRegion(_colorPatch, box, image(), box) ||
        !warpIntoCanvas(_colorPatch, box, stroke.frame, stroke.region, toCanvas,
                        Interpolation::Linear)) {
        return false;
    }
    // `_centerWeights` must already have this frame's size, as it is warped with the same region
    // and map; `blend` sees to that.
    if (withWeights &&
        !(blank(_weightPatch) && warpIntoCanvas(_weightPatch, box, _centerWeights, stroke.region,
                                                toCanvas, Interpolation::Nearest))) {
        return false;
    }
    Mask mask;  // of 255 and 0 only
    // Without a mask the old patch stays as it is, and `drawSelected` ignores it.
    return !stroke.mask || (blank(_maskPatch) && mask.set(stroke.mask->getImage()) &&
                            RegionKernels::warp(_maskPatch, box, mask.getImage(), stroke.region,
                                                toCanvas, RegionKernels::WarpMode::Perspective,
                                                Interpolation::Linear) == KernelStatus::Ok);
}

}  // namespace quarnel::vision::serial
