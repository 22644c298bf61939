#pragma once

#include <string>
#include <vector>

#include "core/src/vision/mosaic/still/input/ImageSet.h"
#include "core/src/vision/mosaic/still/input/MosaicCache.h"
#include "core/src/vision/mosaic/still/stage/StageContext.h"
#include "quarnel/gis/GeoCoordinate.h"

// How images enter a job. Every `geodesy` may be null.
namespace quarnel::vision::sim {

/// The JPEG, PNG, TIFF and BMP files directly in `folder`; in byte order if `sort`.
std::vector<std::string> findImages(const std::string& folder, bool sort);

/// The body of the stage `READ_IMAGES`, which replaces `images`. One that cannot be read is left
/// out with a log line. Positions that a slow GPS receiver repeated are spread along the track.
Result readImages(ImageSet& images, const std::vector<std::string>& paths, MosaicCache& cache,
                  const gis::Geodesy* geodesy, StageContext& context);

/// The record from the cache, or else from the file; false when neither has one.
bool getImageMetadata(ImageMetadata& record, const std::string& path, MosaicCache& cache,
                      const gis::Geodesy* geodesy);

// These append the paths of the images taken inside a region, and say whether there were any.

bool filterImageList(std::vector<std::string>& output, const std::vector<std::string>& input,
                     const gis::GeoCoordinate& southEast, const gis::GeoCoordinate& northWest,
                     MosaicCache& cache, const gis::Geodesy* geodesy);
bool filterImageList(std::vector<std::string>& output, const std::vector<std::string>& input,
                     const gis::GeoCoordinate& centre, double radiusInMetres, MosaicCache& cache,
                     const gis::Geodesy* geodesy);

}  // namespace quarnel::vision::sim
