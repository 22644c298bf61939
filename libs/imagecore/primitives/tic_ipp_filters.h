#pragma once

#include "libs/imagecore/primitives/tic_ipp.h"

enum tic_ipp_kernel : int { tic_ipp_kernel_sobel, tic_ipp_kernel_scharr };

// The primitives that look at a pixel's neighbours.
namespace tic_ipp {

// The 3 x 3 filters read one pixel beyond their region on every side.

int dilate3x3(const image& src, const image& dst);
int erode3x3(const image& src, const image& dst);
/// Derivatives of the given orders, with x to the right and y downwards, times `factor`.
int sobel(const image& src, const image& dst, int x_order, int y_order, double factor = 1);
/// The response to vertical edges, left minus right, and to horizontal ones, lower minus upper.
inline int sobel_vert(const image& src, const image& dst) {
    return sobel(src, dst, 1, 0, -1);
}
inline int sobel_horiz(const image& src, const image& dst) {
    return sobel(src, dst, 0, 1);
}

// The others stay inside their region.

/// Convolves where the smaller of the two lies wholly inside the larger.
int conv_valid(const image& a, const image& b, const image& dst);

/// The smaller eigenvalue of the gradients' covariance, for intensities of 0 ... 255. The kernel is
/// a `tic_ipp_kernel`; the aperture and the averaging window are 3 or 5.
int min_eigen_val(const image& src, const image& dst, int kernel, int aperture, int window);

/// Smooth with the 5 x 5 binomial filter, mirroring at the border, to half or twice the size.
int pyr_down(const image& src, const image& dst);
int pyr_up(const image& src, const image& dst);

/// The destination has half the source's size, rounded up.
template <class T, int N = 1>
struct reduction {
    int operator()(const T* src, int src_step, T* dst, int dst_step, tic_ipp_size src_size) const {
        const tic_ipp_size half((src_size.width + 1) / 2, (src_size.height + 1) / 2);
        return pyr_down(region<N>(src, src_step, src_size), region<N>(dst, dst_step, half));
    }
};

template <class T, int N = 1>
struct expansion {
    int operator()(const T* src, int src_step, T* dst, int dst_step, tic_ipp_size src_size) const {
        const tic_ipp_size twice(2 * src_size.width, 2 * src_size.height);
        return pyr_up(region<N>(src, src_step, src_size), region<N>(dst, dst_step, twice));
    }
};

}  // namespace tic_ipp

inline constexpr tic_ipp::unary<tic_ipp::dilate3x3, std::uint8_t> tic_ipp_dilate3x3_8u_C1R;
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
inline constexpr tic_ipp::unary<tic_ipp::min_eigen_val, std::uint8_t, 1, float>
    tic_ipp_min_eigen_val_8u32f_C1R;
inline constexpr tic_ipp::unary<tic_ipp::min_eigen_val, float> tic_ipp_min_eigen_val_32f_C1R;
int tic_ipp_conv_valid_32f_C1R(const float* src1, int step1, tic_ipp_size size1, const float* src2,
                               int step2, tic_ipp_size size2, float* dst, int dst_step);

inline constexpr tic_ipp::reduction<std::uint8_t> tic_ipp_pyr_down_gauss5x5_8u_C1R;
inline constexpr tic_ipp::reduction<std::uint8_t, 3> tic_ipp_pyr_down_gauss5x5_8u_C3R;
inline constexpr tic_ipp::reduction<float> tic_ipp_pyr_down_gauss5x5_32f_C1R;
inline constexpr tic_ipp::reduction<float, 3> tic_ipp_pyr_down_gauss5x5_32f_C3R;
inline constexpr tic_ipp::expansion<std::uint8_t> tic_ipp_pyr_up_gauss5x5_8u_C1R;
inline constexpr tic_ipp::expansion<std::uint8_t, 3> tic_ipp_pyr_up_gauss5x5_8u_C3R;
inline constexpr tic_ipp::expansion<float> tic_ipp_pyr_up_gauss5x5_32f_C1R;
inline constexpr tic_ipp::expansion<float, 3> tic_ipp_pyr_up_gauss5x5_32f_C3R;
