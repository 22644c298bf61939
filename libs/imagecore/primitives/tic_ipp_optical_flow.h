#pragma once

#include "libs/imagecore/primitives/tic_ipp.h"
#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"

// The primitive behind `tic_multiscale_lucas_kanade_ipp`.

struct tic_ipp_point_32f {
    float x = 0;
    float y = 0;
};

struct tic_ipp_optical_flow_state {
    int largest_window = 0;
    /// Spares the search for a change of exposure, which takes as long as following many points.
    bool is_exposure_constant = false;
};

/// The state is the caller's to free.
int tic_ipp_optical_flow_pyr_lk_init_alloc_8u_C1R(tic_ipp_optical_flow_state** state,
                                                  tic_ipp_size size, int window);
inline constexpr auto tic_ipp_optical_flow_pyr_lk_init_alloc_32f_C1R =
    tic_ipp_optical_flow_pyr_lk_init_alloc_8u_C1R;
int tic_ipp_optical_flow_pyr_lk_free_8u_C1R(tic_ipp_optical_flow_state* state);

/// Moves each guess in `ends` to where its start is found in the second pyramid, beginning at
/// `top_level`. `lost` is 0 for a point that was found. Nothing is written on a refusal. The frames
/// may differ in exposure, which does not count as an error.
int tic_ipp_optical_flow_pyr_lk_8u_C1R(const tic_grey_pyramid* first,
                                       const tic_grey_pyramid* second,
                                       const tic_ipp_point_32f* starts, tic_ipp_point_32f* ends,
                                       std::int8_t* lost, float* errors, int count, int window,
                                       int top_level, int max_iterations, float threshold,
                                       const tic_ipp_optical_flow_state* state);
