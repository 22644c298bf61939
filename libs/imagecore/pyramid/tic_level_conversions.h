#pragma once

#include "libs/imagecore/tic_rectangle.h"
#include "libs/numerics/tnl_matrix.h"

// Express what is given in the pixels of level `from` in those of level `to`. Integer corners are
// rounded by adding 0.5 and truncating. Rectangles come back valid.

/// `factor` is the size of a level over that of the one before it.
tic_rectangle<double> tic_scale_pyramid_convert_rect(double factor, int from,
                                                     const tic_rectangle<double>& rect, int to);
tic_rectangle<int> tic_scale_pyramid_convert_rect(double factor, int from,
                                                  const tic_rectangle<int>& rect, int to);
tnl_matrix_3x3 tic_scale_pyramid_convert_homography(double factor, int from,
                                                    const tnl_matrix_3x3& H, int to);

tnl_vector_2 tic_dyadic_pyramid_convert_point(int from, double x, double y, int to);
tic_rectangle<int> tic_dyadic_pyramid_convert_rect(int from, const tic_rectangle<int>& rect,
                                                   int to);
tic_rectangle<double> tic_dyadic_pyramid_convert_rect_d(int from, const tic_rectangle<double>& rect,
                                                        int to);
tnl_matrix_3x3 tic_dyadic_pyramid_convert_homography(int from, const tnl_matrix_3x3& H, int to);

/// The pixels of `level` that cover a rectangle of level 0.
tic_rectangle<int> tic_dyadic_pyramid_covering_rect(const tic_rectangle<double>& rect, int level);
