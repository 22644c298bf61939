#pragma once

#include <span>
#include <vector>

#include "core/src/vision/mosaic/still/job/MosaicJob.h"
#include "libs/bundle/tbl_track_set.h"

// The graph whose nodes are images and whose edges are accepted pairs.
namespace quarnel::vision::sim {

/// The connected components of at least `minimumSize` images, in the order of their first images.
std::vector<Cluster> extractClusters(int imageCount, std::span<const MatchedPair> pairs,
                                     int minimumSize);

/// The pairs within a cluster, with their images numbered by their places in it.
std::vector<MatchedPair> getClusterPairs(const Cluster& cluster,
                                         std::span<const MatchedPair> pairs);

// From the pixels of a pair's first image to those of its second. Both throw tnl_exception when the
// tie points determine no such transform.

/// Rotates and shifts.
tnl_matrix_3x3 estimatePairRigidTransform(const MatchedPair& pair);
tnl_matrix_3x3 estimatePairHomography(const MatchedPair& pair);

/// Chains the tie points of a cluster's pairs into tracks, whose positions are mapped by `T`.
tbl_track_set buildClusterTracks(std::span<const MatchedPair> clusterPairs,
                                 const tnl_matrix_3x3& T);

}  // namespace quarnel::vision::sim
