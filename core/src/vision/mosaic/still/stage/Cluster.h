#pragma once

#include <string>
#include <vector>

#include "core/src/vision/mosaic/still/stage/Falloff.h"
#include "libs/numerics/tnl_matrix.h"

namespace quarnel::vision::sim {

/// Where the images of a cluster were taken from.
struct ClusterGeometry {
    /// One for each image, from the cluster's frame to undistorted pixels of the images' frame.
    /// Until the cluster is orthorectified they are [H | 0].
    std::vector<tnl_matrix_3x4> cameras;
    /// The ground, a x + b y + c z + d = 0; without a normal until the cluster is orthorectified.
    tnl_vector_4 plane{0, 0, 0, 1};
    /// One for each image, of the division model about the middle of the images' frame, in its
    /// widths.
    std::vector<double> radialCoefficients;
    /// From the frame of a georegistered cluster (east, north, up) to Earth-centred coordinates.
    tnl_matrix_4x4 toECEF = tnl_matrix_4x4::Identity();
};

/// Images that overlap, and what the stages have found out about them.
struct Cluster {
    /// Ascending indices into the image set. The other lists are in this order.
    std::vector<int> images;
    /// From mosaic pixels to those of the images' frame.
    std::vector<tnl_matrix_3x3> homographies;
    ClusterGeometry geometry;
    /// Stands for all that the geometry was made from.
    std::string geometryKey;
    /// Multiplicative; empty unless they were balanced.
    std::vector<double> gains;
    /// Of each image's lens. Together with the gains, they even out the brightness.
    std::vector<Falloff> falloffs;
    bool orthorectified = false;
    bool georegistered = false;
};

}  // namespace quarnel::vision::sim
