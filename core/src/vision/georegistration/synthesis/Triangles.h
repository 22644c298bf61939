#pragma once

#include <array>

#include "libs/numerics/tnl_matrix.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// In pixels, whose centres lie at whole coordinates.
using ScreenTriangle = std::array<tnl_vector_2, 3>;

/// The triangle runs clearly clockwise on the screen, no vertex lies more than one screen outside,
/// and it is not wholly beyond one side.
bool isTriangleVisible(const ScreenTriangle& triangle, const Size& screen);

/// Fills the pixels in a triangle and on its edges with bilinear samples of `texture`. False, with
/// nothing drawn, unless the images have equally wide pixels.
bool warpTriangle(Image& output, ScreenTriangle triangle, const Image& texture,
                  const tnl_matrix_3x3& outputToTexture);

}  // namespace quarnel::vision
