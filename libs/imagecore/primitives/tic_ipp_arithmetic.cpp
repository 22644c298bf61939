/*
 * Computes pixel by pixel on borrowed images, mostly by handing them to OpenCV. A function first
 * refuses unsuitable constants, then lets `attempt` validate the images, run the operation and
 * turn an OpenCV exception into a status. Results go straight into the caller's memory, so a
 * destination must already have the size and type that the operation yields. The scaled sums share
 * `add_weighted`, and the thresholds all end in `threshold_lt_val_gt_val`, the one place that
 * loops over pixels itself.
 */
#include "libs/imagecore/primitives/tic_ipp_arithmetic.h"

#include <cmath>
#include <limits>
#include <opencv2/imgproc.hpp>

#include "libs/imagecore/primitives/Views.h"

namespace tic_ipp {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

// Computes (sign * a + b) * 2^-scale_factor in one step, so that rounding and saturation happen
// once, at the end. With a scale factor of 1, the 8-bit values 3 and 4 give 3.5, which is rounded
// to 4. A sign of -1 gives b - a, the same order as in `subtract`.
int add_weighted(const image& a, double sign, const image& b, const image& dst, int scale_factor) {
    // A larger gain saturates every result but 0 all the same, and would overflow on the way.
    constexpr int kLargestGain = 14;
    const double gain = std::ldexp(1.0, -std::clamp(scale_factor, -kLargestGain, 32));
    return attempt({a, b, dst},
                   [&] { cv::addWeighted(mat(a), sign * gain, mat(b), gain, 0, mat(dst)); });
}

}  // namespace

// A `pixel` made from a single number has 0 in its other two channels, so on a colour image such a
// value changes the first channel alone.
int add_constant(const pixel& value, const image& pixels) {
    return attempt({pixels}, [&] { cv::add(mat(pixels), scalar(value), mat(pixels)); });
}

int multiply_by_constant(const pixel& value, const image& pixels) {
    if (value.is_null) return tic_ipp_null_pointer;
    return attempt({pixels}, [&] { cv::multiply(mat(pixels), scalar(value), mat(pixels)); });
}

int divide_by_constant(const pixel& value, const image& pixels) {
    // A `pixel` made from a null pointer holds zeros, so it is refused here too, as a bad
    // argument.
    if (value.values[0] == 0) return tic_ipp_bad_argument;
    return attempt({pixels}, [&] { cv::divide(mat(pixels), scalar(value), mat(pixels)); });
}

int square(const image& src, const image& dst) {
    return multiply(src, src, dst);
}

int square_root(const image& src, const image& dst) {
    return attempt({src, dst}, [&] { cv::sqrt(mat(src), mat(dst)); });
}

int add(const image& a, const image& b, const image& dst) {
    return attempt({a, b, dst}, [&] { cv::add(mat(a), mat(b), mat(dst)); });
}

// The operands are swapped on the way to OpenCV: a = 3 and b = 10 give 7. In 8 bits, a = 10 and b
// = 3 give 0, as the result saturates.
int subtract(const image& a, const image& b, const image& dst) {
    return attempt({a, b, dst}, [&] { cv::subtract(mat(b), mat(a), mat(dst)); });
}

int divide(const image& a, const image& b, const image& dst) {
    return attempt({a, b, dst}, [&] { cv::divide(mat(b), mat(a), mat(dst)); });
}

int multiply(const image& a, const image& b, const image& dst) {
    return attempt({a, b, dst}, [&] { cv::multiply(mat(a), mat(b), mat(dst)); });
}

int add_scaled(const image& a, const image& b, const image& dst, int scale_factor) {
    return scale_factor == 0 ? add(a, b, dst) : add_weighted(a, 1, b, dst, scale_factor);
}

int subtract_scaled(const image& a, const image& b, const image& dst, int scale_factor) {
    return scale_factor == 0 ? subtract(a, b, dst) : add_weighted(a, -1, b, dst, scale_factor);
}

int bitwise_and(const image& a, const image& b, const image& dst) {
    return attempt({a, b, dst}, [&] { cv::bitwise_and(mat(a), mat(b), mat(dst)); });
}

int bitwise_or(const image& a, const image& b, const image& dst) {
    return attempt({a, b, dst}, [&] { cv::bitwise_or(mat(a), mat(b), mat(dst)); });
}

int bitwise_xor(const image& a, const image& b, const image& dst) {
    return attempt({a, b, dst}, [&] { cv::bitwise_xor(mat(a), mat(b), mat(dst)); });
}

// OpenCV adds in place, and wants floating-point `sums` with as many channels as `src`. Otherwise
// it throws, and the status is `tic_ipp_failed`.
int accumulate(const image& src, const image& sums) {
    return attempt({src, sums}, [&] { cv::accumulate(mat(src), mat(sums)); });
}

// Pixels whose mask is 0 leave their sums as they were.
int accumulate_masked(const image& src, const image& mask, const image& sums) {
    return attempt({src, mask, sums}, [&] { cv::accumulate(mat(src), mat(sums), mat(mask)); });
}

int accumulate_square(const image& src, const image& sums) {
    return attempt({src, sums}, [&] { cv::accumulateSquare(mat(src), mat(sums)); });
}

int accumulate_product(const image& a, const image& b, const image& sums) {
    return attempt({a, b, sums}, [&] { cv::accumulateProduct(mat(a), mat(b), mat(sums)); });
}

// With the threshold as its own replacement this is a lower limit: for 10, a 7 becomes 10 and a 12
// stays.
int threshold_lt(const image& pixels, float threshold) {
    return threshold_lt_val(pixels, threshold, threshold);
}

int threshold_gt(const image& pixels, float threshold) {
    return threshold_gt_val(pixels, threshold, threshold);
}

int threshold_lt_val(const image& pixels, float threshold, float value) {
    // No value exceeds infinity, so the upper replacement 0 is never written.
    return threshold_lt_val_gt_val(pixels, threshold, value, kInfinity, 0);
}

int threshold_gt_val(const image& pixels, float threshold, float value) {
    return threshold_lt_val_gt_val(pixels, -kInfinity, 0, threshold, value);
}

int threshold_lt_val_gt_val(const image& pixels, float low, float low_value, float high,
                            float high_value) {
    // Put this way round, the test also refuses a NaN among the bounds. Equal bounds are allowed.
    if (!(low <= high)) return tic_ipp_bad_argument;
    // Rows are addressed one by one, since the stride may be longer than the pixels. Just `width`
    // elements are visited in each, which suits images of one channel. The comparison is made in
    // floats even for 8-bit pixels: with a low bound of 9.5, a 9 is replaced and a 10 is kept. A
    // NaN pixel fails both tests and stays.
    const auto replace = [&]<class T>(T below, T above) {
        for (int y = 0; y < pixels.height(); ++y) {
            T* row = reinterpret_cast<T*>(pixels.address(0, y));
            std::transform(row, row + pixels.width(), row, [=](T v) {
                return v < low ? below : v > high ? above : v;
            });
        }
    };
    return attempt({pixels}, [&] {
        if (pixels.pixel_type() == tic_32f) return replace(low_value, high_value);
        // Any type but `tic_32f` is handled as 8 bits. The replacements are rounded and saturated
        // once, before the loop, so 300 is written as 255.
        replace(cv::saturate_cast<u8>(low_value), cv::saturate_cast<u8>(high_value));
    });
}

int compare_constant(const image& src, const pixel& value, const image& dst, int comparison) {
    if (value.is_null) return tic_ipp_null_pointer;
    // The comparison is the index into `ranges` below, so it must be checked first.
    if (comparison < tic_ipp_less || comparison > tic_ipp_greater) return tic_ipp_bad_argument;
    // The 8-bit values for which the comparison holds are a range.
    const cv::Scalar v = scalar(value), one = cv::Scalar::all(1), none = cv::Scalar::all(0),
                     all = cv::Scalar::all(255);
    // In the order of `tic_ipp_comparison`. Both ends of a range belong to it, hence the steps of
    // one: for 100, "less" is 0 ... 99 and "greater" is 101 ... 255. "Less" than 0 gives 0 ... -1,
    // which no pixel meets.
    const std::pair<cv::Scalar, cv::Scalar> ranges[] = {
        {none, v - one}, {none, v}, {v, v}, {v, all}, {v + one, all}};
    return attempt({src, dst}, [&] {
        cv::inRange(mat(src), ranges[comparison].first, ranges[comparison].second, mat(dst));
    });
}

}  // namespace tic_ipp
