#pragma once

#include <optional>
#include <set>
#include <span>
#include <vector>

#include "core/src/vision/mosaic/still/job/MosaicJob.h"

// The pairs of images that are worth matching, in ascending order.
namespace quarnel::vision::sim {

/// Each image with the next one, and with `gapTolerance` more.
std::vector<ImagePair> listSequentialPairs(int imageCount, unsigned int gapTolerance);

/// For each image, the first one that `matched` pairs connect it to.
std::vector<int> findFirstConnected(int imageCount, std::span<const MatchedPair> matched);

/// Untried pairs that would connect images which are not connected yet: neighbours in the list, or
/// when there are none, `most` of the others, chosen at random.
std::vector<ImagePair> listBridgingPairs(std::span<const int> firstConnected,
                                         const std::set<ImagePair>& tried,
                                         unsigned int gapTolerance, std::size_t most);

/// Images whose centres, in metres, are neighbours. One without a centre could be anywhere, so it
/// is paired with all.
std::vector<ImagePair> listNeighbourPairs(std::span<const std::optional<tnl_vector_2>> centres);

/// Untried images that overlap, going by a third that matches both. With them the pairs no longer
/// depend on how exact the positions are. A third one does not count if its pairs contradict each
/// other, as on ground that repeats itself.
std::vector<ImagePair> listMissedPairs(std::span<const MatchedPair> matched,
                                       const std::set<ImagePair>& tried, const ImageSize& frame);

/// Of the `tried` pairs, those that may match once an image is made smaller: between groups that
/// are large enough for a mosaic and may have been taken from different heights.
std::vector<ImagePair> listPairsAcrossHeights(std::span<const MatchedPair> matched,
                                              const std::set<ImagePair>& tried,
                                              std::span<const std::optional<tnl_vector_2>> places,
                                              const ImageSize& frame);

// East and north of each camera, and of where it looked; nothing for an image without a position.

std::vector<std::optional<tnl_vector_2>> findCameraPlaces(std::span<const ImageMetadata> records,
                                                          const gis::Geodesy* geodesy);
std::vector<std::optional<tnl_vector_2>> findFootprintCentres(
    std::span<const ImageMetadata> records, gis::FourCorners area);

}  // namespace quarnel::vision::sim
