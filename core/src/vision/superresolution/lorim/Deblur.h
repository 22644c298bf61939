#pragma once

#include "libs/imagecore/tic_image.h"

namespace Lorim {

/// Undoes, in place, a Gaussian blur whose sigma is `radius` pixels (above 0). `smoothness` weighs
/// the result's gradients against its fit, and so holds down noise and ringing.
void Deblur(double radius, double smoothness, tic_grey_image& plane);

/// The same, but as strong at the plane's edges as elsewhere.
void DeblurToTheEdges(double radius, double smoothness, tic_grey_image& plane);

/// The latter with the largest radius, up to the given one, that does not make the edges ring.
/// Leaves a plane that is sharp already.
void DeblurWithoutRinging(double radius, double smoothness, tic_grey_image& plane);

}  // namespace Lorim
