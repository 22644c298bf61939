/*
 * Wraps the region kernels for the canvas, turning their status into a bool and making sure that a
 * warp's destination is large enough and of the source's format.
 */
#include "core/src/vision/mosaic/serial/CanvasOperations.h"

#include "quarnel/base/Rectangle.h"

namespace quarnel::vision::serial {

bool fillGreyRectangle(Image& image, const Rectangle& rectangle, unsigned char value) {
    return RegionKernels::setGreyRegion(image, rectangle, value) == KernelStatus::Ok;
}

bool fillColorRectangle(Image& image, const Rectangle& rectangle, const Color& color) {
    if (!image.hasAlpha()) return false;
    // Green and alpha have fixed places, while red and blue go where the image's offsets say. With
    // blue at 0 and red at 2, the order is blue, green, red, alpha.
    unsigned char bytes[4] = {0, color.getGreen(), 0, color.getAlpha()};
    bytes[image.getRedOffset()] = color.getRed();
    bytes[image.getBlueOffset()] = color.getBlue();
    return RegionKernels::setColorRegion(image, rectangle, bytes, true) == KernelStatus::Ok;
}

bool warpIntoCanvas(Image& destination, const Rectangle& destinationRectangle, const Image& source,
                    const Rectangle& sourceRectangle, const Homography& sourceToDestination,
                    Interpolation interpolation) {
    if (destinationRectangle.getX() < 0 || destinationRectangle.getY() < 0) return false;
    // Right and top are exclusive ends, so they serve as a size: a rectangle at x = 10 that is 20
    // wide needs a width of 30.
    const Size needed(destinationRectangle.getRight(), destinationRectangle.getTop());
    if (destination.getWidth() < needed.getWidth() ||
        destination.getHeight() < needed.getHeight() ||
        destination.getColorSpace() != source.getColorSpace() ||
        destination.getOrigin() != source.getOrigin()) {
        if (!destination.setParameters(needed, source.getColorSpace(), source.getOrigin())) {
            return false;
        }
        // The warp leaves some pixels unwritten, and these must not show leftover memory.
        destination.clear();
    }
    return RegionKernels::warp(destination, destinationRectangle, source, sourceRectangle,
                               sourceToDestination, RegionKernels::WarpMode::Perspective,
                               interpolation, /*smoothEdge*/ true) == KernelStatus::Ok;
}

}  // namespace quarnel::vision::serial
