#pragma once

#include <cstddef>

#include "core/src/image/kernels/KernelStatus.h"
#include "libs/imagecore/warp/Warp.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Homography.h"
#include "quarnel/image/Image.h"

namespace quarnel {

/// Kernels over rectangles of 8-bit images. Every rectangle must lie inside its image.
struct RegionKernels {
    using Interpolation = imagecore::Interpolation;

    /// Which of a homography's coefficients a warp reads.
    enum class WarpMode {
        ScaleAndShift = 0,  ///< h00, h11, h02 and h12; the pixels are scaled as squares.
        Affine = 1,         ///< The first two rows.
        Perspective = 2,    ///< All nine; not for YUV images.
    };

    /// Resamples between images of one colour space. `transform` maps source positions to
    /// destination positions; pixels that come from outside `sourceRegion` keep their values.
    static KernelStatus warp(Image& destination, const Rectangle& destinationRegion,
                             const Image& source, const Rectangle& sourceRegion,
                             const vision::Homography& transform, WarpMode mode,
                             Interpolation interpolation = Interpolation::Linear,
                             bool smoothEdge = false);

    /// Copies between equally large regions of one colour space. With a mask (not for `YUV422`),
    /// only pixels whose mask byte is not zero are copied; the mask is read from its own (0, 0),
    /// and `maskRegion` must have the size of the regions.
    static bool copyRegion(Image& destination, const Rectangle& destinationRegion,
                           const Image& source, const Rectangle& sourceRegion,
                           const Image* mask = nullptr, const Rectangle* maskRegion = nullptr);

    static KernelStatus setGreyRegion(Image& image, const Rectangle& region, unsigned char value);
    /// `value` is in the byte order of the pixels. Its fourth byte is written only with `setAlpha`.
    static KernelStatus setColorRegion(Image& image, const Rectangle& region,
                                       const unsigned char value[4], bool setAlpha);

    /// The first byte of a pixel in plane 0.
    static unsigned char* getPixelAddress(Image& image, const Point<int>& pixel);
    static const unsigned char* getPixelAddress(const Image& image, const Point<int>& pixel);

    /// Rounded weighted sums of red, green and blue. False for `GREYSCALE` and `YUV444`.
    static bool convertToWeightedGrey(unsigned char* destination, std::size_t destinationStride,
                                      const Image& source, const double weights[3]);

    /// One mean for a grey image, otherwise three: of the first three bytes, or of Y, U and V.
    static bool getRegionMeans(double means[3], const Image& image, const Rectangle& region);

    /// Replaces the non-zero pixels of each 8-connected area of a grey image by its number, from 1
    /// in the order of their first pixels. More than 254 areas are refused, with nothing changed.
    static KernelStatus labelMarkers(Image& image, int& labelCount, const Rectangle& region);
};

}  // namespace quarnel
