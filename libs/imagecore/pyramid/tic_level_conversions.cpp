/*
 * Moves rectangles, points and homographies between pyramid levels with one multiplier, the size
 * factor raised to the difference of the levels. The dyadic functions fix that factor at one half.
 * Coordinates are scaled about the origin, with no half-pixel offset.
 */
#include "libs/imagecore/pyramid/tic_level_conversions.h"

#include <cmath>

#include "libs/imagecore/tic_truncate.h"

namespace {

constexpr double kDyadic = 0.5;

double scale(double factor, int from, int to) {
    // A factor of 0.5 gives 0.25 from level 0 to 2, and 4 from level 2 to 0.
    return std::pow(factor, static_cast<double>(to) - from);
}

}  // namespace

tic_rectangle<double> tic_scale_pyramid_convert_rect(double factor, int from,
                                                     const tic_rectangle<double>& rect, int to) {
    const double s = scale(factor, from, to);
    return tic_rectangle<double>::from_corners(rect.x0 * s, rect.y0 * s, rect.x1 * s, rect.y1 * s);
}

tic_rectangle<int> tic_scale_pyramid_convert_rect(double factor, int from,
                                                  const tic_rectangle<int>& rect, int to) {
    const double s = scale(factor, from, to);
    // Corners are rounded one by one, so equal widths may part: at half size, 0 and 3 become 0 and
    // 2, but 1 and 4 become 1 and 2.
    const auto rounded = [&](int value) { return tic_truncate(value * s + 0.5); };
    return {rounded(rect.x0), rounded(rect.y0), rounded(rect.x1), rounded(rect.y1)};
}

tnl_matrix_3x3 tic_scale_pyramid_convert_homography(double factor, int from,
                                                    const tnl_matrix_3x3& H, int to) {
    const double s = scale(factor, from, to);
    tnl_matrix_3x3 converted = H;
    // Equals S * H * S^-1 with S = diag(s, s, 1): a shift of 8 pixels on level 0 is 2 on level 2,
    // while the upper left block stays.
    converted.topRightCorner<2, 1>() *= s;
    converted.bottomLeftCorner<1, 2>() /= s;
    return converted;
}

tnl_vector_2 tic_dyadic_pyramid_convert_point(int from, double x, double y, int to) {
    return tnl_vector_2(x, y) * scale(kDyadic, from, to);
}

tic_rectangle<int> tic_dyadic_pyramid_convert_rect(int from, const tic_rectangle<int>& rect,
                                                   int to) {
    return tic_scale_pyramid_convert_rect(kDyadic, from, rect, to);
}

tic_rectangle<double> tic_dyadic_pyramid_convert_rect_d(int from, const tic_rectangle<double>& rect,
                                                        int to) {
    const double s = scale(kDyadic, from, to);
    return {rect.x0 * s, rect.y0 * s, rect.x1 * s, rect.y1 * s};
}

tnl_matrix_3x3 tic_dyadic_pyramid_convert_homography(int from, const tnl_matrix_3x3& H, int to) {
    return tic_scale_pyramid_convert_homography(kDyadic, from, H, to);
}

tic_rectangle<int> tic_dyadic_pyramid_covering_rect(const tic_rectangle<double>& rect, int level) {
    // Stays in doubles until the end: an edge at 1 falls on 0.5 at level 1, which rounding to the
    // nearest would move inwards to 1.
    return tic_rectangle_outer(tic_dyadic_pyramid_convert_rect_d(0, rect, level));
}
