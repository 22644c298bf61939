#pragma once

#include <array>

#include "core/src/vision/mosaic/video/layout/FrameChange.h"

namespace Tarrow {

/// What registrations between frames err by where the ground is no plane. Each place seems to move
/// along the way of the camera, the more the higher it lies, and a registration is the homography
/// that fits the moves of all places best. A hilltop within the frame slants that, too.
class HillErrors {
public:
    explicit HillErrors(const std::array<tnl_vector_2, 4>& corners);

    /// As changes of a frame, when the camera has moved by `way` on the ground. For hills as high
    /// as the camera: the covariance grows with the square of their height.
    ChangeMap covariance(const Homography& toGround, const tnl_vector_2& way) const;

private:
    static constexpr int kColumns = 5, kRows = 3, kPlaces = kColumns * kRows;

    std::array<tnl_vector_2, kPlaces> _places;
    /// The change of the frame that fits moves of the places best.
    tnl_matrix_fixed<EChangeCount, 2 * kPlaces> _changeByMoves;
    tnl_matrix_fixed<kPlaces, kPlaces> _heights;  ///< Their covariance.
};

}  // namespace Tarrow
