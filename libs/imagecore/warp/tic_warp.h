#pragma once

#include "libs/imagecore/tic_image.h"
#include "libs/imagecore/warp/tic_motion_model.h"

// Warps of a rectangle of one image into a rectangle of another, which must be allocated.
//
// The model maps source to destination coordinates. Destination pixels that come from outside the
// source rectangle keep their values. `tic_ipp_exception` is thrown, before anything is written,
// for a rectangle that is empty or leaves its image, a singular model or an unknown interpolation.

enum tic_interpolation : int { tic_nearest, tic_linear, tic_cubic };

template <class Image>
using tic_warp_function = void(const Image& src, const tic_rectangle<int>& src_rect, Image& dst,
                               const tic_rectangle<int>& dst_rect, const tic_motion_model& model,
                               int interpolation);

/// Uses the model's shift alone.
tic_warp_function<tic_float_image> tic_warp_translation_32f_C1;
/// Uses its angle and its shift.
tic_warp_function<tic_float_image> tic_warp_rotation_32f_C1;

/// Use the first two rows of its matrix.
tic_warp_function<tic_float_image> tic_warp_affine_32f_C1;
tic_warp_function<tic_colour_image> tic_warp_affine_8u_C3;

tic_warp_function<tic_grey_image> tic_warp_projective_8u_C1;
tic_warp_function<tic_colour_image> tic_warp_projective_8u_C3;
tic_warp_function<tic_ushort_image> tic_warp_projective_16u_C1;
tic_warp_function<tic_float_image> tic_warp_projective_32f_C1;
