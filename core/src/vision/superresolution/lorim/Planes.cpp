/*
 * Converts between colour images and their planes, separates brightness from colour, and enlarges
 * images by a whole factor. The OpenCV calls work on views that share the pixels of the images, so
 * an output must have its final size before its view is taken.
 */
#include "core/src/vision/superresolution/lorim/Planes.h"

#include <opencv2/imgproc.hpp>

#include "core/src/vision/superresolution/lorim/Conventions.h"
#include "libs/imagecore/ops/tic_convert.h"
#include "libs/imagecore/primitives/Views.h"
#include "libs/imagecore/warp/tic_warp.h"

namespace Lorim {
namespace {

// The last source column lands `factor` columns before the end of the result, and nothing lies
// beyond it to interpolate with. For a width of 4 and a factor of 3 it lands on column 9, and
// columns 10 and 11 copy source column 10 / 3 = 11 / 3 = 3. Rows are filled likewise.
tic_colour_image Upscale(const tic_colour_image& image, int factor, int interpolation) {
    tic_colour_image large(factor * image.width(), factor * image.height());
    tic_warp_affine_8u_C3(image, image.bounds(), large, large.bounds(),
                          tic_motion_model_sRt(Scaling(factor)), interpolation);
    const auto repeat = [&](int x, int y) {
        std::copy_n(&image(x / factor, y / factor), 3, &large(x, y));
    };
    for (int i = 1; i < factor; ++i) {
        for (int y = 0; y < large.height(); ++y) repeat(large.width() - i, y);
        for (int x = 0; x < large.width(); ++x) repeat(x, large.height() - i);
    }
    return large;
}

}  // namespace

void SplitPlanes(const tic_colour_image& image, tic_grey_image& first, tic_grey_image& second,
                 tic_grey_image& third) {
    tic_split_channels(image, first, second, third);
}

void MergePlanes(const tic_grey_image& first, const tic_grey_image& second,
                 const tic_grey_image& third, tic_colour_image& image) {
    tic_merge_channels(first, second, third, image);
}

void FirstPlane(const tic_colour_image& image, tic_grey_image& plane) {
    tic_grey_image second, third;
    tic_split_channels(image, plane, second, third);
}

void ToLumaAndChroma(tic_colour_image& image) {
    const cv::Mat pixels = tic_ipp::mat(image);
    cv::cvtColor(pixels, pixels, cv::COLOR_RGB2YCrCb);
}

tic_grey_image Luma(const tic_colour_image& image) {
    tic_grey_image luma(image.width(), image.height());
    cv::cvtColor(tic_ipp::mat(image), tic_ipp::mat(luma), cv::COLOR_RGB2GRAY);
    return luma;
}

// Adding one difference to all three channels keeps the differences between them, and these carry
// the chroma. If the luma rises from 98 to 128, (120, 90, 80) becomes (150, 120, 110). The
// difference is signed and needs 16 bits, as it runs from -255 to 255; the sum saturates, which
// can shift the chroma of very dark or bright pixels.
void ReplaceLuma(const tic_grey_image& luma, tic_colour_image& image) {
    const cv::Mat pixels = tic_ipp::mat(image);
    cv::Mat change, changes;
    cv::subtract(tic_ipp::mat(luma), tic_ipp::mat(Luma(image)), change, {}, CV_16S);
    cv::merge(std::vector(3, change), changes);
    cv::add(pixels, changes, pixels, {}, CV_8U);
}

tic_colour_image UpscaleBicubic(const tic_colour_image& image, int factor) {
    return Upscale(image, factor, tic_cubic);
}

tic_colour_image UpscaleBilinear(const tic_colour_image& image, int factor) {
    return Upscale(image, factor, tic_linear);
}

}  // namespace Lorim
