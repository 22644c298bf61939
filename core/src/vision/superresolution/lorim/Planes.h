#pragma once

#include "libs/imagecore/tic_image.h"

namespace Lorim {

// These size their outputs.
void SplitPlanes(const tic_colour_image& image, tic_grey_image& first, tic_grey_image& second,
                 tic_grey_image& third);
void MergePlanes(const tic_grey_image& first, const tic_grey_image& second,
                 const tic_grey_image& third, tic_colour_image& image);
void FirstPlane(const tic_colour_image& image, tic_grey_image& plane);

/// In place, from red, green and blue to the full-range Y, Cr and Cb of BT.601.
void ToLumaAndChroma(tic_colour_image& image);
tic_grey_image Luma(const tic_colour_image& image);
/// Gives red, green and blue another luma and the chroma that they had.
void ReplaceLuma(const tic_grey_image& luma, tic_colour_image& image);

/// Pixel (x, y) lands on (factor x, factor y). The rows and columns beyond the last repeat it.
tic_colour_image UpscaleBicubic(const tic_colour_image& image, int factor);
tic_colour_image UpscaleBilinear(const tic_colour_image& image, int factor);

}  // namespace Lorim
