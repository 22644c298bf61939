/*
 * Converts images of any wrapper format to grey or BGR copies. Both conversions first lay a
 * borrowed view over the pixels, so the source has to stay alive until they return.
 */
#include "core/src/vision/mosaic/video/support/ServerSideImage.h"

#include <opencv2/imgproc.hpp>

#include "libs/imagecore/primitives/Views.h"

namespace Tarrow {

tic_image_base borrowPixels(const IImageWrapper& image) {
    const int channels = image.getFormat() == IImageWrapper::EFormatLum ? 1 : 3;
    return tic_image_base::borrow(image.getData(), image.getWidth(), image.getHeight(),
                                  image.getStride(), channels);
}

void copyAsGrey(const IImageWrapper& image, tic_grey_image& grey) {
    // Without pixels there is nothing to borrow, so `grey` is emptied instead of keeping an
    // earlier image.
    if (image.getWidth() <= 0 || image.getHeight() <= 0) return grey.release();
    const tic_image_base pixels = borrowPixels(image);
    pixels.is_colour() ? pixels.to_grey(grey) : pixels.copy_to(grey);
}

tic_colour_image copyAsBGR(const IImageWrapper& image) {
    if (image.getWidth() <= 0 || image.getHeight() <= 0) return {};
    const tic_image_base pixels = borrowPixels(image);
    // Allocated at its final size, so that cvtColor writes into this memory instead of allocating
    // its own.
    tic_colour_image colour(pixels.width(), pixels.height());
    if (image.getFormat() == IImageWrapper::EFormatBGR) {
        pixels.copy_to(colour);
    } else {
        cv::cvtColor(tic_ipp::mat(pixels), tic_ipp::mat(colour),
                     pixels.is_colour() ? cv::COLOR_RGB2BGR : cv::COLOR_GRAY2BGR);
    }
    return colour;
}

}  // namespace Tarrow
