/*
 * Binds the pixel operations to callable objects, one for each supported pairing of operation,
 * element type and channel count, each taking a flat list of pointers, steps and sizes. A call
 * wraps every image pointer with region into an image, hands the images to the operation the
 * struct is bound to, and returns its int status unchanged. The structs settle the order of the
 * arguments and which regions share a size; the lists of constants after them only choose the
 * operation and the types. No struct holds data, so nothing is kept between calls, and the
 * constants need no initializer.
 */
#pragma once

#include "libs/imagecore/primitives/tic_ipp_arithmetic.h"
#include "libs/imagecore/primitives/tic_ipp_convert.h"
#include "libs/imagecore/primitives/tic_ipp_copy.h"
#include "libs/imagecore/primitives/tic_ipp_filters.h"
#include "libs/imagecore/primitives/tic_ipp_geometry.h"
#include "libs/imagecore/primitives/tic_ipp_statistics.h"

// A function for each primitive and type of pixel. The library itself calls few of them.

// Their argument lists. Arguments after the region's size go to the operation as they are. `T` and
// `N` are the element type and the elements per pixel.
namespace tic_ipp {

// One source and one destination of equal size. `Operation` is held as a function pointer, so it
// must name a single function, and default arguments of that function do not apply: a call has to
// give them all. `To` and `ToN` follow the source unless they are given, so a change of type or
// channel count must be spelled out.
template <auto Operation, class T, int N = 1, class To = T, int ToN = N>
struct unary {
    // The further arguments have deduced types and are taken by value. An operation that hands
    // back results must therefore take pointers to them, since through a reference it would fill a
    // copy that is lost on return. A null pointer has to be written as nullptr: a plain 0 arrives
    // as an int and no longer converts to a pointer.
    int operator()(const T* src, int src_step, To* dst, int dst_step, tic_ipp_size size,
                   auto... more) const {
        return Operation(region<N>(src, src_step, size), region<ToN>(dst, dst_step, size), more...);
    }
};

// Gives the operation two images over the same memory, so it fits only operations that can
// overwrite their own source. dilate3x3 and erode3x3 can, because they work from a copy.
template <auto Operation, class T, int N = 1>
struct unary_in_place {
    // One pointer and one step stand for both images, and the type and channel count cannot
    // change.
    int operator()(T* src_dst, int step, tic_ipp_size size, auto... more) const {
        return unary<Operation, T, N>()(src_dst, step, src_dst, step, size, more...);
    }
};

// Two sources of the same element type `T` and one destination, all of one size. There is no
// separate channel count for the destination; only its element type may differ.
template <auto Operation, class T, int N = 1, class To = T>
struct binary {
    int operator()(const T* src1, int step1, const T* src2, int step2, To* dst, int dst_step,
                   tic_ipp_size size, auto... more) const {
        return Operation(region<N>(src1, step1, size), region<N>(src2, step2, size),
                         region<N>(dst, dst_step, size), more...);
    }
};

/// The destination is also the second source.
template <auto Operation, class T, int N = 1>
struct binary_in_place {
    // The separate source becomes the first operand and the image to be changed the second. The
    // order matters for operations such as subtract and divide, where swapping the operands
    // changes the result.
    int operator()(const T* src, int src_step, T* src_dst, int step, tic_ipp_size size,
                   auto... more) const {
        // `src_dst` goes in twice, once as the second source and once as the destination, with the
        // same step both times.
        return binary<Operation, T, N>()(src, src_step, src_dst, step, src_dst, step, size,
                                         more...);
    }
};

/// One image, which is read or, if `T` is not const, changed.
template <auto Operation, class T, int N = 1>
struct single {
    // The constness of `T` passes through to region, so a measuring operation is bound with a
    // const type and accepts read-only pixels, while one that changes pixels needs a plain type.
    // Results of a measurement leave through pointers among the further arguments.
    int operator()(T* data, int step, tic_ipp_size size, auto... more) const {
        return Operation(region<N>(data, step, size), more...);
    }
};

/// A value for each channel, given as a number if there is one and else as an array.
template <class T, int N>
using pixel_argument = std::conditional_t<N == 1, T, const T*>;

// An operation that changes one image with a constant. The constant comes first in the call,
// before the image, and no further arguments are accepted.
template <auto Operation, class T, int N = 1>
struct with_constant {
    // With N = 1 a call passes a number, and with N = 3 a pointer to the channel values. The
    // pointer carries no length, so the compiler cannot notice an array that is too short.
    int operator()(pixel_argument<T, N> value, T* data, int step, tic_ipp_size size) const {
        return Operation(pixel(value), region<N>(data, step, size));
    }
};

// Three images of one channel each go in and one interleaved image comes out. `N` is the channel
// count of the destination alone; the number of planes is fixed at three by the call below.
template <auto Operation, class T, int N>
struct from_planes {
    // As a parameter, `src[N]` is only a pointer to pointers, so its length is not checked. All
    // planes share one step and one size.
    int operator()(const T* const src[N], int src_step, T* dst, int dst_step,
                   tic_ipp_size size) const {
        // The array itself has to be tested here, because the lambda reads its elements before the
        // operation sees any image. The pointers inside it are passed on untested.
        if (!src) return tic_ipp_null_pointer;
        const auto plane = [&](int i) { return region<1>(src[i], src_step, size); };
        return Operation(plane(0), plane(1), plane(2), region<N>(dst, dst_step, size));
    }
};

// Source and destination have sizes of their own here. A source of 4 x 3 put at top 1 and left 1
// of a destination of 6 x 5 leaves a frame one pixel wide on every side, as 6 - 1 - 4 = 1 and 5 -
// 1 - 3 = 1.
template <class T, int N = 1>
struct bordered_copy {
    // The right and bottom borders are not arguments: they are whatever the destination's size
    // leaves over after `left`, `top` and the source.
    int operator()(const T* src, int src_step, tic_ipp_size src_size, T* dst, int dst_step,
                   tic_ipp_size dst_size, int top, int left, pixel_argument<T, N> value) const {
        return copy_const_border(region<N>(src, src_step, src_size),
                                 region<N>(dst, dst_step, dst_size), top, left, value);
    }
};

// Compares pixels with a constant. The destination has one 8-bit channel whatever `N` is, so a
// three-channel source still gives a single value for each pixel.
template <class T, int N = 1>
struct constant_comparison {
    // The constant stands between the source and the destination, unlike in with_constant, and the
    // kind of comparison comes last.
    int operator()(const T* src, int src_step, pixel_argument<T, N> value, u8* dst, int dst_step,
                   tic_ipp_size size, int comparison) const {
        return compare_constant(region<N>(src, src_step, size), value,
                                region<1>(dst, dst_step, size), comparison);
    }
};

/// The destination has half the source's size, rounded up.
template <class T, int N = 1>
struct reduction {
    int operator()(const T* src, int src_step, T* dst, int dst_step, tic_ipp_size src_size) const {
        // A source of 5 x 4 gives (5 + 1) / 2 = 3 by (4 + 1) / 2 = 2. This is the size that
        // OpenCV's pyrDown produces by default, and pyr_down gives it no other, so the rounding
        // must stay as it is.
        const tic_ipp_size half((src_size.width + 1) / 2, (src_size.height + 1) / 2);
        return pyr_down(region<N>(src, src_step, src_size), region<N>(dst, dst_step, half));
    }
};

// The destination has twice the source's size in both directions, and the caller must have
// allocated that much.
template <class T, int N = 1>
struct expansion {
    int operator()(const T* src, int src_step, T* dst, int dst_step, tic_ipp_size src_size) const {
        // Going down and up again does not restore an odd size: a width of 5 becomes 3 and then 6.
        const tic_ipp_size twice(2 * src_size.width, 2 * src_size.height);
        return pyr_up(region<N>(src, src_step, src_size), region<N>(dst, dst_step, twice));
    }
};

// Reads a rectangle of the source and fills a destination with a size of its own. The source
// region still covers the whole image, and the rectangle goes to the operation separately, so its
// position counts from the image's first pixel.
template <auto Operation, class T, int N = 1>
struct resizing {
    // The source's size comes before its step here, the reverse of the order in unary and binary.
    int operator()(const T* src, tic_ipp_size src_size, int src_step, tic_ipp_rect src_rect, T* dst,
                   int dst_step, tic_ipp_size dst_size, auto... more) const {
        return Operation(region<N>(src, src_step, src_size), src_rect,
                         region<N>(dst, dst_step, dst_size), more...);
    }
};

/// `dst` is the first pixel of an image that holds `dst_rect`.
template <auto Operation, class T, int N = 1>
struct warping {
    // The caller gives no size for the destination image, only the rectangle to fill, and the
    // memory behind `dst` must reach to that rectangle's far corner.
    int operator()(const T* src, tic_ipp_size src_size, int src_step, tic_ipp_rect src_rect, T* dst,
                   int dst_step, tic_ipp_rect dst_rect, auto... more) const {
        // The far corner serves as the size, counted from `dst` and not from the rectangle. A
        // rectangle at (10, 20) that is 30 wide and 40 high thus needs an image of 40 x 60.
        const tic_rectangle<int> reach = corners_of(dst_rect);
        return Operation(region<N>(src, src_step, src_size), src_rect,
                         region<N>(dst, dst_step, {reach.x1, reach.y1}), dst_rect, more...);
    }
};

// The four structs from here on share the function norm and differ only in which optional images
// they give it. A null second image means the norm of the first alone, and a null mask means that
// all pixels count.
template <norm_kind Kind, class T>
struct norm_of {
    int operator()(const T* src, int step, tic_ipp_size size, double* value) const {
        return norm(Kind, region<1>(src, step, size), nullptr, nullptr, value);
    }
};

// The mask has the size of the image but a step of its own.
template <norm_kind Kind, class T>
struct masked_norm_of {
    int operator()(const T* src, int step, const u8* mask, int mask_step, tic_ipp_size size,
                   double* value) const {
        // norm takes the optional images by pointer, so they need names. They live until the call
        // has returned.
        const image selection = region<1>(mask, mask_step, size);
        return norm(Kind, region<1>(src, step, size), nullptr, &selection, value);
    }
};

// Takes a second image, so that norm measures a pair. The order of `src1` and `src2` is kept.
template <norm_kind Kind, class T>
struct distance_of {
    int operator()(const T* src1, int step1, const T* src2, int step2, tic_ipp_size size,
                   double* value) const {
        const image second = region<1>(src2, step2, size);
        return norm(Kind, region<1>(src1, step1, size), &second, nullptr, value);
    }
};

// Combines the two optional images of norm: a second source and a mask, both of the first source's
// size.
template <norm_kind Kind, class T>
struct masked_distance_of {
    int operator()(const T* src1, int step1, const T* src2, int step2, const u8* mask,
                   int mask_step, tic_ipp_size size, double* value) const {
        const image second = region<1>(src2, step2, size);
        const image selection = region<1>(mask, mask_step, size);
        return norm(Kind, region<1>(src1, step1, size), &second, &selection, value);
    }
};

}  // namespace tic_ipp

// Setting, copying and rearranging
inline constexpr tic_ipp::with_constant<tic_ipp::set, std::uint8_t> tic_ipp_set_8u_C1R;
// With three channels the value is an array, so a call reads tic_ipp_set_8u_C3R(values, data,
// step, size), whereas the C1R forms take a plain number in its place.
inline constexpr tic_ipp::with_constant<tic_ipp::set, std::uint8_t, 3> tic_ipp_set_8u_C3R;
inline constexpr tic_ipp::with_constant<tic_ipp::set, std::uint16_t> tic_ipp_set_16u_C1R;
inline constexpr tic_ipp::with_constant<tic_ipp::set, std::uint16_t, 3> tic_ipp_set_16u_C3R;
inline constexpr tic_ipp::with_constant<tic_ipp::set, std::int16_t> tic_ipp_set_16s_C1R;
inline constexpr tic_ipp::with_constant<tic_ipp::set, std::int16_t, 3> tic_ipp_set_16s_C3R;
inline constexpr tic_ipp::with_constant<tic_ipp::set, float> tic_ipp_set_32f_C1R;
inline constexpr tic_ipp::with_constant<tic_ipp::set, float, 3> tic_ipp_set_32f_C3R;
// The offset, slope and axis follow the size. An offset of 10 and a slope of 2 along axis 0 give
// 10, 12, 14 and so on in every row.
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
// The mask and its step come after the size, as further arguments of unary. In the masked norms
// they come before it.
inline constexpr tic_ipp::unary<tic_ipp::copy_masked, std::uint8_t> tic_ipp_copy_8u_C1MR;
inline constexpr tic_ipp::unary<tic_ipp::copy_masked, std::uint8_t, 3> tic_ipp_copy_8u_C3MR;
inline constexpr tic_ipp::bordered_copy<std::uint8_t> tic_ipp_copy_const_border_8u_C1R;
inline constexpr tic_ipp::bordered_copy<std::uint8_t, 3> tic_ipp_copy_const_border_8u_C3R;
// dx and dy follow the size. The size is that of the destination, so the extra column or row that
// an offset above 0 reads lies outside it, and the caller must own that memory.
inline constexpr tic_ipp::unary<tic_ipp::copy_subpix, std::uint8_t> tic_ipp_copy_subpix_8u_C1R;
// A float destination can hold the fractions: halfway between 10 and 11 it has room for 10.5.
inline constexpr tic_ipp::unary<tic_ipp::copy_subpix, std::uint8_t, 1, float>
    tic_ipp_copy_subpix_8u32f_C1R;
inline constexpr tic_ipp::unary<tic_ipp::copy_subpix, float> tic_ipp_copy_subpix_32f_C1R;
// P3 in a name stands for an array of three plane pointers, which from_planes unpacks.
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

// The order has an entry for each destination channel. {2, 1, 0} exchanges the first and third
// channels and keeps the middle one.
inline constexpr tic_ipp::unary<tic_ipp::swap_channels, std::uint8_t, 3>
    tic_ipp_swap_channels_8u_C3R;
inline constexpr tic_ipp::unary_in_place<tic_ipp::swap_channels, std::uint8_t, 3>
    tic_ipp_swap_channels_8u_C3IR;
inline constexpr tic_ipp::unary_in_place<tic_ipp::swap_channels, std::uint8_t, 4>
    tic_ipp_swap_channels_8u_C4IR;
// Three entries are enough, as the destination has three channels. A source channel that no entry
// names is dropped, which is how {2, 1, 0} removes the fourth.
inline constexpr tic_ipp::unary<tic_ipp::swap_channels, std::uint8_t, 4, std::uint8_t, 3>
    tic_ipp_swap_channels_8u_C4C3R;
// This needs four entries and then the value. {2, 1, 0, 3} with 255 reverses the three colours and
// sets the fourth channel to 255; with 4 in the last place that channel keeps what the destination
// held.
inline constexpr tic_ipp::unary<tic_ipp::swap_and_add_channel, std::uint8_t, 3, std::uint8_t, 4>
    tic_ipp_swap_channels_8u_C3C4R;

// Pixel by pixel
inline constexpr tic_ipp::with_constant<tic_ipp::add_constant, float> tic_ipp_add_c_32f_C1IR;
// The constant comes first and the image is changed in place, so these calls have one pointer to
// pixels only.
inline constexpr tic_ipp::with_constant<tic_ipp::multiply_by_constant, float>
    tic_ipp_mul_c_32f_C1IR;
// Takes an array with a factor for each channel.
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
// The integer sums are bound to add_scaled and not to add, and what it needs beyond the images
// follows the size. The float sums have no such argument.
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
// The call is (src, src_step, src_dst, step, size), with `src` as the first operand of the
// subtraction.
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
// As with the subtraction, `src` is the first operand and the image that gets overwritten the
// second.
inline constexpr tic_ipp::binary_in_place<tic_ipp::divide, float> tic_ipp_div_32f_C1IR;
inline constexpr tic_ipp::binary<tic_ipp::bitwise_and, std::uint8_t> tic_ipp_and_8u_C1R;
inline constexpr tic_ipp::binary<tic_ipp::bitwise_or, std::uint8_t> tic_ipp_or_8u_C1R;
inline constexpr tic_ipp::binary<tic_ipp::bitwise_xor, std::uint8_t> tic_ipp_xor_8u_C1R;

// The accumulators use the forms with a separate destination although their names have an I: the
// image that is added to is `dst`, and the pixels to add have their own pointer and step.
inline constexpr tic_ipp::unary<tic_ipp::accumulate, std::uint8_t, 1, float> tic_ipp_add_8u32f_C1IR;
// The mask travels as the second source of binary. That works because both sources of binary have
// one type and these pixels are 8-bit like the mask.
inline constexpr tic_ipp::binary<tic_ipp::accumulate_masked, std::uint8_t, 1, float>
    tic_ipp_add_8u32f_C1IMR;
inline constexpr tic_ipp::unary<tic_ipp::accumulate_square, std::uint8_t, 1, float>
    tic_ipp_add_square_8u32f_C1IR;
inline constexpr tic_ipp::unary<tic_ipp::accumulate_square, float> tic_ipp_add_square_32f_C1IR;
// Two sources and the accumulator, all of one size.
inline constexpr tic_ipp::binary<tic_ipp::accumulate_product, std::uint8_t, 1, float>
    tic_ipp_add_product_8u32f_C1IR;
inline constexpr tic_ipp::binary<tic_ipp::accumulate_product, float> tic_ipp_add_product_32f_C1IR;

// The limits, and for the val forms the replacement values, follow the size as further arguments.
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
// The source has three channels and the constant is an array, but the result has one channel.
inline constexpr tic_ipp::constant_comparison<std::uint8_t, 3> tic_ipp_compare_c_8u_C3R;

// Types and colour spaces
inline constexpr tic_ipp::unary<tic_ipp::convert, std::uint8_t, 1, float> tic_ipp_convert_8u32f_C1R;
inline constexpr tic_ipp::unary<tic_ipp::convert, std::uint8_t, 3, float> tic_ipp_convert_8u32f_C3R;
inline constexpr tic_ipp::unary<tic_ipp::convert, std::uint16_t, 1, float>
    tic_ipp_convert_16u32f_C1R;
inline constexpr tic_ipp::unary<tic_ipp::convert, float, 1, std::uint16_t>
    tic_ipp_convert_32f16u_C1R;
inline constexpr tic_ipp::unary<tic_ipp::convert, std::uint8_t, 1, std::int16_t>
    tic_ipp_convert_8u16s_C1R;
inline constexpr tic_ipp::unary<tic_ipp::convert, std::uint8_t, 3, std::int16_t>
    tic_ipp_convert_8u16s_C3R;
inline constexpr tic_ipp::unary<tic_ipp::convert, std::int16_t, 1, std::uint8_t>
    tic_ipp_convert_16s8u_C1R;
inline constexpr tic_ipp::unary<tic_ipp::convert, std::int16_t, 3, std::uint8_t>
    tic_ipp_convert_16s8u_C3R;
// The conversion from float to 8 bits is bound to truncate, although its name follows the pattern
// of the others, which are bound to convert. The one from float to 16 bits above uses convert.
inline constexpr tic_ipp::unary<tic_ipp::truncate, float, 1, std::uint8_t>
    tic_ipp_convert_32f8u_C1R;
inline constexpr tic_ipp::unary<tic_ipp::truncate, float, 3, std::uint8_t>
    tic_ipp_convert_32f8u_C3R;
inline constexpr tic_ipp::unary<tic_ipp::scale, std::uint8_t, 1, float> tic_ipp_scale_8u32f_C1R;
inline constexpr tic_ipp::unary<tic_ipp::scale, std::uint8_t, 3, float> tic_ipp_scale_8u32f_C3R;
inline constexpr tic_ipp::unary<tic_ipp::scale, float, 1, std::uint8_t> tic_ipp_scale_32f8u_C1R;
inline constexpr tic_ipp::unary<tic_ipp::scale, float, 3, std::uint8_t> tic_ipp_scale_32f8u_C3R;
inline constexpr tic_ipp::unary<tic_ipp::duplicate, std::uint8_t, 1, std::uint8_t, 3>
    tic_ipp_dup_8u_C1C3R;

// The destination's single channel has to be stated, as it would otherwise default to the three of
// the source.
inline constexpr tic_ipp::unary<tic_ipp::rgb_to_gray, std::uint8_t, 3, std::uint8_t, 1>
    tic_ipp_rgb_to_gray_8u_C3C1R;
// The pixels are four elements apart here, so a three-channel form would step wrongly through such
// an image.
inline constexpr tic_ipp::unary<tic_ipp::rgb_to_gray, std::uint8_t, 4, std::uint8_t, 1>
    tic_ipp_rgb_to_gray_8u_AC4C1R;
inline constexpr tic_ipp::unary<tic_ipp::rgb_to_gray, float, 3, float, 1>
    tic_ipp_rgb_to_gray_32f_C3C1R;
inline constexpr tic_ipp::unary<tic_ipp::rgb_to_gray, float, 4, float, 1>
    tic_ipp_rgb_to_gray_32f_AC4C1R;
inline constexpr tic_ipp::unary<tic_ipp::rgb_to_hsv, std::uint8_t, 3> tic_ipp_rgb_to_hsv_8u_C3R;
inline constexpr tic_ipp::unary<tic_ipp::hsv_to_rgb, std::uint8_t, 3> tic_ipp_hsv_to_rgb_8u_C3R;
// All three planes get the full size and the same step, so planes stored at half resolution have
// to be enlarged first.
inline constexpr tic_ipp::from_planes<tic_ipp::yuv_to_rgb, std::uint8_t, 3>
    tic_ipp_yuv_to_rgb_8u_P3C3R;

// Neighbourhoods
inline constexpr tic_ipp::unary<tic_ipp::dilate3x3, std::uint8_t> tic_ipp_dilate3x3_8u_C1R;
// The 3 x 3 dilations and erosions read one pixel beyond the region on every side, so the region
// must lie inside a larger image by at least that much.
inline constexpr tic_ipp::unary<tic_ipp::dilate3x3, std::uint8_t, 3> tic_ipp_dilate3x3_8u_C3R;
inline constexpr tic_ipp::unary_in_place<tic_ipp::dilate3x3, std::uint8_t>
    tic_ipp_dilate3x3_8u_C1IR;
inline constexpr tic_ipp::unary_in_place<tic_ipp::dilate3x3, std::uint8_t, 3>
    tic_ipp_dilate3x3_8u_C3IR;
inline constexpr tic_ipp::unary_in_place<tic_ipp::dilate3x3, float> tic_ipp_dilate3x3_32f_C1IR;
inline constexpr tic_ipp::unary<tic_ipp::erode3x3, std::uint8_t> tic_ipp_erode3x3_8u_C1R;
inline constexpr tic_ipp::unary<tic_ipp::erode3x3, std::uint8_t, 3> tic_ipp_erode3x3_8u_C3R;
inline constexpr tic_ipp::unary_in_place<tic_ipp::erode3x3, std::uint8_t> tic_ipp_erode3x3_8u_C1IR;
inline constexpr tic_ipp::unary_in_place<tic_ipp::erode3x3, std::uint8_t, 3>
    tic_ipp_erode3x3_8u_C3IR;
inline constexpr tic_ipp::unary_in_place<tic_ipp::erode3x3, float> tic_ipp_erode3x3_32f_C1IR;

inline constexpr tic_ipp::unary<tic_ipp::sobel_vert, std::uint8_t, 1, std::int16_t>
    tic_ipp_filter_sobel_vert_8u16s_C1R;
inline constexpr tic_ipp::unary<tic_ipp::sobel_vert, float> tic_ipp_filter_sobel_vert_32f_C1R;
inline constexpr tic_ipp::unary<tic_ipp::sobel_horiz, std::uint8_t, 1, std::int16_t>
    tic_ipp_filter_sobel_horiz_8u16s_C1R;
inline constexpr tic_ipp::unary<tic_ipp::sobel_horiz, float> tic_ipp_filter_sobel_horiz_32f_C1R;
// The kernel, aperture and window follow the size. No pixels outside the region are needed.
inline constexpr tic_ipp::unary<tic_ipp::min_eigen_val, std::uint8_t, 1, float>
    tic_ipp_min_eigen_val_8u32f_C1R;
inline constexpr tic_ipp::unary<tic_ipp::min_eigen_val, float> tic_ipp_min_eigen_val_32f_C1R;
// The one size in the call is the source's. The destination's follows from it.
inline constexpr tic_ipp::reduction<std::uint8_t> tic_ipp_pyr_down_gauss5x5_8u_C1R;
inline constexpr tic_ipp::reduction<std::uint8_t, 3> tic_ipp_pyr_down_gauss5x5_8u_C3R;
inline constexpr tic_ipp::reduction<float> tic_ipp_pyr_down_gauss5x5_32f_C1R;
inline constexpr tic_ipp::reduction<float, 3> tic_ipp_pyr_down_gauss5x5_32f_C3R;
inline constexpr tic_ipp::expansion<std::uint8_t> tic_ipp_pyr_up_gauss5x5_8u_C1R;
inline constexpr tic_ipp::expansion<std::uint8_t, 3> tic_ipp_pyr_up_gauss5x5_8u_C3R;
inline constexpr tic_ipp::expansion<float> tic_ipp_pyr_up_gauss5x5_32f_C1R;
inline constexpr tic_ipp::expansion<float, 3> tic_ipp_pyr_up_gauss5x5_32f_C3R;

// Resampling
inline constexpr tic_ipp::resizing<tic_ipp::resize, std::uint8_t> tic_ipp_resize_8u_C1R;
inline constexpr tic_ipp::resizing<tic_ipp::resize, std::uint8_t, 3> tic_ipp_resize_8u_C3R;
inline constexpr tic_ipp::resizing<tic_ipp::resize, float> tic_ipp_resize_32f_C1R;
inline constexpr tic_ipp::resizing<tic_ipp::resize_center, std::uint8_t>
    tic_ipp_resize_center_8u_C1R;
inline constexpr tic_ipp::resizing<tic_ipp::resize_center, std::uint8_t, 3>
    tic_ipp_resize_center_8u_C3R;
inline constexpr tic_ipp::resizing<tic_ipp::resize_center, float> tic_ipp_resize_center_32f_C1R;
// The destination rectangle stands where the resize calls have a size.
inline constexpr tic_ipp::warping<tic_ipp::rotate, std::uint8_t> tic_ipp_rotate_8u_C1R;
inline constexpr tic_ipp::warping<tic_ipp::rotate, std::uint8_t, 3> tic_ipp_rotate_8u_C3R;
inline constexpr tic_ipp::warping<tic_ipp::rotate, float> tic_ipp_rotate_32f_C1R;
inline constexpr tic_ipp::warping<tic_ipp::warp_affine, std::uint8_t> tic_ipp_warp_affine_8u_C1R;
inline constexpr tic_ipp::warping<tic_ipp::warp_affine, std::uint8_t, 3> tic_ipp_warp_affine_8u_C3R;
inline constexpr tic_ipp::warping<tic_ipp::warp_affine, float> tic_ipp_warp_affine_32f_C1R;
inline constexpr tic_ipp::warping<tic_ipp::warp_perspective, std::uint8_t>
    tic_ipp_warp_perspective_8u_C1R;
inline constexpr tic_ipp::warping<tic_ipp::warp_perspective, std::uint8_t, 3>
    tic_ipp_warp_perspective_8u_C3R;
inline constexpr tic_ipp::warping<tic_ipp::warp_perspective, float>
    tic_ipp_warp_perspective_32f_C1R;
inline constexpr tic_ipp::warping<tic_ipp::warp_perspective, std::uint16_t>
    tic_ipp_warp_perspective_16u_C1R;

// Measuring
inline constexpr tic_ipp::single<tic_ipp::sum, const std::uint8_t> tic_ipp_sum_8u_C1R;
inline constexpr tic_ipp::single<tic_ipp::sum, const float> tic_ipp_sum_32f_C1R;
inline constexpr tic_ipp::single<tic_ipp::mean, const std::uint8_t> tic_ipp_mean_8u_C1R;
inline constexpr tic_ipp::single<tic_ipp::mean, const std::uint8_t, 3> tic_ipp_mean_8u_C3R;
// min_index and max_index are templates, so the element type appears twice and both must agree.
inline constexpr tic_ipp::single<tic_ipp::min_index<std::uint8_t>, const std::uint8_t>
    tic_ipp_min_indx_8u_C1R;
inline constexpr tic_ipp::single<tic_ipp::min_index<float>, const float> tic_ipp_min_indx_32f_C1R;
inline constexpr tic_ipp::single<tic_ipp::max_index<std::uint8_t>, const std::uint8_t>
    tic_ipp_max_indx_8u_C1R;
inline constexpr tic_ipp::single<tic_ipp::max_index<float>, const float> tic_ipp_max_indx_32f_C1R;
inline constexpr tic_ipp::single<tic_ipp::histogram_even, const std::uint8_t>
    tic_ipp_histogram_even_8u_C1R;
// Three channels use histograms_even, a different function from the one for a single channel.
inline constexpr tic_ipp::single<tic_ipp::histograms_even, const std::uint8_t, 3>
    tic_ipp_histogram_even_8u_C3R;

inline constexpr tic_ipp::norm_of<tic_ipp::l2, std::uint8_t> tic_ipp_norm_l2_8u_C1R;
inline constexpr tic_ipp::norm_of<tic_ipp::l2, float> tic_ipp_norm_l2_32f_C1R;
// The call is (src, step, mask, mask_step, size, value).
inline constexpr tic_ipp::masked_norm_of<tic_ipp::l2, std::uint8_t> tic_ipp_norm_l2_8u_C1MR;
inline constexpr tic_ipp::masked_norm_of<tic_ipp::l2, float> tic_ipp_norm_l2_32f_C1MR;

inline constexpr tic_ipp::distance_of<tic_ipp::l1, std::uint8_t> tic_ipp_norm_diff_l1_8u_C1R;
inline constexpr tic_ipp::distance_of<tic_ipp::l1, float> tic_ipp_norm_diff_l1_32f_C1R;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::l1, std::uint8_t>
    tic_ipp_norm_diff_l1_8u_C1MR;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::l1, float> tic_ipp_norm_diff_l1_32f_C1MR;
inline constexpr tic_ipp::distance_of<tic_ipp::l2, std::uint8_t> tic_ipp_norm_diff_l2_8u_C1R;
inline constexpr tic_ipp::distance_of<tic_ipp::l2, float> tic_ipp_norm_diff_l2_32f_C1R;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::l2, std::uint8_t>
    tic_ipp_norm_diff_l2_8u_C1MR;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::l2, float> tic_ipp_norm_diff_l2_32f_C1MR;

// The relative kinds take the same arguments as the plain distances; only the constant given to
// norm differs.
inline constexpr tic_ipp::distance_of<tic_ipp::relative_l1, std::uint8_t>
    tic_ipp_norm_rel_l1_8u_C1R;
inline constexpr tic_ipp::distance_of<tic_ipp::relative_l1, float> tic_ipp_norm_rel_l1_32f_C1R;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::relative_l1, std::uint8_t>
    tic_ipp_norm_rel_l1_8u_C1MR;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::relative_l1, float>
    tic_ipp_norm_rel_l1_32f_C1MR;
inline constexpr tic_ipp::distance_of<tic_ipp::relative_l2, std::uint8_t>
    tic_ipp_norm_rel_l2_8u_C1R;
inline constexpr tic_ipp::distance_of<tic_ipp::relative_l2, float> tic_ipp_norm_rel_l2_32f_C1R;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::relative_l2, std::uint8_t>
    tic_ipp_norm_rel_l2_8u_C1MR;
inline constexpr tic_ipp::masked_distance_of<tic_ipp::relative_l2, float>
    tic_ipp_norm_rel_l2_32f_C1MR;
