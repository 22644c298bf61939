#pragma once

#include "core/src/image/kernels/KernelStatus.h"
#include "libs/imagecore/warp/Warp.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/base/Size.h"
#include "quarnel/image/Homography.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"
#include "quarnel/image/Matrix.h"

namespace quarnel {

/// Kernels over regions of `Matrix<float>` images, with x the column and y the row.
///
/// The destination comes first. Regions must lie inside their matrices and, except in the
/// geometric kernels, have one size. Only `multiply`, `subtract` and `divide` in their various
/// forms take complex matrices. Nothing is written unless all checks pass.
struct MatrixKernels {
    using Floats = Matrix<float>;
    using Corner = Point<unsigned int>;

    enum class Comparison { Less = 0, LessOrEqual = 1, Equal = 2, GreaterOrEqual = 3, Greater = 4 };

    static float* getElementAddress(Floats& matrix, int x, int y);
    static const float* getElementAddress(const Floats& matrix, int x, int y);

    // Geometry. Elements that come from outside the source region keep their values.

    /// The first two rows of `transform` map source positions to destination positions.
    static KernelStatus warpAffineRegion(
        Floats& destination, const Rectangle& destinationRegion, const Floats& source,
        const Rectangle& sourceRegion, const vision::Homography& transform,
        imagecore::Interpolation interpolation = imagecore::Interpolation::Linear,
        bool smoothEdge = false);
    /// x' = x cos + y sin + xShift and y' = y cos - x sin + yShift.
    static KernelStatus rotateRegion(
        Floats& destination, const Rectangle& destinationRegion, const Floats& source,
        const Rectangle& sourceRegion, double degrees, double xShift, double yShift,
        imagecore::Interpolation interpolation = imagecore::Interpolation::Linear,
        bool smoothEdge = false);
    /// Scales the elements as squares, then shifts them.
    static KernelStatus resizeShiftRegion(
        Floats& destination, const Rectangle& destinationRegion, const Floats& source,
        const Rectangle& sourceRegion, double xFactor, double yFactor, double xShift, double yShift,
        imagecore::Interpolation interpolation = imagecore::Interpolation::Linear,
        bool smoothEdge = false);
    /// The truncated bounds of the mapped centres of a region's corner pixels.
    static KernelStatus getAffineBound(Rectangle& bound, const Rectangle& region,
                                       const vision::Homography& transform);

    // Filling

    /// Resizes the destination to the region and maps grey levels 0 to 255 onto lower to upper.
    static KernelStatus scaleToRange(Floats& destination, const Image& grey,
                                     const Rectangle& region, float lower, float upper);
    static KernelStatus scaleToRange(Floats& destination, const vision::Mask& mask,
                                     const Rectangle& region, float lower, float upper);
    /// offset + slope * x, offset + slope * y or, along both, offset + slope * x * y.
    static KernelStatus ramp(Floats& destination, float offset, float slope, bool alongX,
                             bool alongY);
    static KernelStatus copyFloatRegion(Floats& destination, const Rectangle& destinationRegion,
                                        const Floats& source, const Rectangle& sourceRegion);

    // Element-wise arithmetic

    static KernelStatus addInPlace(Floats& destination, const Rectangle& destinationRegion,
                                   const Floats& source, const Rectangle& sourceRegion);
    static KernelStatus addSquareInPlace(Floats& destination, const Rectangle& destinationRegion,
                                         const Floats& source, const Rectangle& sourceRegion);
    static KernelStatus addConstant(Floats& destination, const Rectangle& destinationRegion,
                                    const Floats& source, const Rectangle& sourceRegion,
                                    float constant);
    static KernelStatus addConstantInPlace(Floats& matrix, const Rectangle& region, float constant);
    static KernelStatus subtractInPlace(Floats& destination, const Rectangle& destinationRegion,
                                        const Floats& source, const Rectangle& sourceRegion);

    /// Resizes the destination.
    static KernelStatus multiply(Floats& destination, const Floats& first, const Floats& second);
    static KernelStatus multiply(Floats& destination, const Floats& first, const Floats& second,
                                 const Size& size, const Corner& firstCorner,
                                 const Corner& secondCorner, const Corner& destinationCorner);
    static KernelStatus multiplyInPlace(Floats& destination, const Floats& source);
    static KernelStatus multiplyInPlace(Floats& destination, const Floats& source, const Size& size,
                                        const Corner& destinationCorner,
                                        const Corner& sourceCorner);
    static KernelStatus multiplyByConstant(Floats& destination, const Rectangle& destinationRegion,
                                           const Floats& source, const Rectangle& sourceRegion,
                                           float constant);
    static KernelStatus multiplyByConstantInPlace(Floats& matrix, const Rectangle& region,
                                                  float constant);
    static KernelStatus square(Floats& destination, const Rectangle& destinationRegion,
                               const Floats& source, const Rectangle& sourceRegion);
    static KernelStatus squareInPlace(Floats& matrix, const Rectangle& region);

    static KernelStatus divide(Floats& destination, const Rectangle& destinationRegion,
                               const Floats& numerator, const Rectangle& numeratorRegion,
                               const Floats& denominator, const Rectangle& denominatorRegion);
    static KernelStatus divideInPlace(Floats& destination, const Rectangle& destinationRegion,
                                      const Floats& source, const Rectangle& sourceRegion);

    /// Limits the values to at most `limit` if `upper`, and otherwise to at least `limit`.
    static KernelStatus threshold(Floats& matrix, const Rectangle& region, float limit, bool upper);
    /// Writes 255 to plane 0 of `mask` where "value `comparison` constant" holds, and 0 elsewhere.
    static KernelStatus compareToMask(Image& mask, const Rectangle& maskRegion,
                                      const Floats& matrix, const Rectangle& region, float constant,
                                      Comparison comparison);
};

}  // namespace quarnel
