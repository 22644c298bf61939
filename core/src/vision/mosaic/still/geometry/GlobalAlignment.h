#pragma once

#include <optional>
#include <span>
#include <vector>

#include "libs/numerics/tnl_matrix.h"

// Places connected images in one frame, by a linear least-squares fit of a similarity to each.
// Images are numbered from 0, and each must be in a pair. The results map that frame to the images.
namespace quarnel::vision::sim {

struct PairTransform {
    int first;
    int second;
    /// A similarity from the first image to the second.
    tnl_matrix_3x3 T;
    /// Multiplies its errors, of which the sum of squares is made least.
    double weight = 1;
};

namespace GlobalAlignment {

/// In the frame of image 0.
std::vector<tnl_matrix_3x3> align(int imageCount, std::span<const PairTransform> pairs);

/// In the frame of `priors`, which draw the images' origins to them. At least two must be given,
/// and their frame must not be the mirror image of the images'.
std::vector<tnl_matrix_3x3> alignWithPositions(std::span<const PairTransform> pairs,
                                               std::span<const std::optional<tnl_vector_2>> priors);

/// Where the pairs disagree, the fits above shrink some images to lessen the error. This keeps only
/// the rotations of their results, and places the images again at a scale of 1.
std::vector<tnl_matrix_3x3> makeRigid(std::span<const PairTransform> pairs,
                                      std::span<const tnl_matrix_3x3> similarities);

}  // namespace GlobalAlignment

}  // namespace quarnel::vision::sim
