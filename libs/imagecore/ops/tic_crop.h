#pragma once

#include "libs/imagecore/tic_image.h"

/// Copies a rectangle into `dst`, which is resized only if its size differs. A rectangle that
/// leaves the source fails a check, and nothing is copied.
void tic_crop(const tic_image_base& src, int src_x0, int src_y0, int w, int h, tic_image_base& dst);

/// The same into a new image, which is empty after a failed check.
template <class T, int planes>
tic_image<T, planes> tic_crop(const tic_image<T, planes>& src, int src_x0, int src_y0, int w,
                              int h) {
    tic_image<T, planes> dst;
    tic_crop(src, src_x0, src_y0, w, h, dst);
    return dst;
}

/// Copies the part of a rectangle that lies inside both images, so that (x, y) lands on (dx, dy).
/// Throws `tic_exception` when their pixels differ in type.
void tic_copy_rect_clipped(const tic_image_base& src, int x, int y, int w, int h,
                           tic_image_base& dst, int dx, int dy);

/// Sets every pixel outside [x0, x1) x [y0, y1) to 0.
void tic_clear_border(tic_image_base& image, int x0, int y0, int x1, int y1);
