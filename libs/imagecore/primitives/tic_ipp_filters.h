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
/// The same for a part of an image, whose pixels around that part count too. `dst` is as large as
/// `part`.
int min_eigen_val_of_part(const image& src, const tic_rectangle<int>& part, const image& dst,
                          int kernel, int aperture, int window);

/// Smooth with the 5 x 5 binomial filter, mirroring at the border, to half or twice the size.
int pyr_down(const image& src, const image& dst);
int pyr_up(const image& src, const image& dst);

}  // namespace tic_ipp

int tic_ipp_conv_valid_32f_C1R(const float* src1, int step1, tic_ipp_size size1, const float* src2,
                               int step2, tic_ipp_size size2, float* dst, int dst_step);
