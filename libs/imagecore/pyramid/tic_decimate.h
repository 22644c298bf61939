#pragma once

#include "libs/imagecore/tic_image_base.h"

/// Smooths with a 5 x 5 binomial filter and halves, rounding sizes up, `levels` times; 0 copies.
/// The source is grey or has three channels, in 8 bits or floats. Any other pixel type fails a
/// check and leaves `dst` alone.
void tic_decimate(const tic_image_base& src, int levels, tic_image_base& dst);

/// One such step, for any number of channels. Throws `tic_exception` unless `half` already has the
/// halved size and the type of `src`.
void tic_reduce(const tic_image_base& src, tic_image_base half);
