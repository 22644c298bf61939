// Convolution, masking, morphology and deinterlacing.

#include <array>
#include <cstring>
#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"

#include "libs/checks/Guarded.h"

namespace quarnel {
namespace {

/// OpenCV correlates, so a convolution hands it the kernel turned by half a turn.
cv::Mat flipKernel(std::vector<float>& storage, const Matrix<double>& kernel) {
    const unsigned int rows = kernel.getNumberOfRows();
    const unsigned int columns = kernel.getNumberOfColumns();
    storage.resize(std::size_t{rows} * columns);
    // Filling from the back turns the kernel in both directions at once: a row of 1, 2, 3 is
    // stored as 3, 2, 1.
    auto out = storage.rbegin();
    for (unsigned int row = 0; row < rows; ++row) {
        for (unsigned int column = 0; column < columns; ++column) {
            *out++ = static_cast<float>(kernel(row, column));
        }
    }
    // The matrix only refers to `storage`, which must live, and keep its size, until the filter
    // has run.
    return cv::Mat(static_cast<int>(rows), static_cast<int>(columns), CV_32F, storage.data());
}

// The weights are taken by value because the kernel refers to them without copying, and they last
// until the filter returns.
bool filter3x3(Image& destination, const Image& source, std::array<double, 9> weights) {
    Matrix<double> kernel;
    return kernel.assignReference(weights.data(), 3, 3, Matrix<double>::REAL) &&
           source.filter(destination, kernel);
}

/// The bytes that paint `color` into one plane, without a fourth.
std::array<unsigned char, 3> paintFor(const Image& image, unsigned int plane, const Color& color) {
    const unsigned char r = color.getRed();
    const unsigned char g = color.getGreen();
    const unsigned char b = color.getBlue();
    if (image.isYUV()) {
        unsigned char yuv[3];
        Image::convertRGBToYUV(yuv[0], yuv[1], yuv[2], r, g, b);
        // Each YUV plane has one byte per pixel, so only the first entry is used.
        return {yuv[plane]};
    }
    if (image.getColorSpace() == Image::GREYSCALE) {
        double grey;
        Image::convertRGBToGrayscale(grey, r, g, b);
        return {static_cast<unsigned char>(grey)};
    }
    // Follows the image's own byte order, so the paint can be copied over a pixel as it is.
    return image.getRedOffset() == 0 ? std::array{r, g, b} : std::array{b, g, r};
}

// The mask has one byte per pixel, so it can be applied column by column only to planes of full
// size. The formats with shared chroma are therefore refused.
bool canMask(const Image& image, const Image& mask) {
    return mask.getColorSpace() == Image::GREYSCALE && image.getColorSpace() != Image::YUV420 &&
           image.getColorSpace() != Image::YUV422;
}

template <std::size_t Bytes>
void maskPlane(Image& destination, const Image& source, const Image& mask, unsigned int plane,
               const Color& color) {
    const std::array<unsigned char, 3> paint = paintFor(source, plane, color);
    const std::size_t width = source.getWidth();
    for (unsigned int y = 0; y < source.getHeight(); ++y) {
        const unsigned char* keep = planes::row(mask, y);
        const unsigned char* in = planes::row(source, y, plane);
        unsigned char* out = planes::row(destination, y, plane);
        for (std::size_t x = 0; x < width; ++x) {
            // All of it, since the paint has no alpha.
            std::memmove(out + x * Bytes, in + x * Bytes, Bytes);
            // Any mask value but 0 keeps the pixel, so the mask does not blend.
            if (keep[x] == 0) {
                // At most three bytes are painted, so a fourth one keeps the value just copied
                // from the source.
                std::memcpy(out + x * Bytes, paint.data(), std::min(Bytes, paint.size()));
            }
        }
    }
}

// Replaces a region of a grey or packed image in place by its dilation or erosion. The window must
// not be empty or exceed the region.
bool morph(Image& image, const Size& window, const Rectangle& region, cv::MorphTypes operation) {
    const Size size = region.getSize();
    if (image.isYUV() || !planes::contains(image, region) || planes::isEmpty(window) ||
        window.getWidth() > size.getWidth() || window.getHeight() > size.getHeight()) {
        return false;
    }
    const cv::Size extent(static_cast<int>(window.getWidth()),
                          static_cast<int>(window.getHeight()));
    // The middle for odd windows, 1 for a width of 3. An even width of 4 gives 2, so the window
    // reaches one pixel further back than forward.
    const cv::Point anchor(extent.width / 2, extent.height / 2);
    // All pixels the window can touch. A region from x = 10 with width 20 and a window of 5 give x
    // = 8 and width 24, two more on either side.
    const Rectangle neighbourhood(
        region.getX() - anchor.x, region.getY() - anchor.y,
        Size(size.getWidth() + window.getWidth() - 1, size.getHeight() + window.getHeight() - 1));
    // Pixels around the region count only if all of them exist.
    const int isolation = planes::contains(image, neighbourhood) ? 0 : cv::BORDER_ISOLATED;
    return checks::guarded([&] {
        // A view into the whole image, so OpenCV can read real pixels around the region unless
        // told to isolate it.
        const cv::Mat pixels = planes::view(image)(planes::toRect(region));
        // A separate result keeps new values from being written back before `copyColors` puts them
        // into the region.
        cv::Mat result;
        cv::morphologyEx(pixels, result, operation,
                         cv::getStructuringElement(cv::MORPH_RECT, extent), anchor, 1,
                         cv::BORDER_REPLICATE | isolation);
        planes::copyColors(result, pixels);
    });
}

/// Halves are rounded to even, so that repeated passes do not brighten the picture.
void averageRows(unsigned char* out, const unsigned char* above, const unsigned char* below,
                 std::size_t length) {
    for (std::size_t i = 0; i < length; ++i) {
        const int sum = above[i] + below[i];
        // Adds 1 only if the halved sum is odd: 3 gives (3 + 1) >> 1 = 2, and 5 gives 5 >> 1 = 2,
        // so 1.5 and 2.5 both become 2.
        out[i] = static_cast<unsigned char>((sum + (sum >> 1 & 1)) >> 1);
    }
}

}  // namespace

// Needs odd kernel sides, so that there is a centre pixel; this refuses an empty kernel too. A YUV
// image is filtered as RGB, which leaves the destination in RGB24.
bool Image::filter(Image& destination, const Matrix<double>& kernel) const {
    if (planes::isEmpty(*this) || kernel.getNumberOfRows() % 2 == 0 ||
        kernel.getNumberOfColumns() % 2 == 0) {
        return false;
    }
    if (isYUV()) {
        Image colors;
        return convert(colors, RGB24) && colors.filter(destination, kernel);
    }
    if (!destination.setParameters(getSize(), _colorSpace, _origin)) return false;
    ImageSupplement& work = supplement();
    // OpenCV may write straight into the destination unless it shares the source's memory or the
    // pixels have a fourth byte that must not be filtered. Comparing addresses also catches two
    // images that refer to one buffer.
    const bool direct = getBytesPerPixel() != 4 && destination.getBaseAddress() != getBaseAddress();
    if (!direct && !planes::shapeLike(work.workImage, *this)) return false;
    return checks::guarded([&] {
        const cv::Mat from = planes::view(*this);
        const cv::Mat to = planes::view(destination);
        // The work image stays in the supplement, so repeated filtering can reuse its memory.
        const cv::Mat filtered = direct ? to : planes::view(work.workImage);
        // Results are saturated to 0 to 255, so negative responses become 0. Edge pixels are
        // repeated outwards.
        cv::filter2D(from, filtered, CV_8U, flipKernel(work.filterKernel, kernel), {-1, -1}, 0,
                     cv::BORDER_REPLICATE);
        if (!direct) planes::copyColors(filtered, to);
        // Alpha is taken from the source, unfiltered.
        if (hasAlpha()) cv::mixChannels(from, to, {3, 3});
    });
}

bool Image::applyGaussianFilter(Image& destination, double sigma, unsigned int size) const {
    Matrix<double> kernel;
    return checks::guarded(
        [&] { return kernel.setToGaussianFilter(sigma, size) && filter(destination, kernel); });
}

// The weights add up to 0, so even areas turn black. The kernel is symmetric and not changed by
// the half turn.
bool Image::applyLaplacianFilter(Image& destination) const {
    return filter3x3(destination, *this, {0, -1, 0, -1, 4, -1, 0, -1, 0});
}

// After the half turn the left column counts positive, so the response shows where the left side
// is brighter. The opposite edge is negative and ends up as 0.
bool Image::applyHorizontalSobelFilter(Image& destination) const {
    return filter3x3(destination, *this, {-1, 0, 1, -2, 0, 2, -1, 0, 1});
}

// Likewise, only edges with the brighter side above give a response.
bool Image::applyVerticalSobelFilter(Image& destination) const {
    return filter3x3(destination, *this, {-1, -2, -1, 0, 0, 0, 1, 2, 1});
}

bool Image::mask(Image& destination, const Image& mask, const Color& color) const {
    if (mask.getSize() != getSize() || !canMask(*this, mask)) return false;
    // Shaping the destination would destroy the mask before it is read.
    if (&destination == &mask) {
        return planes::inPlace(destination,
                               [&](Image& result) { return this->mask(result, mask, color); });
    }
    if (!planes::shapeLike(destination, *this)) return false;
    const unsigned int bytes = getBytesPerPixel();
    // The pixel width becomes a template argument, so the copies in the inner loop have a fixed
    // size.
    const auto apply = bytes == 1 ? maskPlane<1> : bytes == 3 ? maskPlane<3> : maskPlane<4>;
    for (unsigned int plane = 0; plane < _numberOfPlanes && !planes::isEmpty(*this); ++plane) {
        apply(destination, *this, mask, plane, color);
    }
    return true;
}

// Here the mask has the size of the region, not of the image. Mask size and format are checked
// before the clip, so a mismatch leaves the destination untouched. The clipped pixels are then
// masked in place.
bool Image::mask(Image& destination, const Image& mask, const Rectangle& region,
                 const Color& color) const {
    if (&destination == &mask) {
        return planes::inPlace(
            destination, [&](Image& result) { return this->mask(result, mask, region, color); });
    }
    return mask.getSize() == region.getSize() && canMask(*this, mask) &&
           clip(destination, region) && destination.mask(mask, color);
}

bool Image::mask(const Image& mask, const Color& color) {
    return this->mask(*this, mask, color);
}

bool Image::dilate(const Size& window) {
    return dilate(window, planes::bounds(*this));
}

// Each channel takes the largest value under the window, so bright areas grow.
bool Image::dilate(const Size& window, const Rectangle& region) {
    return morph(*this, window, region, cv::MORPH_DILATE);
}

bool Image::erode(const Size& window) {
    return erode(window, planes::bounds(*this));
}

// Each channel takes the smallest value under the window, so bright areas shrink.
bool Image::erode(const Size& window, const Rectangle& region) {
    return morph(*this, window, region, cv::MORPH_ERODE);
}

// Replaces odd rows by the average of the rows above and below. Even rows are only read, so this
// works in place.
bool Image::deinterlace() {
    // The height must be checked first, since `_height / 2 - 2` is unsigned and would wrap for
    // very low images.
    if (_width == 0 || _height < 6) return false;
    // The chroma rows of 4:2:0 belong to both fields.
    const unsigned int planeCount = _colorSpace == YUV420 ? 1 : _numberOfPlanes;
    for (unsigned int plane = 0; plane < planeCount; ++plane) {
        // With 10 rows the pairs 0 to 2 rewrite rows 1, 3 and 5, and the remaining rows stay as
        // they are.
        for (unsigned int pair = 0; pair < _height / 2 - 2; ++pair) {
            const unsigned int y = 2 * pair + 1;
            averageRows(planes::row(*this, y, plane), planes::row(*this, y - 1, plane),
                        planes::row(*this, y + 1, plane), planes::rowLength(*this, plane));
        }
    }
    return true;
}

}  // namespace quarnel
