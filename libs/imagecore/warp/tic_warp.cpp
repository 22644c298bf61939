/*
 * Turns a motion model into the nine numbers of a projection and warps one image rectangle into
 * another with it. Each public function asks the model for its matrix, lets one of the `_of`
 * helpers keep the part it honours, and passes the result to the local `warp`. The choice of
 * function, not the kind of the model, therefore decides which parameters count.
 */
#include "libs/imagecore/warp/tic_warp.h"

#include <cmath>

#include "libs/imagecore/primitives/tic_ipp_geometry.h"

namespace {

using imagecore::Projection;

// One body serves the pixel types, since the typed images bind to `tic_image_base`.
// `interpolation` counts as `tic_interpolation` does, from 0 to 2; the values of
// `imagecore::Interpolation` are 1, 2 and 4 and must not be passed here.
void warp(const tic_image_base& src, const tic_rectangle<int>& src_rect, tic_image_base& dst,
          const tic_rectangle<int>& dst_rect, const Projection& projection, int interpolation) {
    tic_ipp::checked_warp(src, src_rect, dst, dst_rect, projection,
                          tic_ipp_interpolation(interpolation));
    // Not reached when the warp throws, so a refused call does not get as far as changing the
    // destination's format.
    dst.reformat(src);
}

// Drops the linear part: with a shift of (3, 4), the point (10, 0) goes to (13, 4) even if the
// model also scales.
Projection translation_of(const tnl_matrix_3x3& M) {
    return {1, 0, M(0, 2), 0, 1, M(1, 2), 0, 0, 1};
}

Projection rotation_of(const tnl_matrix_3x3& M) {
    constexpr double kDegreesPerRadian = 180 * 0.31831015504887655;
    // The arctangent depends on the ratio of the two entries alone, so a similarity's scale drops
    // out. The sign is passed on as it is, because model and projection both turn anticlockwise on
    // a screen.
    return imagecore::rotationProjection(std::atan2(M(0, 1), M(0, 0)) * kDegreesPerRadian, M(0, 2),
                                         M(1, 2));
}

Projection affine_of(const tnl_matrix_3x3& M) {
    return {M(0, 0), M(0, 1), M(0, 2), M(1, 0), M(1, 1), M(1, 2), 0, 0, 1};
}

// Serves the simpler kinds too, whose matrices end in the row 0, 0, 1.
Projection projective_of(const tnl_matrix_3x3& M) {
    return {M(0, 0), M(0, 1), M(0, 2), M(1, 0), M(1, 1), M(1, 2), M(2, 0), M(2, 1), M(2, 2)};
}

}  // namespace

void tic_warp_translation_32f_C1(const tic_float_image& src, const tic_rectangle<int>& src_rect,
                                 tic_float_image& dst, const tic_rectangle<int>& dst_rect,
                                 const tic_motion_model& model, int interpolation) {
    warp(src, src_rect, dst, dst_rect, translation_of(model.to_matrix()), interpolation);
}

void tic_warp_rotation_32f_C1(const tic_float_image& src, const tic_rectangle<int>& src_rect,
                              tic_float_image& dst, const tic_rectangle<int>& dst_rect,
                              const tic_motion_model& model, int interpolation) {
    warp(src, src_rect, dst, dst_rect, rotation_of(model.to_matrix()), interpolation);
}

void tic_warp_affine_32f_C1(const tic_float_image& src, const tic_rectangle<int>& src_rect,
                            tic_float_image& dst, const tic_rectangle<int>& dst_rect,
                            const tic_motion_model& model, int interpolation) {
    warp(src, src_rect, dst, dst_rect, affine_of(model.to_matrix()), interpolation);
}

void tic_warp_affine_8u_C3(const tic_colour_image& src, const tic_rectangle<int>& src_rect,
                           tic_colour_image& dst, const tic_rectangle<int>& dst_rect,
                           const tic_motion_model& model, int interpolation) {
    warp(src, src_rect, dst, dst_rect, affine_of(model.to_matrix()), interpolation);
}

void tic_warp_projective_8u_C1(const tic_grey_image& src, const tic_rectangle<int>& src_rect,
                               tic_grey_image& dst, const tic_rectangle<int>& dst_rect,
                               const tic_motion_model& model, int interpolation) {
    warp(src, src_rect, dst, dst_rect, projective_of(model.to_matrix()), interpolation);
}

void tic_warp_projective_8u_C3(const tic_colour_image& src, const tic_rectangle<int>& src_rect,
                               tic_colour_image& dst, const tic_rectangle<int>& dst_rect,
                               const tic_motion_model& model, int interpolation) {
    warp(src, src_rect, dst, dst_rect, projective_of(model.to_matrix()), interpolation);
}

void tic_warp_projective_16u_C1(const tic_ushort_image& src, const tic_rectangle<int>& src_rect,
                                tic_ushort_image& dst, const tic_rectangle<int>& dst_rect,
                                const tic_motion_model& model, int interpolation) {
    warp(src, src_rect, dst, dst_rect, projective_of(model.to_matrix()), interpolation);
}

void tic_warp_projective_32f_C1(const tic_float_image& src, const tic_rectangle<int>& src_rect,
                                tic_float_image& dst, const tic_rectangle<int>& dst_rect,
                                const tic_motion_model& model, int interpolation) {
    warp(src, src_rect, dst, dst_rect, projective_of(model.to_matrix()), interpolation);
}
