#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/base/Size.h"
#include "quarnel/image/Homography.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Matrix.h"

namespace quarnel {

/// Exact, pixel-by-pixel image operations that work across colour spaces.
///
/// Unless an operation says otherwise, the caller gives the destination its size and colour space.
/// Rows are taken in memory order, whatever the origin. A region that reaches outside its image is
/// refused. Where an operation works on colours, a YUV image reads as opaque black and is not
/// written, and a grey destination receives the mean of red, green and blue.
class QUARNEL_API ImageUtilities {
public:
    ImageUtilities() = delete;

    /// Allocates rows without padding, to be given back to `deallocate`.
    static bool allocate(unsigned char*& buffer, unsigned int& stride, const Size& size,
                         unsigned int bytesPerPixel);
    static void deallocate(unsigned char* buffer);

    /// Copies between images of one colour space, to (0, 0) unless a position is given.
    static bool copy(Image& destination, const Image& source);
    static bool copy(Image& destination, const Image& source, const Rectangle& region);
    static bool copy(Image& destination, const Image& source, const Rectangle& region,
                     const Point<int>& position);
    /// Copies one channel between images of one size. A grey image stands for that channel.
    static bool copy(Image& destination, const Image& source, Image::ChannelEnum channel,
                     const Rectangle& region);

    /// `destination` must have the source's size and the colour space `target`.
    static bool convert(Image& destination, const Image& source, Image::ColorSpaceEnum target);
    /// `weights` are those of red, green and blue. A grey source is copied.
    static bool toGreyscale(Image& destination, const Image& source, const double* weights);

    /// Draws the nearest source pixels under a transform from source to destination positions.
    /// Both regions are clipped to their images. False if the transform is singular.
    static bool insert(Image& destination, const Rectangle& destinationRegion, const Image& source,
                       const Rectangle& sourceRegion, const vision::Homography& transform);
    /// Nearest-neighbour scaling into a destination of at least the scaled, truncated size.
    static bool scale(Image& destination, const Image& source, double horizontalFactor,
                      double verticalFactor);
    /// Porter-Duff compositing. The resulting colours are premultiplied by the resulting alpha.
    static bool alphaBlend(Image& destination, const Image& first, const Image& second,
                           const Rectangle& region, Image::AlphaBlendOperationEnum operation);

    /// Convolves the colours, repeating the edge pixels. Resizes the destination.
    static bool filter(Image& destination, const Image& source, const Matrix<double>& kernel);
    /// Binary morphology of a grey image in which values above 126 are set. Shapes the destination
    /// and writes 255 or 0 inside `region`. An even window dimension counts as the next odd one.
    static bool dilate(Image& destination, const Image& source, const Size& window,
                       const Rectangle& region);
    static bool erode(Image& destination, const Image& source, const Size& window,
                      const Rectangle& region);

    /// Fills 256 counters from a grey image.
    static bool getLuminosityHistogram(int* counters, const Image& image);
    /// One mean for a grey image, otherwise three: those of the colour bytes in memory order, or
    /// of Y, U and V. False for an empty region.
    static bool mean(double* means, const Image& image, const Rectangle& region);
    /// The unscaled Fourier transform of the grey levels, padded with zeros to powers of two.
    static bool fft(Matrix<double>& result, const Image& image);
    /// The grey levels. The matrix is resized for a grey or YUV image, and must have the image's
    /// size otherwise.
    static bool toMatrix(Matrix<float>& matrix, const Image& image);
    /// The weighted sums of red, green and blue, into a matrix of the image's size. False for a
    /// grey image.
    static bool toMatrix(Matrix<float>& matrix, const Image& image, const double* weights);

    /// Fits a quadratic to grid[row][column] and gives its extremum relative to the centre. A
    /// saddle gives the centre. False if the fit is degenerate or peaks over a pixel away.
    static bool subpixelMaxima(double& x, double& y, double& peak, const double grid[3][3]);
};

}  // namespace quarnel
