/*
 * Warps, copies, fills, averages and labels rectangles of byte images, and turns whole colour
 * images into weighted grey. The region kernels test their rectangles against the images before
 * they write. Warping, copying and averaging then go plane by plane, with the rectangle converted
 * to the coordinates of each plane. OpenCV works on views that share the image's memory, so what
 * it writes to them lands in the image itself. No state is kept between calls.
 */
#include "core/src/image/kernels/RegionKernels.h"

#include <algorithm>
#include <cstring>
#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/image/color/YuvRows.h"
#include "core/src/image/kernels/Geometry.h"
#include "core/src/image/matrix/Truncate.h"
#include "libs/checks/Guarded.h"

namespace quarnel {
namespace {

using geometry::inPlane;
using geometry::isWindowOf;
using WarpMode = RegionKernels::WarpMode;

/// What `mode` reads of the transform, in the coordinates of a subsampled plane.
imagecore::Projection planeProjection(const vision::Homography& transform, WarpMode mode,
                                      planes::Subsampling shift) {
    // `warp` refuses this mode for YUV sources, so there is no subsampled plane to convert for.
    if (mode == WarpMode::Perspective) return geometry::toProjection(transform);
    imagecore::Projection m = geometry::toAffineProjection(transform);
    // A plane position is the image position divided by the step, so shifts shrink by the step and
    // the mixed terms change by the ratio of the steps. With steps of 2 and 2, a shift of 10
    // becomes 5 and m[1] and m[3] stay. With steps of 2 and 1, m[1] halves and m[3] doubles.
    const double xStep = 1U << shift.x;
    const double yStep = 1U << shift.y;
    m[1] *= yStep / xStep;
    m[2] /= xStep;
    m[3] *= xStep / yStep;
    m[5] /= yStep;
    // Scaling and shifting takes just the diagonal and the shifts, so any rotation or shear in the
    // transform is ignored.
    return mode == WarpMode::Affine ? m : imagecore::resizeProjection(m[0], m[4], m[2], m[5]);
}

// `region` is given in image pixels, also for a subsampled plane.
cv::Mat viewOf(const Image& image, const Rectangle& region, unsigned int plane = 0) {
    return planes::view(image, plane)(planes::toRect(inPlane(region, image, plane)));
}

bool suitsAsMask(const Image& mask, const Rectangle* maskRegion, const Size& size) {
    return mask.getBytesPerPixel() == 1 && maskRegion && maskRegion->getSize() == size &&
           planes::contains(mask, *maskRegion);
}

/// The mask's bytes from (0, 0), for `size` samples that are one or, if `halved`, 2 x 2 pixels.
cv::Mat maskOfPlane(const Image& mask, cv::Size size, bool halved) {
    if (!halved) return planes::view(mask)(cv::Rect({}, size));
    cv::Mat half;
    // Each result is the mean of 2 x 2 mask bytes, and copyTo takes any nonzero byte as set. One
    // byte of 255 among three zeros gives 64, so the sample is copied, but a lone 1 rounds to 0
    // and is not.
    cv::resize(maskOfPlane(mask, size * 2, false), half, size);
    return half;
}

}  // namespace

KernelStatus RegionKernels::warp(Image& destination, const Rectangle& destinationRegion,
                                 const Image& source, const Rectangle& sourceRegion,
                                 const vision::Homography& transform, WarpMode mode,
                                 Interpolation interpolation, bool smoothEdge) {
    if (!isWindowOf(destination, destinationRegion) || !isWindowOf(source, sourceRegion)) {
        return KernelStatus::SizeMismatch;
    }
    // The comparisons rely on the order of the enumerators, from ScaleAndShift up to Perspective,
    // and also turn away values outside it.
    if (destination.getColorSpace() != source.getColorSpace() || mode < WarpMode::ScaleAndShift ||
        mode > (source.isYUV() ? WarpMode::Affine : WarpMode::Perspective)) {
        return KernelStatus::Unsupported;
    }
    // Warping an image onto itself would read pixels that were already overwritten, so the source
    // is copied first. The nested call ends because the copy has memory of its own.
    if (destination.getBaseAddress() == source.getBaseAddress()) {
        Image snapshot;
        if (!source.copy(snapshot)) return KernelStatus::Unsupported;
        return warp(destination, destinationRegion, snapshot, sourceRegion, transform, mode,
                    interpolation, smoothEdge);
    }

    const auto options = geometry::toOptions(
        interpolation, smoothEdge,
        mode == WarpMode::ScaleAndShift ? imagecore::Edge::Sides : imagecore::Edge::Centres);
    KernelStatus status = KernelStatus::Ok;
    // The first plane that fails stops the loop, and the planes before it stay written.
    for (unsigned int p = 0; p < source.getNumberOfPlanes() && status == KernelStatus::Ok; ++p) {
        status = geometry::toStatus(imagecore::warp(
            geometry::pixelsOf(destination, p),
            geometry::toBox(inPlane(destinationRegion, destination, p)),
            geometry::pixelsOf(source, p), geometry::toBox(inPlane(sourceRegion, source, p)),
            planeProjection(transform, mode, planes::subsampling(source.getColorSpace(), p)),
            options));
    }
    return status;
}

bool RegionKernels::copyRegion(Image& destination, const Rectangle& destinationRegion,
                               const Image& source, const Rectangle& sourceRegion,
                               const Image* mask, const Rectangle* maskRegion) {
    const Image::ColorSpaceEnum space = source.getColorSpace();
    if (destinationRegion.getSize() != sourceRegion.getSize() ||
        destination.getColorSpace() != space || !isWindowOf(destination, destinationRegion) ||
        !isWindowOf(source, sourceRegion)) {
        return false;
    }
    // `maskOfPlane` can halve a mask in both directions or not at all, whereas the colour planes
    // of YUV422 are halved in one.
    if (mask &&
        (space == Image::YUV422 || !suitsAsMask(*mask, maskRegion, sourceRegion.getSize()))) {
        return false;
    }
    return checks::guarded([&] {
        for (unsigned int plane = 0; plane < source.getNumberOfPlanes(); ++plane) {
            // A very small region may cover no sample of a subsampled plane.
            if (planes::isEmpty(inPlane(sourceRegion, source, plane).getSize())) continue;
            cv::Mat from = viewOf(source, sourceRegion, plane);
            const cv::Mat to = viewOf(destination, destinationRegion, plane);
            // Tests whether the address ranges overlap, since a direct copy could then read bytes
            // it has just written. Bytes 100 to 200 and 150 to 250 do, as 100 < 250 and 150 < 200.
            // Windows side by side in one image also count as overlapping, which costs a needless
            // clone but no error.
            if (from.data < to.dataend && to.data < from.dataend) from = from.clone();
            // Size and type already match, so copyTo writes into the image rather than allocating.
            // An empty mask copies everything.
            from.copyTo(to,
                        mask ? maskOfPlane(*mask, from.size(), plane > 0 && space == Image::YUV420)
                             : cv::Mat());
        }
    });
}

KernelStatus RegionKernels::setGreyRegion(Image& image, const Rectangle& region,
                                          unsigned char value) {
    if (image.getColorSpace() != Image::GREYSCALE) return KernelStatus::Unsupported;
    if (!isWindowOf(image, region)) return KernelStatus::SizeMismatch;
    // `getTop` serves as the row after the last. Filling row by row leaves the pixels beside the
    // region alone.
    for (int y = region.getY(); y < region.getTop(); ++y) {
        std::memset(planes::at(image, region.getX(), y), value, region.getWidth());
    }
    return KernelStatus::Ok;
}

KernelStatus RegionKernels::setColorRegion(Image& image, const Rectangle& region,
                                           const unsigned char value[4], bool setAlpha) {
    if (!planes::isPackedColor(image)) return KernelStatus::Unsupported;
    if (!isWindowOf(image, region)) return KernelStatus::SizeMismatch;
    const std::size_t step = image.getBytesPerPixel();
    // If this is false, three bytes are written per pixel, so a fourth one keeps its value and
    // `value[3]` is not read. The bytes go in as they are, so `value` must already have the
    // image's channel order.
    const bool allFour = setAlpha && image.hasAlpha();
    for (int y = region.getY(); y < region.getTop(); ++y) {
        unsigned char* pixel = planes::at(image, region.getX(), y);
        for (const auto* end = pixel + step * region.getWidth(); pixel != end; pixel += step) {
            if (allFour) {
                std::memcpy(pixel, value, 4);
            } else {
                std::memcpy(pixel, value, 3);
            }
        }
    }
    return KernelStatus::Ok;
}

// Nothing is checked here, so the caller must keep the pixel inside the image.
unsigned char* RegionKernels::getPixelAddress(Image& image, const Point<int>& pixel) {
    return planes::at(image, pixel.getX(), pixel.getY());
}

const unsigned char* RegionKernels::getPixelAddress(const Image& image, const Point<int>& pixel) {
    return planes::at(image, pixel.getX(), pixel.getY());
}

bool RegionKernels::convertToWeightedGrey(unsigned char* destination, std::size_t destinationStride,
                                          const Image& source, const double weights[3]) {
    if (!destination || !weights || planes::isEmpty(source)) return false;
    // The weights apply to red, green and blue, so YUV images are converted first. The nested call
    // then finds packed pixels.
    if (source.getColorSpace() == Image::YUV420 || source.getColorSpace() == Image::YUV422) {
        Image colours;
        return source.convert(colours, Image::RGBA32) &&
               convertToWeightedGrey(destination, destinationStride, colours, weights);
    }
    if (!planes::isPackedColor(source)) return false;

    // Weights become whole numbers in units of 1/65536, so 0.299 turns into 19595. At the limit of
    // 32, three channels of 255 sum to 1,604,321,280, still below the int maximum of
    // 2,147,483,647.
    const auto fixed = [](double weight) {
        constexpr double kLargestWeight = 32;  // Keeps the sums inside an int.
        return truncateTo<int>(std::clamp(weight, -kLargestWeight, kLargestWeight) * 65536 + 0.5);
    };
    std::int32_t byteWeights[3];
    // Weights are stored by byte position, so the converter need not know the channel order. If
    // red is the third byte, its weight goes to index 2. The array requires all three offsets to
    // be below 3.
    byteWeights[source.getRedOffset()] = fixed(weights[0]);
    byteWeights[source.getGreenOffset()] = fixed(weights[1]);
    byteWeights[source.getBlueOffset()] = fixed(weights[2]);
    const auto& converter = yuv::RowConverter::forPixels(source.getBytesPerPixel(), false);
    for (unsigned int y = 0; y < source.getHeight(); ++y) {
        // The caller's buffer must have room for one grey row per source row, `destinationStride`
        // bytes apart.
        converter.toGrey(destination + y * destinationStride, planes::row(source, y), byteWeights,
                         source.getWidth());
    }
    return true;
}

bool RegionKernels::getRegionMeans(double means[3], const Image& image, const Rectangle& region) {
    if (!isWindowOf(image, region) || image.getBytesPerPixel() == 0 ||
        planes::isEmpty(inPlane(region, image, 1).getSize())) {
        return false;
    }
    return checks::guarded([&] {
        for (unsigned int plane = 0; plane < image.getNumberOfPlanes(); ++plane) {
            const cv::Scalar channels = cv::mean(viewOf(image, region, plane));
            // A packed image fills all three means from its one plane, in byte order. Otherwise
            // each plane gives one mean at its own index, so a grey image sets `means[0]` and
            // leaves the rest.
            std::copy_n(channels.val, planes::isPackedColor(image) ? 3 : 1, means + plane);
        }
    });
}

KernelStatus RegionKernels::labelMarkers(Image& image, int& labelCount, const Rectangle& region) {
    if (image.getColorSpace() != Image::GREYSCALE || !isWindowOf(image, region)) {
        return KernelStatus::Unsupported;
    }
    constexpr int kLastLabel = 254;
    // Leaving the lambda early is no exception, so this flag is what tells too many markers from
    // success.
    bool labelled = false;
    checks::guarded([&] {
        const cv::Mat pixels = viewOf(image, region);
        cv::Mat labels;
        // Every nonzero pixel belongs to a marker, and pixels that touch at a corner are joined.
        // OpenCV counts the background as a label too, hence the subtraction.
        const int count = cv::connectedComponents(pixels, labels, 8, CV_32S, cv::CCL_WU) - 1;
        if (count > kLastLabel) return;
        // Size and type match the view, so the labels replace the image's own pixels, with 0 for
        // the background. This comes after the test of the count, so a refused image and
        // `labelCount` stay as they were.
        labels.convertTo(pixels, CV_8U);
        labelCount = count;
        labelled = true;
    });
    return labelled ? KernelStatus::Ok : KernelStatus::Unsupported;
}

}  // namespace quarnel
