#pragma once

#include <vector>

#include "libs/imagecore/tic_image.h"

// Histograms and tone tables. A rectangle that leaves an image, or a table or a histogram that is
// too short, throws `tic_exception`.

/// Output levels by input value: 256 of them, or 65536 for 16-bit pixels.
using tic_lut = std::vector<std::uint8_t>;
/// Counts by pixel value.
using tic_histogram = std::vector<int>;

/// v * gain + offset, rounded and saturated.
tic_lut tic_gain_offset_lut(double gain, double offset);

/// Stretches the levels between two quantiles to the full range, with the gamma in 0.2 ... 1.5 that
/// takes the mean nearest to `target` (0 ... 1). The five darkest and brightest levels and the most
/// frequent one with its neighbours, usually a blank background, do not count.
tic_lut tic_auto_levels_lut(float low_fraction, float high_fraction, float target,
                            const tic_histogram& histogram);

tic_histogram tic_histogram_8u_C1(const tic_grey_image& image, const tic_rectangle<int>& rect);
std::vector<tic_histogram> tic_histogram_8u_C3(const tic_colour_image& image,
                                               const tic_rectangle<int>& rect);
tic_histogram tic_histogram_16u_C1(const tic_ushort_image& image, const tic_rectangle<int>& rect);

// These write `rect` of an allocated `dst`. To work in place, pass one image as both.

void tic_apply_lut_8u_C1(const tic_lut& table, const tic_grey_image& src, tic_grey_image& dst,
                         const tic_rectangle<int>& rect);
void tic_apply_lut_8u_C3(const tic_lut& table, const tic_colour_image& src, tic_colour_image& dst,
                         const tic_rectangle<int>& rect);
/// One table for each channel.
void tic_apply_luts_8u_C3(const std::vector<tic_lut>& tables, const tic_colour_image& src,
                          tic_colour_image& dst, const tic_rectangle<int>& rect);
void tic_apply_lut_16u_to_8u(const tic_lut& table, const tic_ushort_image& src, tic_grey_image& dst,
                             const tic_rectangle<int>& rect);

/// Applies the `tic_auto_levels_lut` of `histogram_rect` to `rect`.
void tic_auto_levels_8u(const tic_grey_image& src, tic_grey_image& dst,
                        const tic_rectangle<int>& histogram_rect, const tic_rectangle<int>& rect,
                        float low_fraction, float high_fraction, float target);
