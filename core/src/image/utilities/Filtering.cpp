// ImageUtilities: convolution and binary morphology.

#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/image/kernels/MatrixViews.h"
#include "core/src/image/matrix/Elements.h"
#include "core/src/image/matrix/Truncate.h"
#include "core/src/image/utilities/Pixels.h"
#include "libs/checks/Guarded.h"
#include "quarnel/image/ImageUtilities.h"

namespace quarnel {
namespace {

/// The odd extent that reaches as far as `window`, but never uselessly beyond the image.
int oddExtent(unsigned int window, unsigned int imageExtent) {
    // A window of 4 or 5 gives 5, and 0 or 1 gives 1. A window of 100 on an image 10 wide gives
    // 19, which already reaches every column from any other. The image extent must be at least 1,
    // or the subtraction wraps.
    return static_cast<int>(2 * std::min(window / 2, imageExtent - 1) + 1);
}

// Shared by dilate and erode. The destination takes the source's size even if the region is empty,
// and pixels outside the region are not written here.
bool morph(Image& destination, const Image& source, const Size& window, const Rectangle& region,
           cv::MorphTypes operation) {
    if (source.getColorSpace() != Image::GREYSCALE || !planes::contains(source, region) ||
        !destination.setParameters(source.getSize(), Image::GREYSCALE, Image::TOP_LEFT)) {
        return false;
    }
    return planes::isEmpty(region.getSize()) || checks::guarded([&] {
               constexpr int kHighestUnset = 126;
               const cv::Size extent(oddExtent(window.getWidth(), source.getWidth()),
                                     oddExtent(window.getHeight(), source.getHeight()));
               // The comparison makes a new matrix of 0 and 255, so levels from 127 up count as
               // set and the result holds just these two values.
               const cv::Mat set = planes::view(source) > kHighestUnset;
               const cv::Rect area = planes::toRect(region);
               // Since set(area) is a view into the whole matrix, OpenCV takes neighbours beyond
               // the region's edge from the rest of the image.
               cv::morphologyEx(set(area), planes::view(destination)(area), operation,
                                cv::getStructuringElement(cv::MORPH_RECT, extent));
           });
}

}  // namespace

bool ImageUtilities::filter(Image& destination, const Image& source, const Matrix<double>& kernel) {
    if (elements::isEmpty(kernel) || !destination.setSize(source.getSize())) return false;
    const Rectangle whole = planes::bounds(source);
    return planes::isEmpty(source) || checks::guarded([&] {
               // Working in doubles keeps negative and large sums intact until the final rounding.
               cv::Mat_<cv::Vec3d> colours(planes::toRect(whole).size());
               pixels::forEach(whole, [&](int x, int y) {
                   const pixels::Rgba pixel = pixels::read(source, x, y);
                   colours(y, x) = cv::Vec3d(pixel[0], pixel[1], pixel[2]);
               });
               // filter2D correlates rather than convolves, hence the converted kernel. The anchor
               // {-1, -1} means the kernel's centre, and pixels beyond the border repeat the edge.
               cv::filter2D(colours, colours, -1, elements::toCorrelationKernel(kernel), {-1, -1},
                            0, cv::BORDER_REPLICATE);
               pixels::forEach(whole, [&](int x, int y) {
                   // Read again for its alpha, which the filter leaves as it was in the source.
                   pixels::Rgba pixel = pixels::read(source, x, y);
                   for (int c = 0; c < 3; ++c) {
                       // Adding 0.5 before truncation rounds to nearest: 99.6 becomes 100. Sums
                       // out of range saturate, so -3 gives 0 and 300 gives 255.
                       pixel[c] = truncateTo<unsigned char>(colours(y, x)[c] + 0.5);
                   }
                   pixels::write(destination, x, y, pixel);
               });
           });
}

bool ImageUtilities::dilate(Image& destination, const Image& source, const Size& window,
                            const Rectangle& region) {
    // A pixel becomes set if at least one pixel under the window is set.
    return morph(destination, source, window, region, cv::MORPH_DILATE);
}

bool ImageUtilities::erode(Image& destination, const Image& source, const Size& window,
                           const Rectangle& region) {
    // A pixel stays set only if all image pixels under the window are set.
    return morph(destination, source, window, region, cv::MORPH_ERODE);
}

}  // namespace quarnel
