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

template <class T, int N = 1>
struct constant_comparison {
    int operator()(const T* src, int src_step, pixel_argument<T, N> value, u8* dst, int dst_step,
                   tic_ipp_size size, int comparison) const {
        return compare_constant(region<N>(src, src_step, size), value,
                                region<1>(dst, dst_step, size), comparison);
    }
};

}  // namespace tic_ipp

inline constexpr tic_ipp::with_constant<tic_ipp::add_constant, float> tic_ipp_add_c_32f_C1IR;
inline constexpr tic_ipp::with_constant<tic_ipp::multiply_by_constant, float>
    tic_ipp_mul_c_32f_C1IR;
inline constexpr tic_ipp::with_constant<tic_ipp::multiply_by_constant, float, 3>
    tic_ipp_mul_c_32f_C3IR;
inline constexpr tic_ipp::with_constant<tic_ipp::divide_by_constant, float> tic_ipp_div_c_32f_C1IR;
inline constexpr tic_ipp::unary<tic_ipp::square, float> tic_ipp_sqr_32f_C1R;
inline constexpr tic_ipp::unary_in_place<tic_ipp::square, float> tic_ipp_sqr_32f_C1IR;
inline constexpr tic_ipp::unary_in_place<tic_ipp::square_root, float> tic_ipp_sqrt_32f_C1IR;

inline constexpr tic_ipp::binary<tic_ipp::add, float> tic_ipp_add_32f_C1R;
inline constexpr tic_ipp::binary<tic_ipp::add, float, 3> tic_ipp_add_32f_C3R;
inline constexpr tic_ipp::binary_in_place<tic_ipp::add, float> tic_ipp_add_32f_C1IR;
inline constexpr tic_ipp::binary_in_place<tic_ipp::add, float, 3> tic_ipp_add_32f_C3IR;
inline constexpr tic_ipp::binary<tic_ipp::add_scaled, std::uint8_t> tic_ipp_add_8u_C1RSfs;
inline constexpr tic_ipp::binary<tic_ipp::add_scaled, std::uint8_t, 3> tic_ipp_add_8u_C3RSfs;
inline constexpr tic_ipp::binary<tic_ipp::add_scaled, std::int16_t> tic_ipp_add_16s_C1RSfs;
inline constexpr tic_ipp::binary<tic_ipp::add_scaled, std::int16_t, 3> tic_ipp_add_16s_C3RSfs;
inline constexpr tic_ipp::binary_in_place<tic_ipp::add_scaled, std::uint8_t> tic_ipp_add_8u_C1IRSfs;
inline constexpr tic_ipp::binary_in_place<tic_ipp::add_scaled, std::uint8_t, 3>
    tic_ipp_add_8u_C3IRSfs;
inline constexpr tic_ipp::binary_in_place<tic_ipp::add_scaled, std::int16_t>
    tic_ipp_add_16s_C1IRSfs;
inline constexpr tic_ipp::binary_in_place<tic_ipp::add_scaled, std::int16_t, 3>
    tic_ipp_add_16s_C3IRSfs;

inline constexpr tic_ipp::binary<tic_ipp::subtract, float> tic_ipp_sub_32f_C1R;
inline constexpr tic_ipp::binary<tic_ipp::subtract, float, 3> tic_ipp_sub_32f_C3R;
inline constexpr tic_ipp::binary_in_place<tic_ipp::subtract, float> tic_ipp_sub_32f_C1IR;
inline constexpr tic_ipp::binary_in_place<tic_ipp::subtract, float, 3> tic_ipp_sub_32f_C3IR;
inline constexpr tic_ipp::binary<tic_ipp::subtract_scaled, std::uint8_t> tic_ipp_sub_8u_C1RSfs;
inline constexpr tic_ipp::binary<tic_ipp::subtract_scaled, std::uint8_t, 3> tic_ipp_sub_8u_C3RSfs;
inline constexpr tic_ipp::binary<tic_ipp::subtract_scaled, std::int16_t> tic_ipp_sub_16s_C1RSfs;
inline constexpr tic_ipp::binary<tic_ipp::subtract_scaled, std::int16_t, 3> tic_ipp_sub_16s_C3RSfs;
inline constexpr tic_ipp::binary_in_place<tic_ipp::subtract_scaled, std::uint8_t>
    tic_ipp_sub_8u_C1IRSfs;
inline constexpr tic_ipp::binary_in_place<tic_ipp::subtract_scaled, std::uint8_t, 3>
    tic_ipp_sub_8u_C3IRSfs;
inline constexpr tic_ipp::binary_in_place<tic_ipp::subtract_scaled, std::int16_t>
    tic_ipp_sub_16s_C1IRSfs;
inline constexpr tic_ipp::binary_in_place<tic_ipp::subtract_scaled, std::int16_t, 3>
    tic_ipp_sub_16s_C3IRSfs;

inline constexpr tic_ipp::binary<tic_ipp::multiply, float> tic_ipp_mul_32f_C1R;
inline constexpr tic_ipp::binary<tic_ipp::multiply, float, 3> tic_ipp_mul_32f_C3R;
inline constexpr tic_ipp::binary_in_place<tic_ipp::multiply, float> tic_ipp_mul_32f_C1IR;
inline constexpr tic_ipp::binary<tic_ipp::divide, float> tic_ipp_div_32f_C1R;
inline constexpr tic_ipp::binary<tic_ipp::divide, float, 3> tic_ipp_div_32f_C3R;
inline constexpr tic_ipp::binary_in_place<tic_ipp::divide, float> tic_ipp_div_32f_C1IR;
inline constexpr tic_ipp::binary<tic_ipp::bitwise_and, std::uint8_t> tic_ipp_and_8u_C1R;
inline constexpr tic_ipp::binary<tic_ipp::bitwise_or, std::uint8_t> tic_ipp_or_8u_C1R;
inline constexpr tic_ipp::binary<tic_ipp::bitwise_xor, std::uint8_t> tic_ipp_xor_8u_C1R;

inline constexpr tic_ipp::unary<tic_ipp::accumulate, std::uint8_t, 1, float> tic_ipp_add_8u32f_C1IR;
inline constexpr tic_ipp::binary<tic_ipp::accumulate_masked, std::uint8_t, 1, float>
    tic_ipp_add_8u32f_C1IMR;
inline constexpr tic_ipp::unary<tic_ipp::accumulate_square, std::uint8_t, 1, float>
    tic_ipp_add_square_8u32f_C1IR;
inline constexpr tic_ipp::unary<tic_ipp::accumulate_square, float> tic_ipp_add_square_32f_C1IR;
inline constexpr tic_ipp::binary<tic_ipp::accumulate_product, std::uint8_t, 1, float>
    tic_ipp_add_product_8u32f_C1IR;
inline constexpr tic_ipp::binary<tic_ipp::accumulate_product, float> tic_ipp_add_product_32f_C1IR;

inline constexpr tic_ipp::single<tic_ipp::threshold_lt, std::uint8_t> tic_ipp_threshold_lt_8u_C1IR;
inline constexpr tic_ipp::single<tic_ipp::threshold_lt, float> tic_ipp_threshold_lt_32f_C1IR;
inline constexpr tic_ipp::single<tic_ipp::threshold_gt, std::uint8_t> tic_ipp_threshold_gt_8u_C1IR;
inline constexpr tic_ipp::single<tic_ipp::threshold_gt, float> tic_ipp_threshold_gt_32f_C1IR;
inline constexpr tic_ipp::single<tic_ipp::threshold_lt_val, std::uint8_t>
    tic_ipp_threshold_lt_val_8u_C1IR;
inline constexpr tic_ipp::single<tic_ipp::threshold_lt_val, float>
    tic_ipp_threshold_lt_val_32f_C1IR;
inline constexpr tic_ipp::single<tic_ipp::threshold_gt_val, std::uint8_t>
    tic_ipp_threshold_gt_val_8u_C1IR;
inline constexpr tic_ipp::single<tic_ipp::threshold_gt_val, float>
    tic_ipp_threshold_gt_val_32f_C1IR;
inline constexpr tic_ipp::single<tic_ipp::threshold_lt_val_gt_val, std::uint8_t>
    tic_ipp_threshold_lt_val_gt_val_8u_C1IR;
inline constexpr tic_ipp::single<tic_ipp::threshold_lt_val_gt_val, float>
    tic_ipp_threshold_lt_val_gt_val_32f_C1IR;
inline constexpr tic_ipp::constant_comparison<std::uint8_t> tic_ipp_compare_c_8u_C1R;
inline constexpr tic_ipp::constant_comparison<std::uint8_t, 3> tic_ipp_compare_c_8u_C3R;
