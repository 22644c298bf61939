#pragma once

#include "libs/imagecore/primitives/tic_ipp.h"
#include "libs/imagecore/primitives/tic_ipp_copy.h"

// The primitives that change the type or the colour space of pixels. Integer results saturate.
namespace tic_ipp {

/// Rounds to the nearest value.
int convert(const image& src, const image& dst);
/// Floats to 8 bits, towards zero.
int truncate(const image& src, const image& dst);
/// Between the 8-bit levels 0 ... 255 and the floats `low` ... `high`.
int scale(const image& src, const image& dst, float low, float high);
int duplicate(const image& grey, const image& dst);

int rgb_to_gray(const image& src, const image& dst);
/// The hue's circle takes all 256 levels.
int rgb_to_hsv(const image& src, const image& dst);
int hsv_to_rgb(const image& src, const image& dst);
int yuv_to_rgb(const image& y, const image& u, const image& v, const image& dst);

}  // namespace tic_ipp

int tic_ipp_rgb_to_yuv_8u_C3P3R(const std::uint8_t* src, int src_step, std::uint8_t* const dst[3],
                                int dst_step, tic_ipp_size size);

/// Interpolates the colours of `rect` of a Bayer image, whose first four pixels are BGGR (grid 0),
/// RGGB (1), GBRG (2) or GRBG (3). The only interpolation is 0, the bilinear one. Refuses images of
/// less than 3 x 3 pixels.
int tic_ipp_cfa_to_rgb_8u_C1C3R(const std::uint8_t* src, tic_ipp_rect rect, tic_ipp_size src_size,
                                int src_step, std::uint8_t* dst, int dst_step, int grid,
                                int interpolation = 0);
