/*
 * Marks where a region's pixels differ between two frames. `subtractImages` takes each pixel of
 * the region through `toPrevious`, lets `hasChanged` compare the two colours, and writes the
 * answer at the place in the previous frame. A dilation followed by an erosion then closes small
 * gaps in that mask.
 */
#include "core/src/vision/objects/textured/FrameDifference.h"

#include <cstdlib>

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/Plane.h"
#include "quarnel/image/ImageUtilities.h"
#include "quarnel/vision/ObjectTracker.h"

namespace quarnel::vision::objects {
namespace {

bool hasChanged(const Image& current, int x, int y, const Image& previous, int oldX, int oldY) {
    const auto change = [&](unsigned int plane) {
        // Planes 1 and 2 have half the resolution of plane 0: pixel (5, 3) reads their sample (2,
        // 1).
        const int shift = plane == 0 ? 0 : 1;
        return std::abs(planes::row(current, y >> shift, plane)[x >> shift] -
                        planes::row(previous, oldY >> shift, plane)[oldX >> shift]);
    };
    constexpr int kSlight = ObjectTracker::DIFFERENCE_THRESHOLD;
    // A strong change of brightness suffices alone. A slight one counts only if both colour planes
    // change as well.
    return change(0) >= ObjectTracker::Y_DIFFERENCE_THRESHOLD ||
           (change(0) >= kSlight && change(1) >= kSlight && change(2) >= kSlight);
}

}  // namespace

bool subtractImages(Image& difference, const Image& current, const Image& previous,
                    const Rectangle& region, const Homography& toPrevious) {
    if (current.getSize() != previous.getSize() || !planes::contains(current, region) ||
        !difference.setParameters(current.getSize(), Image::GREYSCALE, Image::TOP_LEFT)) {
        return false;
    }
    // The loop writes only where a pixel of the region lands, so old contents would survive
    // elsewhere.
    difference.clear();
    const Homography& h = toPrevious;
    const int width = current.getWidth();
    const int height = current.getHeight();
    for (int y = region.getY(); y < region.getTop(); ++y) {
        for (int x = region.getX(); x < region.getRight(); ++x) {
            const int oldX = toPixel(h(0, 0) * x + h(0, 1) * y + h(0, 2));
            const int oldY = toPixel(h(1, 0) * x + h(1, 1) * y + h(1, 2));
            if (oldX < 0 || oldY < 0 || oldX >= width || oldY >= height) continue;
            planes::row(difference, oldY)[oldX] =
                hasChanged(current, x, y, previous, oldX, oldY) ? 255 : 0;
        }
    }
    const Size element(3, 3);
    Image dilated;
    return ImageUtilities::dilate(dilated, difference, element, region) &&
           ImageUtilities::erode(difference, dilated, element, region);
}

}  // namespace quarnel::vision::objects
