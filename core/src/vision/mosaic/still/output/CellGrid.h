#pragma once

#include <array>
#include <vector>

#include "libs/imagecore/tic_rectangle.h"
#include "libs/multiview/tmv_radial_div_uu.h"

// The lens is evaluated at the corners of a grid of cells, and taken as projective inside each.
namespace quarnel::vision::sim {

inline constexpr int kCellsPerSide = 16;

inline tnl_matrix_3x3 makeShift(const tnl_vector_2& offset) {
    return tnl_matrix_3x3{{1, 0, offset.x()}, {0, 1, offset.y()}, {0, 0, 1}};
}

/// Top left, top right, bottom left, bottom right.
using Corners = std::array<tnl_vector_2, 4>;

struct Cell {
    Corners source;
    Corners destination;

    /// The homography from the one to the other.
    tnl_matrix_3x3 fit() const;
    /// The longer diagonal of the destination.
    double getExtent() const;
};

/// The cells of an image, row by row, which leave out the remainders of its width and height.
/// `homography` takes undistorted pixels to the destination. A cell is dropped if the lens has no
/// solution for it, or if it does not lie on the same side of the horizon as the image's centre.
std::vector<Cell> makeCellGrid(int width, int height, const tnl_matrix_3x3& homography,
                               const tmv_radial_model_base& lens);

/// The pixels that the corners enclose, with a margin of one.
tic_rectangle<int> cellBounds(const Corners& corners);

}  // namespace quarnel::vision::sim
