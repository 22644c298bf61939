#pragma once

#include "libs/imagecore/tic_image.h"

namespace Lorim {

// These size their outputs.
void SplitPlanes(const tic_colour_image& image, tic_grey_image& first, tic_grey_image& second,
                 tic_grey_image& third);
void MergePlanes(const tic_grey_image& first, const tic_grey_image& second,
                 const tic_grey_image& third, tic_colour_image& image);
void FirstPlane(const tic_colour_image& image, tic_grey_image& plane);

// In place, between red, green and blue and the full-range Y, Cr and Cb of BT.601.
void ToLumaAndChroma(tic_colour_image& image);
void ToColors(tic_colour_image& image);

/// Pixel (x, y) lands on (factor x, factor y). The rows and columns beyond the last repeat it.
tic_colour_image UpscaleBicubic(const tic_colour_image& image, int factor);
tic_colour_image UpscaleBilinear(const tic_colour_image& image, int factor);

}  // namespace Lorim
