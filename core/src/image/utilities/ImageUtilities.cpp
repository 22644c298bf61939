// ImageUtilities: operations that move, resample and combine pixels.

#include <climits>
#include <new>

#include "core/src/image/color/ExactConversion.h"
#include "core/src/image/kernels/RegionKernels.h"
#include "core/src/image/matrix/Truncate.h"
#include "core/src/image/utilities/BlendRows.h"
#include "core/src/image/utilities/Pixels.h"
#include "quarnel/image/ImageUtilities.h"

namespace quarnel {
namespace {

/// Runs `operation(source)`, on a snapshot if the source is about to be overwritten.
template <typename Operation>
bool readingApartFrom(const Image& destination, const Image& source, Operation operation) {
    Image snapshot;
    const bool inPlace = &destination == &source;
    // If the snapshot fails, the operation has not run and the destination is unchanged.
    if (inPlace && !source.copy(snapshot)) return false;
    operation(inPlace ? snapshot : source);
    return true;
}

/// Each pixel of `to` takes the pixel that `inverse` maps it to, if that lies in `from`.
void insertNearest(Image& destination, const Rectangle& to, const Image& source,
                   const Rectangle& from, const vision::Homography& inverse) {
    // Pixels that share a chroma sample are visited column by column, and the last one wins.
    for (int pair = to.getY() & ~1; pair < to.getTop(); pair += 2) {
        for (int x = to.getX(); x < to.getRight(); ++x) {
            for (int y = std::max(pair, to.getY()); y < std::min(pair + 2, to.getTop()); ++y) {
                // Going backwards from destination to source gives each target pixel one origin,
                // so enlarging leaves no holes.
                const Point<int> origin = inverse * Point<int>(x, y);
                // Pixels whose origin falls outside the source region keep their old content.
                if (!from.contains(origin)) continue;
                pixels::transfer(destination, x, y, source, origin.getX(), origin.getY());
            }
        }
    }
}

}  // namespace

// Rows are packed without padding. On an early refusal neither output is touched; if memory runs
// out, the buffer is null and the result false. The caller owns the buffer and hands it back to
// deallocate.
bool ImageUtilities::allocate(unsigned char*& buffer, unsigned int& stride, const Size& size,
                              unsigned int bytesPerPixel) {
    // The product is formed in std::size_t so that the check below sees the true length where that
    // type has 64 bits: a width of 2^30 at 4 bytes is 2^32, too long for the stride.
    const std::size_t rowLength = std::size_t{size.getWidth()} * bytesPerPixel;
    if (size == Size() || rowLength > UINT_MAX) return false;
    buffer = new (std::nothrow) unsigned char[rowLength * size.getHeight()];
    stride = static_cast<unsigned int>(rowLength);
    return buffer != nullptr;
}

void ImageUtilities::deallocate(unsigned char* buffer) {
    // Must match the array new in allocate. A null buffer is accepted.
    delete[] buffer;
}

bool ImageUtilities::copy(Image& destination, const Image& source) {
    return copy(destination, source, planes::bounds(source));
}

bool ImageUtilities::copy(Image& destination, const Image& source, const Rectangle& region) {
    return copy(destination, source, region, Point<int>());
}

bool ImageUtilities::copy(Image& destination, const Image& source, const Rectangle& region,
                          const Point<int>& position) {
    // An empty region succeeds before either image is looked at. The shorter overloads end up here
    // too.
    return planes::isEmpty(region.getSize()) ||
           RegionKernels::copyRegion(destination, {position, region.getSize()}, source, region);
}

bool ImageUtilities::copy(Image& destination, const Image& source, Image::ChannelEnum channel,
                          const Rectangle& region) {
    // ALPHA is the last channel accepted, which keeps the index into the four-element pixel within
    // range.
    if (destination.getSize() != source.getSize() || !pixels::exist(destination) ||
        !pixels::exist(source) || !planes::contains(source, region) || channel > Image::ALPHA) {
        return false;
    }
    const bool fromGrey = source.getColorSpace() == Image::GREYSCALE;
    // A grey destination fed from a colour source takes the channel's value directly as its level.
    const bool toGrey = destination.getColorSpace() == Image::GREYSCALE && !fromGrey;
    pixels::forEach(region, [&](int x, int y) {
        const unsigned char value = pixels::read(source, x, y)[fromGrey ? Image::RED : channel];
        if (toGrey) return destination.setGrey(x, y, value);
        // The pixel is read, changed in one channel and written back, so the other channels keep
        // their values.
        pixels::Rgba pixel = pixels::read(destination, x, y);
        pixel[channel] = value;
        pixels::write(destination, x, y, pixel);
    });
    return true;
}

bool ImageUtilities::convert(Image& destination, const Image& source,
                             Image::ColorSpaceEnum target) {
    // The destination must be set up beforehand, with the target colour space and the source's
    // size; nothing is allocated here.
    if (destination.getColorSpace() != target || destination.getSize() != source.getSize()) {
        return false;
    }
    // An image converted to itself has already passed the check above, so it is in the target
    // space and needs no work.
    if (planes::isEmpty(source) || &destination == &source) return true;
    if (!pixels::exist(destination) || !pixels::exist(source)) return false;
    convertExactly(destination, source);
    return true;
}

bool ImageUtilities::insert(Image& destination, const Rectangle& destinationRegion,
                            const Image& source, const Rectangle& sourceRegion,
                            const vision::Homography& transform) {
    vision::Homography inverse;
    // A transform without an inverse is refused, because insertNearest works from destination to
    // source.
    if (!transform.invert(inverse)) return false;
    // A grey source needs a grey destination. Otherwise both images must be YUV or neither, as
    // pixels::transfer does not convert between the families.
    const bool suits = source.getColorSpace() == Image::GREYSCALE
                           ? destination.getColorSpace() == Image::GREYSCALE
                           : destination.isYUV() == source.isYUV();
    // Images that do not suit or have no pixels leave the destination untouched and still give
    // true. False is left for a transform that cannot be inverted and a failed snapshot.
    if (!suits || !pixels::exist(destination) || !pixels::exist(source)) return true;
    return readingApartFrom(destination, source, [&](const Image& picture) {
        // Clipping both regions to their images keeps the reads and writes within bounds, even for
        // regions that stick out.
        insertNearest(destination, destinationRegion.intersection(planes::bounds(destination)),
                      picture, sourceRegion.intersection(planes::bounds(picture)), inverse);
    });
}

bool ImageUtilities::scale(Image& destination, const Image& source, double horizontalFactor,
                           double verticalFactor) {
    // Computed before the factors are checked, which works because truncateTo accepts negative and
    // not-a-number input. A width of 5 at factor 0.5 gives 2.
    const Rectangle scaled(0, 0,
                           Size(truncateTo<unsigned int>(source.getWidth() * horizontalFactor),
                                truncateTo<unsigned int>(source.getHeight() * verticalFactor)));
    // Written as a negated test so that a factor that is not-a-number is refused as well.
    if (!(horizontalFactor > 0 && verticalFactor > 0) || !pixels::exist(destination) ||
        !pixels::exist(source) || (source.isYUV() && !destination.isYUV()) ||
        !planes::contains(destination, scaled)) {
        return false;
    }
    const double xStep = 1 / horizontalFactor;
    const double yStep = 1 / verticalFactor;
    return readingApartFrom(destination, source, [&](const Image& picture) {
        pixels::forEach(scaled, [&](int x, int y) {
            // Nearest-neighbour lookup, rounded down: at factor 2, columns 2 and 3 both read
            // source column 1.
            pixels::transfer(destination, x, y, picture, static_cast<int>(x * xStep),
                             static_cast<int>(y * yStep));
        });
    });
}

bool ImageUtilities::alphaBlend(Image& destination, const Image& first, const Image& second,
                                const Rectangle& region, Image::AlphaBlendOperationEnum operation) {
    const auto covers = [&](const Image& image) {
        return image.getBytesPerPixel() > 0 && planes::contains(image, region);
    };
    // The bound on the operation also protects the table lookup in blendRow, which does no check
    // of its own.
    if (operation > Image::XOR || !covers(destination) || !covers(first) || !covers(second)) {
        return false;
    }
    // With one shared four-byte layout the rows can be blended in place. The order of the colour
    // bytes does not matter, since all three are treated alike and only alpha must come last.
    const bool areAlike = first.hasAlpha() && second.getColorSpace() == first.getColorSpace() &&
                          destination.getColorSpace() == first.getColorSpace();
    if (areAlike) {
        const std::size_t left = std::size_t{4} * region.getLeft();
        for (int y = region.getBottom(); y < region.getTop(); ++y) {
            blending::blendRow(planes::row(destination, y) + left, planes::row(first, y) + left,
                               planes::row(second, y) + left, region.getWidth(), operation);
        }
        return true;
    }
    // Mixed layouts go through RGBA pixel by pixel. The local pixel is both first input and
    // output, which blendRow permits.
    pixels::forEach(region, [&](int x, int y) {
        pixels::Rgba pixel = pixels::read(first, x, y);
        blending::blendRow(pixel.data(), pixel.data(), pixels::read(second, x, y).data(), 1,
                           operation);
        pixels::write(destination, x, y, pixel);
    });
    return true;
}

}  // namespace quarnel
