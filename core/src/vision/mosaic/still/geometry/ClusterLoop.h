#pragma once

#include <functional>
#include <string>

#include "core/src/vision/mosaic/still/job/MosaicJob.h"

// What the stages that work cluster by cluster have in common.
namespace quarnel::vision::sim {

/// Logs each cluster, calls `body` for it and reports the progress, until the job is aborted.
void forEachCluster(MosaicJob& job, const StageLog& log, const std::function<void(Cluster&)>& body);

/// The pairs within a cluster, with their tie points corrected by the fixed radial coefficient.
std::vector<MatchedPair> getCorrectedPairs(const MosaicJob& job, const Cluster& cluster);

/// The cache key "`name`(`settings`,...)" of the geometry that a stage makes of a cluster. Besides
/// the stage's own settings it has all that any of them works from: the geometry so far, the tie
/// points, the radial settings, and the images' metadata under the job's geodesy.
MosaicCache::Hash makeClusterKey(const MosaicJob& job, const Cluster& cluster, const char* name,
                                 const std::string& settings);

/// For the keys of the stages that calibrate the camera.
std::string describeCameraSettings(const MosaicSettings& settings, double radialCoefficient);

/// What a stage makes of a cluster.
struct GeometryFindings {
    ClusterGeometry geometry;
    std::vector<std::string> warnings;
};

/// False unless the cache has a geometry with a camera for each image of the cluster. Repeats the
/// warnings that came with it.
bool loadClusterGeometry(const MosaicJob& job, const StageLog& log, const MosaicCache::Hash& key,
                         Cluster& cluster);
/// Gives the cluster its new geometry, logs the warnings, and caches both.
void setClusterGeometry(const MosaicJob& job, const StageLog& log, const MosaicCache::Hash& key,
                        Cluster& cluster, GeometryFindings findings);

}  // namespace quarnel::vision::sim
