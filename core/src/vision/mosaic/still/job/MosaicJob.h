#pragma once

#include <utility>
#include <vector>

#include "core/src/vision/mosaic/still/input/ImageSet.h"
#include "core/src/vision/mosaic/still/input/MosaicCache.h"
#include "core/src/vision/mosaic/still/job/MosaicSettings.h"
#include "core/src/vision/mosaic/still/stage/ParallelLoop.h"
#include "core/src/vision/mosaic/still/stage/StageContext.h"
#include "quarnel/gis/FourCorners.h"

namespace quarnel::vision::sim {

/// Two indices into the image set.
using ImagePair = std::pair<int, int>;

/// Two images that overlap. Their tie points are in pixels of the images' frame, as the camera
/// saw them; the most useful come first.
struct MatchedPair {
    int first = 0;
    int second = 0;
    std::vector<tnl_vector_2> firstPoints;
    std::vector<tnl_vector_2> secondPoints;
};

/// What the stages have found so far. A stage that makes one of these empties those after it.
struct MosaicResults {
    ImageSet images;
    /// One for each image.
    std::vector<ImageKeys> keys;
    /// That the features were found under.
    tic_grey_image imageMask;
    std::vector<MatchedPair> acceptedPairs;
    std::vector<Cluster> clusters;
};

/// All that the body of a stage works with.
struct MosaicJob {
    const MosaicSettings& settings;
    MosaicResults& results;
    MosaicCache& cache;
    StageContext& context;
    /// May be null.
    const gis::FourCorners* area;

    const gis::Geodesy* getGeodesy() const { return area ? area->getGeodesy() : nullptr; }
    const ImageSize& getFrame() const { return results.images.frame; }
    /// The cache key for a result that depends on the engine's own code.
    std::string versioned(const std::string& text) const {
        return text + " Version(" + settings.version + ")";
    }
};

}  // namespace quarnel::vision::sim
