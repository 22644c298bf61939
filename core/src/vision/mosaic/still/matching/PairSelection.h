#pragma once

#include <optional>
#include <span>
#include <vector>

#include "core/src/vision/mosaic/still/job/MosaicJob.h"

// The pairs of images that are worth matching, in ascending order.
namespace quarnel::vision::sim {

/// Each image with the next one, and with `gapTolerance` more.
std::vector<ImagePair> listSequentialPairs(int imageCount, unsigned int gapTolerance);

/// Images whose centres, in metres, are neighbours. One without a centre could be anywhere, so it
/// is paired with all.
std::vector<ImagePair> listNeighbourPairs(std::span<const std::optional<tnl_vector_2>> centres);

// East and north of each camera, and of where it looked; nothing for an image without a position.

std::vector<std::optional<tnl_vector_2>> findCameraPlaces(std::span<const ImageMetadata> records,
                                                          const gis::Geodesy* geodesy);
std::vector<std::optional<tnl_vector_2>> findFootprintCentres(
    std::span<const ImageMetadata> records, gis::FourCorners area);

}  // namespace quarnel::vision::sim
