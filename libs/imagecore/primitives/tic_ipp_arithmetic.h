#pragma once

#include "libs/imagecore/primitives/tic_ipp.h"

enum tic_ipp_comparison : int {
    tic_ipp_less,
    tic_ipp_less_or_equal,
    tic_ipp_equal,
    tic_ipp_greater_or_equal,
    tic_ipp_greater
};

// The primitives that compute pixel by pixel.
namespace tic_ipp {

int add_constant(const pixel& value, const image& pixels);
int multiply_by_constant(const pixel& value, const image& pixels);
/// Refuses 0.
int divide_by_constant(const pixel& value, const image& pixels);
int square(const image& src, const image& dst);
int square_root(const image& src, const image& dst);

int add(const image& a, const image& b, const image& dst);
/// b - a, and b / a.
int subtract(const image& a, const image& b, const image& dst);
int divide(const image& a, const image& b, const image& dst);
int multiply(const image& a, const image& b, const image& dst);
/// The result times 2^-scale_factor, rounded half to even and saturated.
int add_scaled(const image& a, const image& b, const image& dst, int scale_factor);
int subtract_scaled(const image& a, const image& b, const image& dst, int scale_factor);

int bitwise_and(const image& a, const image& b, const image& dst);
int bitwise_or(const image& a, const image& b, const image& dst);
int bitwise_xor(const image& a, const image& b, const image& dst);

int accumulate(const image& src, const image& sums);
int accumulate_masked(const image& src, const image& mask, const image& sums);
int accumulate_square(const image& src, const image& sums);
int accumulate_product(const image& a, const image& b, const image& sums);

/// Replace what is below or above a threshold by a value or, where there is none, by the threshold.
int threshold_lt(const image& pixels, float threshold);
int threshold_gt(const image& pixels, float threshold);
int threshold_lt_val(const image& pixels, float threshold, float value);
int threshold_gt_val(const image& pixels, float threshold, float value);
int threshold_lt_val_gt_val(const image& pixels, float low, float low_value, float high,
                            float high_value);

/// 255 where the `tic_ipp_comparison` with `value` holds for every channel, and 0 elsewhere.
int compare_constant(const image& src, const pixel& value, const image& dst, int comparison);

}  // namespace tic_ipp
