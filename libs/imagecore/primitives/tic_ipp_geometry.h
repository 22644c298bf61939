#pragma once

#include "libs/imagecore/primitives/tic_ipp.h"
#include "libs/imagecore/warp/Warp.h"

// The primitives that resample. They take a flag of `tic_ipp_interpolation`, leave alone what does
// not come from the source's rectangle, and throw `tic_ipp_exception` in place of a negative
// status.
namespace tic_ipp {

/// Refuses a rectangle that is empty or leaves its image.
int checked_warp(const image& src, const tic_rectangle<int>& src_rect, const image& dst,
                 const tic_rectangle<int>& dst_rect, const imagecore::Projection& projection,
                 int interpolation, imagecore::Edge edge = imagecore::Edge::Centres);

/// The rectangle; inverted, and so inside no image, if its far corner overflows.
tic_rectangle<int> corners_of(const tic_ipp_rect& rect);

/// Scales the source's rectangle, with its corner at the destination's.
int resize(const image& src, const tic_ipp_rect& rect, const image& dst, double x_factor,
           double y_factor, int interpolation);
/// Scales the source, with the given position at the destination's centre.
int resize_center(const image& src, const tic_ipp_rect& rect, const image& dst, double x_factor,
                  double y_factor, double x_center, double y_center, int interpolation);

/// Turns about (0, 0), anticlockwise on a screen, and then shifts.
int rotate(const image& src, const tic_ipp_rect& src_rect, const image& dst,
           const tic_ipp_rect& dst_rect, double degrees, double x_shift, double y_shift,
           int interpolation);
/// The coefficients map source to destination.
int warp_affine(const image& src, const tic_ipp_rect& src_rect, const image& dst,
                const tic_ipp_rect& dst_rect, const double coefficients[2][3], int interpolation);
int warp_perspective(const image& src, const tic_ipp_rect& src_rect, const image& dst,
                     const tic_ipp_rect& dst_rect, const double coefficients[3][3],
                     int interpolation);

template <auto Operation, class T, int N = 1>
struct resizing {
    int operator()(const T* src, tic_ipp_size src_size, int src_step, tic_ipp_rect src_rect, T* dst,
                   int dst_step, tic_ipp_size dst_size, auto... more) const {
        return Operation(region<N>(src, src_step, src_size), src_rect,
                         region<N>(dst, dst_step, dst_size), more...);
    }
};

/// `dst` is the first pixel of an image that holds `dst_rect`.
template <auto Operation, class T, int N = 1>
struct warping {
    int operator()(const T* src, tic_ipp_size src_size, int src_step, tic_ipp_rect src_rect, T* dst,
                   int dst_step, tic_ipp_rect dst_rect, auto... more) const {
        const tic_rectangle<int> reach = corners_of(dst_rect);
        return Operation(region<N>(src, src_step, src_size), src_rect,
                         region<N>(dst, dst_step, {reach.x1, reach.y1}), dst_rect, more...);
    }
};

}  // namespace tic_ipp

inline constexpr tic_ipp::resizing<tic_ipp::resize, std::uint8_t> tic_ipp_resize_8u_C1R;
inline constexpr tic_ipp::resizing<tic_ipp::resize, std::uint8_t, 3> tic_ipp_resize_8u_C3R;
inline constexpr tic_ipp::resizing<tic_ipp::resize, float> tic_ipp_resize_32f_C1R;
inline constexpr tic_ipp::resizing<tic_ipp::resize_center, std::uint8_t>
    tic_ipp_resize_center_8u_C1R;
inline constexpr tic_ipp::resizing<tic_ipp::resize_center, std::uint8_t, 3>
    tic_ipp_resize_center_8u_C3R;
inline constexpr tic_ipp::resizing<tic_ipp::resize_center, float> tic_ipp_resize_center_32f_C1R;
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
