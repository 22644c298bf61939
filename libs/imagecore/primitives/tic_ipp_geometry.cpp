/*
 * Builds a source-to-destination matrix for each kind of resampling and hands it to
 * `imagecore::warp` through `checked_warp`. Rectangles given by position and size become corner
 * pairs in `corners_of`, both resizes share `scale_and_shift`, and the affine form is widened into
 * the perspective one. Both windows are checked before any pixel is resampled.
 */
#include "libs/imagecore/primitives/tic_ipp_geometry.h"

#include <limits>

namespace tic_ipp {
namespace {

// `BadImage` leaves the switch and ends in the step status, as would a value outside the
// enumeration.
int status_of(imagecore::WarpResult result) {
    switch (result) {
        case imagecore::WarpResult::Done: return tic_ipp_ok;
        case imagecore::WarpResult::BadInterpolation: return tic_ipp_bad_interpolation;
        case imagecore::WarpResult::SingularTransform: return tic_ipp_bad_coefficients;
        case imagecore::WarpResult::BadImage: break;
    }
    return tic_ipp_bad_step;
}

// The size test comes before containment, so a rectangle that `corners_of` inverted on overflow is
// refused as a bad size.
void check_window(const image& pixels, const tic_rectangle<int>& rect) {
    if (!pixels.address(0, 0)) tic_ipp_check(tic_ipp_null_pointer);
    if (rect.x1 <= rect.x0 || rect.y1 <= rect.y0) tic_ipp_check(tic_ipp_bad_size);
    if (!pixels.bounds().contains(rect)) tic_ipp_check(tic_ipp_bad_rectangle);
}

int scale_and_shift(const image& src, const tic_ipp_rect& rect, const image& dst, double x_factor,
                    double y_factor, double x_shift, double y_shift, int interpolation) {
    // The negated form refuses NaN factors along with zero and negative ones.
    if (!(x_factor > 0 && y_factor > 0)) tic_ipp_check(tic_ipp_bad_argument);
    return checked_warp(src, corners_of(rect), dst, dst.bounds(),
                        imagecore::resizeProjection(x_factor, y_factor, x_shift, y_shift),
                        interpolation, imagecore::Edge::Sides);
}

}  // namespace

int checked_warp(const image& src, const tic_rectangle<int>& src_rect, const image& dst,
                 const tic_rectangle<int>& dst_rect, const imagecore::Projection& projection,
                 int interpolation, imagecore::Edge edge) {
    check_window(src, src_rect);
    check_window(dst, dst_rect);
    const imagecore::WarpOptions options{static_cast<imagecore::Interpolation>(interpolation),
                                         edge};
    return tic_ipp_check(
        status_of(imagecore::warp(dst, dst_rect, src, src_rect, projection, options)));
}

tic_rectangle<int> corners_of(const tic_ipp_rect& rect) {
    // Added in 64 bits, where two ints cannot overflow. From 2147483000 with length 1000 the sum
    // is 2147484000, above the largest int, so the end becomes -1 and lies before the start.
    const auto end = [](std::int64_t start, int length) {
        const std::int64_t sum = start + length;
        return sum < 0 || sum > std::numeric_limits<int>::max() ? -1 : static_cast<int>(sum);
    };
    return {rect.x, rect.y, end(rect.x, rect.width), end(rect.y, rect.height)};
}

// The shift cancels the scaled corner: factor 2 and `rect.x` 10 give -20, so source x 10 lands on
// 0.
int resize(const image& src, const tic_ipp_rect& rect, const image& dst, double x_factor,
           double y_factor, int interpolation) {
    return scale_and_shift(src, rect, dst, x_factor, y_factor, -x_factor * rect.x,
                           -y_factor * rect.y, interpolation);
}

// With a destination 100 wide, factor 2 and centre 30, the shift is 50 - 60 = -10, which takes 30
// to 50.
int resize_center(const image& src, const tic_ipp_rect& rect, const image& dst, double x_factor,
                  double y_factor, double x_center, double y_center, int interpolation) {
    return scale_and_shift(src, rect, dst, x_factor, y_factor,
                           dst.width() * 0.5 - x_factor * x_center,
                           dst.height() * 0.5 - y_factor * y_center, interpolation);
}

int rotate(const image& src, const tic_ipp_rect& src_rect, const image& dst,
           const tic_ipp_rect& dst_rect, double degrees, double x_shift, double y_shift,
           int interpolation) {
    return checked_warp(src, corners_of(src_rect), dst, corners_of(dst_rect),
                        imagecore::rotationProjection(degrees, x_shift, y_shift), interpolation);
}

int warp_affine(const image& src, const tic_ipp_rect& src_rect, const image& dst,
                const tic_ipp_rect& dst_rect, const double c[2][3], int interpolation) {
    if (!c) tic_ipp_check(tic_ipp_null_pointer);
    // The last row keeps the perspective divisor at 1.
    const double whole[3][3] = {
        {c[0][0], c[0][1], c[0][2]}, {c[1][0], c[1][1], c[1][2]}, {0, 0, 1}};
    return warp_perspective(src, src_rect, dst, dst_rect, whole, interpolation);
}

int warp_perspective(const image& src, const tic_ipp_rect& src_rect, const image& dst,
                     const tic_ipp_rect& dst_rect, const double coefficients[3][3],
                     int interpolation) {
    if (!coefficients) tic_ipp_check(tic_ipp_null_pointer);
    imagecore::Projection projection;
    // The projection holds its nine coefficients row by row, so row 1 starts at element 3.
    for (int row = 0; row < 3; ++row) std::copy_n(coefficients[row], 3, &projection[3 * row]);
    return checked_warp(src, corners_of(src_rect), dst, corners_of(dst_rect), projection,
                        interpolation);
}

}  // namespace tic_ipp
