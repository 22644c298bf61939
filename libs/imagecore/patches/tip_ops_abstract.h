#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "libs/imagecore/tic_image.h"
#include "libs/imagecore/tic_rectangle.h"

using tip_rectangle = tic_rectangle<int>;

/// "tip_rectangle [x0..x1) [y0..y1)", for messages.
std::string tip_to_string(const tic_rectangle<int>& rect);

/// Low-level operations on grey images. They keep no state, so threads may share
/// one instance.
///
/// Outputs are sized like the input, and pixels outside the rectangle are left alone. Integer forms
/// work in 32 bits, shift right by `shift` (0 to 31) and keep the low bits without saturating.
/// Rectangles are clipped to the image. A kernel has 2r + 1 taps; other kernels or shifts throw
/// std::invalid_argument.
class tip_ops_abstract {
public:
    using byte_image = tic_image<std::uint8_t>;
    using short_image = tic_image<std::int16_t>;
    using float_image = tic_image<float>;
    using int_kernel = std::vector<int>;
    using float_kernel = std::vector<float>;

    virtual ~tip_ops_abstract() = default;

    /// Pixel by pixel; an empty rectangle writes nothing.
    virtual void multiply(const short_image& a, const short_image& b, short_image& out, int shift,
                          const tic_rectangle<int>& rect) const = 0;
    virtual void multiply(const float_image& a, const float_image& b, float_image& out,
                          const tic_rectangle<int>& rect) const = 0;

    /// Convolves the rows of `rect`, or of the whole image when it is empty. Returns the pixels
    /// written: r fewer on the left and on the right.
    virtual tic_rectangle<int> convolve_x(const byte_image& src, byte_image& dst,
                                          const int_kernel& kernel, int shift,
                                          const tic_rectangle<int>& rect) const = 0;
    virtual tic_rectangle<int> convolve_x(const short_image& src, short_image& dst,
                                          const int_kernel& kernel, int shift,
                                          const tic_rectangle<int>& rect) const = 0;
    virtual tic_rectangle<int> convolve_x(const float_image& src, float_image& dst,
                                          const float_kernel& kernel,
                                          const tic_rectangle<int>& rect) const = 0;

    /// The same for columns. `dst` must not share its pixels with `src`.
    virtual tic_rectangle<int> convolve_y(const byte_image& src, byte_image& dst,
                                          const int_kernel& kernel, int shift,
                                          const tic_rectangle<int>& rect) const = 0;
    virtual tic_rectangle<int> convolve_y(const short_image& src, short_image& dst,
                                          const int_kernel& kernel, int shift,
                                          const tic_rectangle<int>& rect) const = 0;
    virtual tic_rectangle<int> convolve_y(const float_image& src, float_image& dst,
                                          const float_kernel& kernel,
                                          const tic_rectangle<int>& rect) const = 0;

    /// Turns gradients into lengths and angles, in radians anticlockwise as seen on a screen.
    virtual void polar(const float_image& dx, const float_image& dy, float_image& angle,
                       float_image& magnitude) const = 0;

    /// The Gaussian density averaged over each tap, not normalised to sum to 1. Integer taps are
    /// scaled by 2^bits and truncated.
    virtual void gaussian_kernel(int_kernel& kernel, float sigma, int bits, int r) const;
    virtual void gaussian_kernel(float_kernel& kernel, float sigma, int r) const;

    /// Its second derivative, shifted so that the float taps sum to 0.
    virtual void gaussian_second_derivative_kernel(int_kernel& kernel, float sigma, int bits,
                                                   int r) const;
    virtual void gaussian_second_derivative_kernel(float_kernel& kernel, float sigma, int r) const;

    /// What `convolve_x` gives at (x, y - r) ... (x, y + r). Its `inner_product` with a vertical
    /// kernel is a separable filter's response at one pixel. Throws std::invalid_argument when
    /// the window leaves the image.
    virtual void convolve_x_column(int x, int y, const short_image& image, const int_kernel& kernel,
                                   std::vector<int>& column, int shift) const;
    virtual void convolve_x_column(int x, int y, const float_image& image,
                                   const float_kernel& kernel, std::vector<float>& column) const;

    /// Over the length of `u`; `v` must not be shorter.
    virtual int inner_product(const std::vector<int>& u, const std::vector<int>& v,
                              int shift) const;
    virtual float inner_product(const std::vector<float>& u, const std::vector<float>& v) const;
};
