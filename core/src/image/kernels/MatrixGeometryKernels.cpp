// MatrixKernels: addresses, warps and fills.

#include <algorithm>
#include <cmath>

#include "core/src/image/kernels/Geometry.h"
#include "core/src/image/kernels/MatrixKernels.h"
#include "core/src/image/matrix/Elements.h"
#include "core/src/image/matrix/Truncate.h"

namespace quarnel {
namespace {

using Floats = MatrixKernels::Floats;

// Borrows the elements without copying them, so the matrix must outlive the result.
tic_image_base pixelsOf(const Floats& matrix) {
    return tic_image_base::borrow(matrix.getBaseAddress(), matrix.getNumberOfColumns(),
                                  matrix.getNumberOfRows(), matrix.getStride());
}

KernelStatus warpFloats(Floats& destination, const Rectangle& destinationRegion,
                        const Floats& source, const Rectangle& sourceRegion,
                        const imagecore::Projection& projection,
                        const imagecore::WarpOptions& options) {
    // Types are checked before regions here, so a complex matrix gives `Unsupported` even if its
    // region doesn't fit either.
    if (!destination.isReal() || !source.isReal()) return KernelStatus::Unsupported;
    if (!elements::contains(destination, destinationRegion) ||
        !elements::contains(source, sourceRegion)) {
        return KernelStatus::SizeMismatch;
    }
    // Declared outside the call because the borrowed pixels must stay alive until the warp is
    // done. Within one matrix, the warp could otherwise read elements that it has already
    // overwritten.
    Floats snapshot;
    const bool inPlace = destination.getBaseAddress() == source.getBaseAddress();
    if (inPlace && !source.copy(snapshot)) return KernelStatus::Unsupported;
    return geometry::toStatus(imagecore::warp(
        pixelsOf(destination), geometry::toBox(destinationRegion),
        pixelsOf(inPlace ? snapshot : source), geometry::toBox(sourceRegion), projection, options));
}

}  // namespace

float* MatrixKernels::getElementAddress(Floats& matrix, int x, int y) {
    // Takes the column first, whereas the matrix takes the row first: x = 3 and y = 1 is
    // `matrix(1, 3)`.
    return &matrix(y, x);
}

const float* MatrixKernels::getElementAddress(const Floats& matrix, int x, int y) {
    return getElementAddress(const_cast<Floats&>(matrix), x, y);
}

KernelStatus MatrixKernels::warpAffineRegion(Floats& destination,
                                             const Rectangle& destinationRegion,
                                             const Floats& source, const Rectangle& sourceRegion,
                                             const vision::Homography& transform,
                                             imagecore::Interpolation interpolation,
                                             bool smoothEdge) {
    // Only the first two rows of `transform` count; the last is replaced by 0, 0, 1.
    return warpFloats(destination, destinationRegion, source, sourceRegion,
                      geometry::toAffineProjection(transform),
                      geometry::toOptions(interpolation, smoothEdge));
}

KernelStatus MatrixKernels::rotateRegion(Floats& destination, const Rectangle& destinationRegion,
                                         const Floats& source, const Rectangle& sourceRegion,
                                         double degrees, double xShift, double yShift,
                                         imagecore::Interpolation interpolation, bool smoothEdge) {
    return warpFloats(destination, destinationRegion, source, sourceRegion,
                      imagecore::rotationProjection(degrees, xShift, yShift),
                      geometry::toOptions(interpolation, smoothEdge));
}

KernelStatus MatrixKernels::resizeShiftRegion(Floats& destination,
                                              const Rectangle& destinationRegion,
                                              const Floats& source, const Rectangle& sourceRegion,
                                              double xFactor, double yFactor, double xShift,
                                              double yShift, imagecore::Interpolation interpolation,
                                              bool smoothEdge) {
    // Without smoothing, the edge mode is `Sides`, where the affine warp and the rotation use the
    // default `Centres`.
    return warpFloats(destination, destinationRegion, source, sourceRegion,
                      imagecore::resizeProjection(xFactor, yFactor, xShift, yShift),
                      geometry::toOptions(interpolation, smoothEdge, imagecore::Edge::Sides));
}

KernelStatus MatrixKernels::getAffineBound(Rectangle& bound, const Rectangle& region,
                                           const vision::Homography& transform) {
    // For an empty region, the width or height less one would be -1, which `std::abs` would turn
    // into a length.
    if (planes::isEmpty(region.getSize())) return KernelStatus::SizeMismatch;
    struct Interval {
        double start;
        double length;
    };
    // Maps the region along one axis of the result: row 0 of the transform gives x and row 1 gives
    // y. A negative coefficient moves the start back instead of making the length negative. For an
    // 11 x 6 region at (0, 0) and the rows (0, -1, 0) and (1, 0, 0), x starts at -5 with length 5
    // and y starts at 0 with length 10. The lengths run from the first pixel to the last, hence
    // the - 1.0.
    const auto mapAxis = [&](unsigned int row) {
        const double across = transform(row, 0) * (region.getWidth() - 1.0);
        const double down = transform(row, 1) * (region.getHeight() - 1.0);
        const double corner = transform(row, 0) * region.getX() +
                              transform(row, 1) * region.getY() + transform(row, 2);
        return Interval{corner + std::min(across, 0.0) + std::min(down, 0.0),
                        std::abs(across) + std::abs(down)};
    };
    const Interval x = mapAxis(0);
    const Interval y = mapAxis(1);
    constexpr double kSlack = 1e-4;  // A whole length must survive its rounding errors.
    // With the slack, a length of 9.99999 gives 10 and not 9. The starts are truncated without it.
    bound.set(truncateTo<int>(x.start), truncateTo<int>(y.start),
              Size(truncateTo<int>(x.length + kSlack), truncateTo<int>(y.length + kSlack)));
    // One infinity or NaN among the four makes the sum non-finite, so a single test covers them
    // all. `bound` has already been set by then, even if the answer is `Unsupported`.
    return std::isfinite(x.start + x.length + y.start + y.length) ? KernelStatus::Ok
                                                                  : KernelStatus::Unsupported;
}

KernelStatus MatrixKernels::scaleToRange(Floats& destination, const Image& grey,
                                         const Rectangle& region, float lower, float upper) {
    if (grey.getColorSpace() != Image::GREYSCALE) return KernelStatus::Unsupported;
    if (!geometry::isWindowOf(grey, region)) return KernelStatus::SizeMismatch;
    // Comes after the checks, so an unsuitable image or region leaves the destination as it was.
    if (!destination.setParameters(region.getHeight(), region.getWidth(), Floats::REAL)) {
        return KernelStatus::Unsupported;
    }
    const float range = upper - lower;
    for (unsigned int y = 0; y < destination.getNumberOfRows(); ++y) {
        const unsigned char* levels = planes::at(grey, region.getX(), region.getY() + y);
        // Level 0 gives `lower` and 255 gives `upper`. For the range -1 to 1, level 51 gives -1 +
        // 2 * 51 / 255 = -0.6. The parameter is a float, so nothing is rounded to whole numbers.
        std::transform(levels, levels + region.getWidth(), destination.getRowAddress(y),
                       [=](float level) { return lower + range * level / 255; });
    }
    return KernelStatus::Ok;
}

KernelStatus MatrixKernels::scaleToRange(Floats& destination, const vision::Mask& mask,
                                         const Rectangle& region, float lower, float upper) {
    // False pixels stored as 0 become `lower` and true ones stored as 255 become `upper`; bytes in
    // between, as scaling leaves them, land between the two.
    return scaleToRange(destination, mask.getImage(), region, lower, upper);
}

KernelStatus MatrixKernels::ramp(Floats& destination, float offset, float slope, bool alongX,
                                 bool alongY) {
    // The matrix isn't shaped here: it keeps its size, and its elements are overwritten.
    if ((!alongX && !alongY) || !destination.isReal()) return KernelStatus::Unsupported;
    elements::forEach(destination, [&](unsigned int y, unsigned int x) {
        // An axis that isn't used contributes a factor of 1. With offset 10 and slope 2, column 3
        // holds 16 if only `alongX` is set. With both set, the indices are multiplied, not added:
        // column 3 of row 2 holds 10 + 2 * 3 * 2 = 22.
        destination(y, x) = offset + slope * (alongX ? x : 1) * (alongY ? y : 1);
    });
    return KernelStatus::Ok;
}

}  // namespace quarnel
