/*
 * Implements the neighbourhood filters on top of OpenCV. Each checks its own arguments first where
 * it has any to check, then runs the OpenCV calls through attempt. They differ at the edges: the
 * morphology and Sobel filters read real pixels around the region, the corner measure repeats the
 * image's edge, and the convolution keeps only full overlaps.
 */
#include "libs/imagecore/primitives/tic_ipp_filters.h"

#include <opencv2/imgproc.hpp>

#include "libs/imagecore/primitives/Views.h"

namespace tic_ipp {
namespace {

/// A region that OpenCV knows to have a margin, so that its filters read that and invent no border.
cv::Mat inside_margin(const cv::Mat& padded) {
    return padded(cv::Rect(1, 1, padded.cols - 2, padded.rows - 2));
}

// The clone includes the margin and is made before anything is written, so `dst` may be `src`
// itself. The empty kernel means a 3 x 3 square to OpenCV.
int morph(const image& src, const image& dst, cv::MorphTypes operation) {
    return attempt({src, dst}, [&] {
        cv::morphologyEx(inside_margin(mat_with_margin(src, 1).clone()), mat(dst), operation,
                         cv::Mat());
    });
}

}  // namespace

int dilate3x3(const image& src, const image& dst) {
    return morph(src, dst, cv::MORPH_DILATE);
}

int erode3x3(const image& src, const image& dst) {
    return morph(src, dst, cv::MORPH_ERODE);
}

int sobel(const image& src, const image& dst, int x_order, int y_order, double factor) {
    return attempt({src, dst}, [&] {
        cv::Sobel(inside_margin(mat_with_margin(src, 1)), mat(dst), mat(dst).depth(), x_order,
                  y_order, 3, factor);
    });
}

int conv_valid(const image& a, const image& b, const image& dst) {
    const bool first_larger = a.width() >= b.width() && a.height() >= b.height();
    // Neither image contains the other, as with 5 x 3 and 3 x 5.
    if (!first_larger && (b.width() < a.width() || b.height() < a.height())) {
        return tic_ipp_bad_size;
    }
    return attempt({a, b, dst}, [&] {
        cv::Mat kernel, filtered;
        // filter2D correlates, so the kernel is turned about both axes to make this a convolution.
        cv::flip(mat(first_larger ? b : a), kernel, -1);
        // Anchored at its first element, the kernel reaches right and down only. The full overlaps
        // thus start at (0, 0), and the crop drops those that used a border.
        cv::filter2D(mat(first_larger ? a : b), filtered, CV_32F, kernel, {0, 0});
        filtered(cv::Rect(0, 0, dst.width(), dst.height())).copyTo(mat(dst));
    });
}

int min_eigen_val(const image& src, const image& dst, int kernel, int aperture, int window) {
    return min_eigen_val_of_part(src, src.bounds(), dst, kernel, aperture, window);
}

int min_eigen_val_of_part(const image& src, const tic_rectangle<int>& part, const image& dst,
                          int kernel, int aperture, int window) {
    const auto is_allowed = [](int size) { return size == 3 || size == 5; };
    const bool scharr = kernel == tic_ipp_kernel_scharr && aperture == 3;
    if (!is_allowed(aperture) || !is_allowed(window)) return tic_ipp_bad_size;
    if (kernel != tic_ipp_kernel_sobel && !scharr) return tic_ipp_bad_argument;
    return attempt({src, dst}, [&] {
        const cv::Mat pixels = mat(src), values = mat(dst);
        // The scale on which corner thresholds are stated. OpenCV takes 8-bit levels as 0 ... 1.
        const double scale = src.pixel_type() == tic_8u ? 255.0 : 1 / 255.0;
        // OpenCV holds five floats for each pixel, which a band keeps in the processor's cache.
        constexpr int kBand = 64;
        // For an aperture and window of 3 this is 3, one more than the two radii together, so
        // results in a band do not depend on where it was cut.
        const int margin = (aperture + window) / 2;
        cv::Mat responses;
        for (int top = 0; top < part.height(); top += kBand) {
            const cv::Rect band(part.x0, part.y0 + top, part.width(),
                                std::min(kBand, part.height() - top));
            const cv::Rect read = cv::Rect(band.x - margin, band.y - margin,
                                           band.width + 2 * margin, band.height + 2 * margin) &
                                  cv::Rect({}, pixels.size());
            cv::cornerMinEigenVal(pixels(read), responses, window,
                                  scharr ? cv::FILTER_SCHARR : aperture, cv::BORDER_REPLICATE);
            // Moves the band into the coordinates of `responses`. With a margin of 3, a band at
            // row 64 was read from row 61 and so starts at row 3.
            responses(band - read.tl())
                .convertTo(values.rowRange(top, top + band.height), CV_32F, scale);
        }
    });
}

int pyr_down(const image& src, const image& dst) {
    return attempt({src, dst}, [&] { cv::pyrDown(mat(src), mat(dst)); });
}

int pyr_up(const image& src, const image& dst) {
    return attempt({src, dst}, [&] { cv::pyrUp(mat(src), mat(dst)); });
}

}  // namespace tic_ipp

int tic_ipp_conv_valid_32f_C1R(const float* src1, int step1, tic_ipp_size size1, const float* src2,
                               int step2, tic_ipp_size size2, float* dst, int dst_step) {
    using tic_ipp::region;
    // Lengths of 10 and 3 overlap fully in 8 places, whichever comes first.
    const tic_ipp_size size(std::abs(size1.width - size2.width) + 1,
                            std::abs(size1.height - size2.height) + 1);
    return tic_ipp::conv_valid(region<1>(src1, step1, size1), region<1>(src2, step2, size2),
                               region<1>(dst, dst_step, size));
}
