#pragma once

#include "libs/imagecore/primitives/tic_ipp.h"

// The primitives that set, copy and rearrange pixels.
namespace tic_ipp {

int set(const pixel& value, const image& dst);
/// offset + slope * x along axis 0, or y along axis 1.
int image_ramp(const image& dst, float offset, float slope, int axis);

int copy(const image& src, const image& dst);
/// Where the mask is not 0.
int copy_masked(const image& src, const image& dst, const u8* mask, int mask_step);
/// Puts `src` at (left, top) of `dst`, and `value` around it.
int copy_const_border(const image& src, const image& dst, int top, int left, const pixel& value);
/// Interpolates at (x + dx, y + dy), with both in 0 ... 1. An offset above 0 reads one more column
/// or row.
int copy_subpix(const image& src, const image& dst, float dx, float dy);
/// About the horizontal axis (0), the vertical one (1) or both (2).
int mirror(const image& src, const image& dst, int axis);

/// Channel c of `dst` becomes channel order[c] of `src`.
int swap_channels(const image& src, const image& dst, const int* order);
/// The same into four channels: 3 in the order stands for `value`, and more for no change.
int swap_and_add_channel(const image& src, const image& dst, const int* order, u8 value);
int merge_planes(const image& first, const image& second, const image& third, const image& dst);
int split_planes(const image& src, const image& first, const image& second, const image& third);

}  // namespace tic_ipp
