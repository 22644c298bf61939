/*
 * Declares the implementation that fills in the operations `tip_ops_abstract` leaves pure and
 * inherits its Gaussian kernels, `convolve_x_column` and `inner_product` unchanged. It adds no
 * data members, so callers can work through the one constant object from `instance`.
 */
#pragma once

#include "libs/imagecore/patches/tip_ops_abstract.h"

/// The image operations as loops over rows, which the compiler vectorises.
class tip_ops_simple : public tip_ops_abstract {
public:
    /// The instance that the whole process shares.
    static const tip_ops_abstract& instance();

    // `out` takes the size of `a`; pixels outside `b` are not written.
    void multiply(const short_image& a, const short_image& b, short_image& out, int shift,
                  const tic_rectangle<int>& rect) const override;
    void multiply(const float_image& a, const float_image& b, float_image& out,
                  const tic_rectangle<int>& rect) const override;
    // Sums bytes in 16 bits up to shift 8 and in 32 bits above it, with the same stored bytes.
    tic_rectangle<int> convolve_x(const byte_image& src, byte_image& dst, const int_kernel& kernel,
                                  int shift, const tic_rectangle<int>& rect) const override;
    tic_rectangle<int> convolve_x(const short_image& src, short_image& dst,
                                  const int_kernel& kernel, int shift,
                                  const tic_rectangle<int>& rect) const override;
    tic_rectangle<int> convolve_x(const float_image& src, float_image& dst,
                                  const float_kernel& kernel,
                                  const tic_rectangle<int>& rect) const override;
    // Rows are stored while later rows are still to be read, hence the need for a separate `dst`.
    tic_rectangle<int> convolve_y(const byte_image& src, byte_image& dst, const int_kernel& kernel,
                                  int shift, const tic_rectangle<int>& rect) const override;
    tic_rectangle<int> convolve_y(const short_image& src, short_image& dst,
                                  const int_kernel& kernel, int shift,
                                  const tic_rectangle<int>& rect) const override;
    tic_rectangle<int> convolve_y(const float_image& src, float_image& dst,
                                  const float_kernel& kernel,
                                  const tic_rectangle<int>& rect) const override;
    // Throws std::invalid_argument when `dx` and `dy` differ in size.
    void polar(const float_image& dx, const float_image& dy, float_image& angle,
               float_image& magnitude) const override;
};
