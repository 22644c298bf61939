#pragma once

#include <algorithm>

#include "libs/imagecore/tic_image.h"
#include "libs/imagecore/warp/Warp.h"
#include "libs/numerics/tnl_matrix.h"

namespace quarnel::vision::tiepoints {

/// How the frame's camera differs from the reference's, or a standard deviation of that. Angles are
/// in radians.
struct Pose {
    double scale = 1;
    double azimuth = 0;
    double elevation = 0;
    double roll = 0;
};

struct ScaleBounds {
    double clamp(double scale) const { return std::clamp(scale, least, most); }

    double least = 1;
    double most = 1;
};

/// The intrinsic matrices of the two images at one level.
struct CameraPair {
    /// From frame to reference pixels. The principal points stay on each other, so that azimuth and
    /// elevation change only the perspective.
    tnl_matrix_3x3 homography(const Pose& pose) const;

    tnl_matrix_3x3 reference;
    tnl_matrix_3x3 inverseFrame;
};

struct RegistrationState {
    /// The homography, and then the translation.
    tnl_matrix_3x3 transform() const;

    /// Makes the state that of images which are `levels` halvings larger.
    void rescale(int levels);

    Pose pose;
    double peak = 0;
    double peakRatio = 1;  ///< The second peak over the first.
    tnl_vector_2 translation = tnl_vector_2::Zero();
    tnl_matrix_3x3 homography = tnl_matrix_3x3::Identity();
};

/// Fills `box` of the destination with `background`, and warps the source into it. A singular map
/// draws nothing.
void warpOnto(tic_image_base& destination, const tic_rectangle<int>& box, double background,
              const tic_image_base& source, const tnl_matrix_3x3& sourceToDestination,
              imagecore::Interpolation interpolation);

}  // namespace quarnel::vision::tiepoints
