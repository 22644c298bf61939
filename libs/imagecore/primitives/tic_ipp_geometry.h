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

}  // namespace tic_ipp
