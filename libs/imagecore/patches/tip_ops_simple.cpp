/*
 * Multiplies, convolves and converts gradients to polar form with plain loops over rows. The
 * public overloads only choose an axis and a sum type and pass on to the templates above them. A
 * convolution clips its rectangle, shrinks it by the radius along the axis, and then for each row
 * clears a buffer of sums, adds the source row once per tap with `add_tap`, and writes the result
 * with `store_row`. Integer sums are unsigned and wrap, and the cast to the pixel type keeps the
 * low bits.
 */
#include "libs/imagecore/patches/tip_ops_simple.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "libs/imagecore/patches/tip_arithmetic.h"

using namespace tip_detail;

namespace {

enum class axis { x, y };

template <class Pixel>
tic_rectangle<int> bounds(const tic_image<Pixel>& image) {
    return image.empty() ? tic_rectangle<int>()
                         : tic_rectangle<int>(0, 0, image.width(), image.height());
}

template <class Pixel>
void multiply_pixels(const tic_image<Pixel>& a, const tic_image<Pixel>& b, tic_image<Pixel>& out,
                     int shift, const tic_rectangle<int>& rect) {
    using Sum = sum_type<Pixel>;
    check_shift(shift);
    out.resize(a.width(), a.height());
    // `out` takes the size of `a`, but only pixels that `rect`, `a` and `b` share are written, so
    // images of different sizes are never read outside their bounds.
    const tic_rectangle<int> range = tic_rectangle<int>::shared_area(
        rect, tic_rectangle<int>::shared_area(bounds(a), bounds(b)));
    for (int y = range.y0; y < range.y1; ++y) {
        for (int x = range.x0; x < range.x1; ++x) {
            // Negative pixels wrap to large unsigned values and the product is still right modulo
            // 2^32: -3 * 4 gives 2^32 - 12, which `shifted` reads as -12.
            const Sum product = static_cast<Sum>(a(x, y)) * static_cast<Sum>(b(x, y));
            out(x, y) = static_cast<Pixel>(shifted(product, shift));
        }
    }
}

template <class Sum, class Pixel>
void add_tap(std::span<Sum> sums, const Pixel* pixels, std::ptrdiff_t step, Sum tap) {
    // Two 16-bit operands would be promoted to signed int, where a product such as 65535 * 65535
    // overflows. A 32-bit unsigned factor makes the product wrap instead, and the cast below takes
    // its low bits.
    const sum_type<Sum> factor = tap;
    for (std::ptrdiff_t x = 0; x < std::ssize(sums); ++x) {
        sums[x] += static_cast<Sum>(factor * static_cast<Sum>(pixels[x * step]));
    }
}

// Narrowing to the pixel type does not saturate: for bytes, a sum of 0x1234 shifted by 4 is 0x123
// and is stored as 0x23.
template <class Sum, class Pixel>
void store_row(std::span<Sum> sums, Pixel* pixels, std::ptrdiff_t step, int shift) {
    for (std::ptrdiff_t x = 0; x < std::ssize(sums); ++x) {
        pixels[x * step] = static_cast<Pixel>(shifted(sums[x], shift));
    }
}

/// Convolves along `direction`, one tap of a whole row at a time.
template <class Sum, class Pixel, class Tap>
tic_rectangle<int> convolve(axis direction, const tic_image<Pixel>& src, tic_image<Pixel>& dst,
                            const std::vector<Tap>& kernel, int shift,
                            const tic_rectangle<int>& rect) {
    check_shift(shift);
    const int r = kernel_radius(kernel.size());
    const int rx = direction == axis::x ? r : 0;
    const int ry = direction == axis::y ? r : 0;
    // Emptiness is tested before clipping, so a rectangle that lies wholly outside the image is
    // not mistaken for a request for the whole image.
    const tic_rectangle<int> source =
        rect.is_empty() ? bounds(src) : tic_rectangle<int>::shared_area(rect, bounds(src));
    // Only the filtered axis loses r pixels at each end: with r = 2, a source of 10 by 10 gives
    // columns 2 to 7 along x and all ten rows.
    const tic_rectangle<int> range(source.x0 + rx, source.y0 + ry, source.x1 - rx, source.y1 - ry);
    dst.resize(src.width(), src.height());
    // When the kernel is wider than the source, the width can be negative and would become a huge
    // size for `sums`. By now `dst` has its size, and the returned range is empty.
    if (range.width() <= 0) return range;

    const std::ptrdiff_t tap_step = direction == axis::x ? src.x_step() : src.y_step();
    std::vector<Sum> sums(range.width());
    for (int y = range.y0; y < range.y1; ++y) {
        std::ranges::fill(sums, Sum{0});
        for (int tap = 0; tap <= 2 * r; ++tap) {
            // Tap 0 reads r pixels ahead and tap 2r reads r pixels behind, which flips the kernel.
            // The steps count pixels, and `tap_step` is the only thing that tells the two axes
            // apart.
            add_tap<Sum>(sums, &src(range.x0, y) + (r - tap) * tap_step, src.x_step(),
                         static_cast<Sum>(kernel[tap]));
        }
        // A row is stored once its sums are complete, so along x later taps do not read results.
        // Along y the next rows still need this source row, so there `dst` must be separate.
        store_row<Sum>(sums, &dst(range.x0, y), dst.x_step(), shift);
    }
    return range;
}

// With shift 8 the stored byte is bits 8 to 15 of the sum, while shift 9 would need bit 16. A
// negative shift takes the first branch and is rejected by `check_shift`.
tic_rectangle<int> convolve_bytes(axis direction, const ByteImage& src, ByteImage& dst,
                                  const std::vector<int>& kernel, int shift,
                                  const tic_rectangle<int>& rect) {
    // Up to this shift the stored byte comes from the low 16 bits, which go twice as fast.
    return shift <= 8 ? convolve<std::uint16_t>(direction, src, dst, kernel, shift, rect)
                      : convolve<std::uint32_t>(direction, src, dst, kernel, shift, rect);
}

}  // namespace

const tip_ops_abstract& tip_ops_simple::instance() {
    // Built on the first call; the language makes this initialisation happen once even when
    // threads arrive together.
    static const tip_ops_simple ops;
    return ops;
}

void tip_ops_simple::multiply(const short_image& a, const short_image& b, short_image& out,
                              int shift, const tic_rectangle<int>& rect) const {
    multiply_pixels(a, b, out, shift, rect);
}

void tip_ops_simple::multiply(const float_image& a, const float_image& b, float_image& out,
                              const tic_rectangle<int>& rect) const {
    multiply_pixels(a, b, out, 0, rect);
}

tic_rectangle<int> tip_ops_simple::convolve_x(const byte_image& src, byte_image& dst,
                                              const int_kernel& kernel, int shift,
                                              const tic_rectangle<int>& rect) const {
    return convolve_bytes(axis::x, src, dst, kernel, shift, rect);
}

tic_rectangle<int> tip_ops_simple::convolve_x(const short_image& src, short_image& dst,
                                              const int_kernel& kernel, int shift,
                                              const tic_rectangle<int>& rect) const {
    return convolve<std::uint32_t>(axis::x, src, dst, kernel, shift, rect);
}

tic_rectangle<int> tip_ops_simple::convolve_x(const float_image& src, float_image& dst,
                                              const float_kernel& kernel,
                                              const tic_rectangle<int>& rect) const {
    return convolve<float>(axis::x, src, dst, kernel, 0, rect);
}

tic_rectangle<int> tip_ops_simple::convolve_y(const byte_image& src, byte_image& dst,
                                              const int_kernel& kernel, int shift,
                                              const tic_rectangle<int>& rect) const {
    return convolve_bytes(axis::y, src, dst, kernel, shift, rect);
}

tic_rectangle<int> tip_ops_simple::convolve_y(const short_image& src, short_image& dst,
                                              const int_kernel& kernel, int shift,
                                              const tic_rectangle<int>& rect) const {
    return convolve<std::uint32_t>(axis::y, src, dst, kernel, shift, rect);
}

tic_rectangle<int> tip_ops_simple::convolve_y(const float_image& src, float_image& dst,
                                              const float_kernel& kernel,
                                              const tic_rectangle<int>& rect) const {
    return convolve<float>(axis::y, src, dst, kernel, 0, rect);
}

void tip_ops_simple::polar(const float_image& dx, const float_image& dy, float_image& angle,
                           float_image& magnitude) const {
    require(bounds(dx) == bounds(dy), "tip_ops: the gradients differ in size");
    angle.resize(dx.width(), dx.height());
    magnitude.resize(dx.width(), dx.height());
    const tic_rectangle<int> range = bounds(dx);
    for (int y = 0; y < range.y1; ++y) {
        for (int x = 0; x < range.x1; ++x) {
            const float right = dx(x, y);
            // Rows run downwards, so dy changes sign to make angles anticlockwise. With dx = 0 and
            // dy = -2, the angle is pi / 2 and the length 2. Angles lie in -pi..pi.
            const float up = -dy(x, y);
            angle(x, y) = std::atan2(up, right);
            magnitude(x, y) = std::sqrt(right * right + up * up);
        }
    }
}
