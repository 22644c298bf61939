#pragma once

#include "libs/imagecore/tic_image.h"
#include "libs/numerics/tnl_matrix.h"

/// The steps of multi-frame super-resolution.
///
/// A chunk is the part of a frame around the region of interest. Homographies map the coordinates
/// of the region, or of a finer model of it, to those of a chunk. In a mask, 0 marks a usable
/// pixel. A failed precondition is reported through `QUARNEL_CHECK`, and the work is left undone.
namespace Lorim {

/// Which rows of a chunk were recorded; the others are interpolated.
enum FieldMode : int { AllRows = 0, OddRows = 1, EvenRows = 2 };

inline tnl_matrix_3x3 Translation(double x, double y) {
    return tnl_matrix_3x3{{1, 0, x}, {0, 1, y}, {0, 0, 1}};
}

inline tnl_matrix_3x3 Scaling(double factor) {
    return tnl_matrix_3x3{{factor, 0, 0}, {0, factor, 0}, {0, 0, 1}};
}

}  // namespace Lorim
