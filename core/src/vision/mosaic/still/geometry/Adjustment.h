#pragma once

#include <span>
#include <vector>

#include "core/src/vision/mosaic/still/job/MosaicJob.h"
#include "libs/bundle/tbl_track_set.h"

// The bundle adjustments of a cluster. They return early once the job is aborted, and throw
// tnl_exception when they break down.
namespace quarnel::vision::sim {

/// From pixels of the frame to its widths about its centre.
tnl_matrix_3x3 makeNormalisingTransform(const ImageSize& frame);

/// [H | 0].
std::vector<tnl_matrix_3x4> toCameras(std::span<const tnl_matrix_3x3> homographies);

/// The point of `plane` that each track shows.
std::vector<tnl_vector_4> initializePoints(const tbl_track_set& tracks,
                                           std::span<const tnl_matrix_3x4> cameras,
                                           const tnl_vector_4& plane);

/// Adjusts the homographies of a cluster, which map to normalised coordinates, and returns the
/// radial coefficient of each image.
std::vector<double> adjustHomographies(const MosaicJob& job, const StageLog& log,
                                       const Cluster& cluster,
                                       std::vector<tnl_matrix_3x3>& homographies);

/// Where the cameras are believed to have been, in the frame of their cluster.
struct PositionPrior {
    std::vector<tnl_vector_3> centres;
    /// The distance that counts as much as 5 pixels.
    double tolerance;
};

/// Adjusts calibrated cameras above a plane, its height and, as far as the settings allow, their
/// lenses. Returns the standard deviation of the ground's height above the plane, as a share of the
/// cameras' height.
double adjustCameras(const MosaicJob& job, const StageLog& log, const Cluster& cluster,
                     ClusterGeometry& geometry, const PositionPrior* prior = nullptr);

}  // namespace quarnel::vision::sim
