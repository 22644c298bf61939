#pragma once

#include "core/src/image/kernels/RegionKernels.h"
#include "quarnel/base/Color.h"

// The pixel work on a canvas. A rectangle must have pixels, and lie inside its image.
namespace quarnel::vision::serial {

using Interpolation = RegionKernels::Interpolation;

/// The kernels need no start-up.
constexpr bool initializeCanvasOperations() {
    return true;
}

/// For `GREYSCALE` only.
bool fillGreyRectangle(Image& image, const Rectangle& rectangle, unsigned char value);

/// For `RGBA32` and `BGRA32` only. Writes alpha too.
bool fillColorRectangle(Image& image, const Rectangle& rectangle, const Color& color);

/// Warps with smoothed edges; pixels that the source does not reach keep their values. A
/// destination that is too small, or differs in colour space or origin, is first made anew:
/// cleared, and ending where its rectangle does.
bool warpIntoCanvas(Image& destination, const Rectangle& destinationRectangle, const Image& source,
                    const Rectangle& sourceRectangle, const Homography& sourceToDestination,
                    Interpolation interpolation);

}  // namespace quarnel::vision::serial
