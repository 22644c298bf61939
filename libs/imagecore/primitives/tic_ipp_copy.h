#pragma once

#include "libs/imagecore/primitives/tic_ipp.h"

// The primitives that set, copy and rearrange pixels.
namespace tic_ipp {

int set(const pixel& value, const image& dst);
/// offset + slope * x along axis 0, or y along axis 1.
int image_ramp(const image& dst, float offset, float slope, int axis);

int copy(const image& src, const image& dst);
/// Where the mask is not 0.
int copy_masked(const image& src, const image& dst, const u8* mask, int mask_step);
/// Puts `src` at (left, top) of `dst`, and `value` around it.
int copy_const_border(const image& src, const image& dst, int top, int left, const pixel& value);
/// Interpolates at (x + dx, y + dy), with both in 0 ... 1. An offset above 0 reads one more column
/// or row.
int copy_subpix(const image& src, const image& dst, float dx, float dy);
/// About the horizontal axis (0), the vertical one (1) or both (2).
int mirror(const image& src, const image& dst, int axis);

/// Channel c of `dst` becomes channel order[c] of `src`.
int swap_channels(const image& src, const image& dst, const int* order);
/// The same into four channels: 3 in the order stands for `value`, and more for no change.
int swap_and_add_channel(const image& src, const image& dst, const int* order, u8 value);
int merge_planes(const image& first, const image& second, const image& third, const image& dst);
int split_planes(const image& src, const image& first, const image& second, const image& third);

template <auto Operation, class T, int N>
struct from_planes {
    int operator()(const T* const src[N], int src_step, T* dst, int dst_step,
                   tic_ipp_size size) const {
        if (!src) return tic_ipp_null_pointer;
        const auto plane = [&](int i) { return region<1>(src[i], src_step, size); };
        return Operation(plane(0), plane(1), plane(2), region<N>(dst, dst_step, size));
    }
};

template <class T, int N = 1>
struct bordered_copy {
    int operator()(const T* src, int src_step, tic_ipp_size src_size, T* dst, int dst_step,
                   tic_ipp_size dst_size, int top, int left, pixel_argument<T, N> value) const {
        return copy_const_border(region<N>(src, src_step, src_size),
                                 region<N>(dst, dst_step, dst_size), top, left, value);
    }
};

}  // namespace tic_ipp

inline constexpr tic_ipp::with_constant<tic_ipp::set, std::uint8_t> tic_ipp_set_8u_C1R;
inline constexpr tic_ipp::with_constant<tic_ipp::set, std::uint8_t, 3> tic_ipp_set_8u_C3R;
inline constexpr tic_ipp::with_constant<tic_ipp::set, std::uint16_t> tic_ipp_set_16u_C1R;
inline constexpr tic_ipp::with_constant<tic_ipp::set, std::uint16_t, 3> tic_ipp_set_16u_C3R;
inline constexpr tic_ipp::with_constant<tic_ipp::set, std::int16_t> tic_ipp_set_16s_C1R;
inline constexpr tic_ipp::with_constant<tic_ipp::set, std::int16_t, 3> tic_ipp_set_16s_C3R;
inline constexpr tic_ipp::with_constant<tic_ipp::set, float> tic_ipp_set_32f_C1R;
inline constexpr tic_ipp::with_constant<tic_ipp::set, float, 3> tic_ipp_set_32f_C3R;
inline constexpr tic_ipp::single<tic_ipp::image_ramp, std::uint8_t> tic_ipp_image_ramp_8u_C1R;
inline constexpr tic_ipp::single<tic_ipp::image_ramp, float> tic_ipp_image_ramp_32f_C1R;

inline constexpr tic_ipp::unary<tic_ipp::copy, std::uint8_t> tic_ipp_copy_8u_C1R;
inline constexpr tic_ipp::unary<tic_ipp::copy, std::uint8_t, 3> tic_ipp_copy_8u_C3R;
inline constexpr tic_ipp::unary<tic_ipp::copy, std::uint8_t, 4> tic_ipp_copy_8u_C4R;
inline constexpr tic_ipp::unary<tic_ipp::copy, std::uint16_t> tic_ipp_copy_16u_C1R;
inline constexpr tic_ipp::unary<tic_ipp::copy, std::uint16_t, 3> tic_ipp_copy_16u_C3R;
inline constexpr tic_ipp::unary<tic_ipp::copy, std::int16_t> tic_ipp_copy_16s_C1R;
inline constexpr tic_ipp::unary<tic_ipp::copy, std::int16_t, 3> tic_ipp_copy_16s_C3R;
inline constexpr tic_ipp::unary<tic_ipp::copy, std::int32_t> tic_ipp_copy_32s_C1R;
inline constexpr tic_ipp::unary<tic_ipp::copy, float> tic_ipp_copy_32f_C1R;
inline constexpr tic_ipp::unary<tic_ipp::copy, float, 3> tic_ipp_copy_32f_C3R;
inline constexpr tic_ipp::unary<tic_ipp::copy, float, 4> tic_ipp_copy_32f_C4R;
inline constexpr tic_ipp::unary<tic_ipp::copy_masked, std::uint8_t> tic_ipp_copy_8u_C1MR;
inline constexpr tic_ipp::unary<tic_ipp::copy_masked, std::uint8_t, 3> tic_ipp_copy_8u_C3MR;
inline constexpr tic_ipp::bordered_copy<std::uint8_t> tic_ipp_copy_const_border_8u_C1R;
inline constexpr tic_ipp::bordered_copy<std::uint8_t, 3> tic_ipp_copy_const_border_8u_C3R;
inline constexpr tic_ipp::unary<tic_ipp::copy_subpix, std::uint8_t> tic_ipp_copy_subpix_8u_C1R;
inline constexpr tic_ipp::unary<tic_ipp::copy_subpix, std::uint8_t, 1, float>
    tic_ipp_copy_subpix_8u32f_C1R;
inline constexpr tic_ipp::unary<tic_ipp::copy_subpix, float> tic_ipp_copy_subpix_32f_C1R;
inline constexpr tic_ipp::from_planes<tic_ipp::merge_planes, std::uint8_t, 3> tic_ipp_copy_8u_P3C3R;
inline constexpr tic_ipp::from_planes<tic_ipp::merge_planes, float, 3> tic_ipp_copy_32f_P3C3R;

inline constexpr tic_ipp::unary<tic_ipp::mirror, std::uint8_t> tic_ipp_mirror_8u_C1R;
inline constexpr tic_ipp::unary<tic_ipp::mirror, std::uint8_t, 3> tic_ipp_mirror_8u_C3R;
inline constexpr tic_ipp::unary<tic_ipp::mirror, std::uint8_t, 4> tic_ipp_mirror_8u_C4R;
inline constexpr tic_ipp::unary<tic_ipp::mirror, std::uint16_t> tic_ipp_mirror_16u_C1R;
inline constexpr tic_ipp::unary<tic_ipp::mirror, float> tic_ipp_mirror_32f_C1R;
inline constexpr tic_ipp::unary_in_place<tic_ipp::mirror, std::uint8_t> tic_ipp_mirror_8u_C1IR;
inline constexpr tic_ipp::unary_in_place<tic_ipp::mirror, std::uint8_t, 3> tic_ipp_mirror_8u_C3IR;
inline constexpr tic_ipp::unary_in_place<tic_ipp::mirror, std::uint8_t, 4> tic_ipp_mirror_8u_C4IR;
inline constexpr tic_ipp::unary_in_place<tic_ipp::mirror, std::uint16_t> tic_ipp_mirror_16u_C1IR;
inline constexpr tic_ipp::unary_in_place<tic_ipp::mirror, float> tic_ipp_mirror_32f_C1IR;

inline constexpr tic_ipp::unary<tic_ipp::swap_channels, std::uint8_t, 3>
    tic_ipp_swap_channels_8u_C3R;
inline constexpr tic_ipp::unary_in_place<tic_ipp::swap_channels, std::uint8_t, 3>
    tic_ipp_swap_channels_8u_C3IR;
inline constexpr tic_ipp::unary_in_place<tic_ipp::swap_channels, std::uint8_t, 4>
    tic_ipp_swap_channels_8u_C4IR;
inline constexpr tic_ipp::unary<tic_ipp::swap_channels, std::uint8_t, 4, std::uint8_t, 3>
    tic_ipp_swap_channels_8u_C4C3R;
inline constexpr tic_ipp::unary<tic_ipp::swap_and_add_channel, std::uint8_t, 3, std::uint8_t, 4>
    tic_ipp_swap_channels_8u_C3C4R;
