#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "quarnel/Export.h"

namespace quarnel {
class Rectangle;
}
namespace quarnel::gis {
class CameraMetadata;
}

namespace quarnel::vision {

class BatchVideoMosaickerListener;
class Mask;
class Mosaic;
class VideoSource;

/// Makes mosaics of a whole video: one or more for each stretch that it can track. With metadata
/// they are georegistered, north up.
///
/// `runAll` goes through all stages. They may also be run one by one, and their results saved and
/// loaded again. All work is done on the caller's thread; only `abort` may come from another.
/// Operations give `NOT_INITIALIZED` before `initialize`, and none throws.
class QUARNEL_API BatchVideoMosaicker {
public:
    enum ResultEnum : int {
        SUCCESS = 0,
        ERROR_OCCURRED = 1,  ///< Also for an intermediate file that cannot be read.
        ABORTED = 2,
        NOT_INITIALIZED = 3,
        ALREADY_INITIALIZED = 6,
        FILE_ERROR = 7,  ///< Also from a stage that has finished, but could not read all frames.
        UNSUPPORTED_STREAM = 8,
        OUTPUT_FILE_ERROR = 9,
        MEMORY_ERROR = 10,
        MISSING_INPUT = 11,  ///< No video source, or no result of the stage before.
        NOT_AVAILABLE = 12,
        INVALID_VIDEO_SOURCE = 13,
        DECODER_NOT_FOUND = 14,
        METADATA_ERROR = 15,
        OVERLAY_DETECTION_ERROR = 16,
        MOTION_TRACKING_ERROR = 17,
        KEY_FRAME_MATCHING_ERROR = 18,
        LAYOUT_ERROR = 19,  ///< Also where no frames with metadata make a mosaic.
        RENDERING_ERROR = 20,
    };

    /// Each frame's corners with its timestamp, in the video source's ticks. Any order will do.
    using MetadataList = std::list<std::pair<gis::CameraMetadata*, std::uint64_t>>;

    // The defaults of the settings.
    static constexpr unsigned int IMAGE_COUNT = 50;
    static constexpr unsigned int FEATURE_COUNT = 500;
    static constexpr unsigned int FRAME_SKIP = 0;
    static constexpr unsigned int MINIMUM_FEATURE_PYRAMID_LEVEL = 1;
    static constexpr double MATCH_COUNT_FRACTION = 0.1;
    static constexpr double INLIER_FRACTION = 0.5;
    static constexpr double KEY_FRAME_OVERLAP_FRACTION = 0.8;
    static constexpr double FITTING_COEFFICIENT = 0.99;
    static constexpr double SCALE_FACTOR = 0.0;
    static constexpr double MAXIMUM_AREA = 40.0;
    static const std::string METADATA_FILENAME;
    static const std::string ROI_FILENAME;
    static const std::string MASK_FILENAME;
    static const std::string TRACKING_DATA_FILENAME;
    static const std::string MATCHING_DATA_FILENAME;

    BatchVideoMosaicker();
    BatchVideoMosaicker(const BatchVideoMosaicker&) = delete;
    BatchVideoMosaicker& operator=(const BatchVideoMosaicker&) = delete;
    virtual ~BatchVideoMosaicker();

    ResultEnum initialize();
    bool isInitialized() const { return _stages != nullptr; }
    /// Forgets all inputs, results and settings.
    void reset();

    // ---- Inputs ----

    /// The source is borrowed, and initialised unless it is already.
    ResultEnum setVideoSource(VideoSource* source);
    /// Where results are saved; it is created. Empty stands for the current directory.
    ResultEnum setIntermediateDirectory(const std::string& directory);
    /// The listener is borrowed. Without one, messages and progress go to the `Logger`.
    ResultEnum setListener(BatchVideoMosaickerListener* listener);
    /// Copies the image corners. Null, or a list without any, leaves the mosaics unregistered.
    ResultEnum setMetadata(const MetadataList* metadata, bool save);

    /// The part of the frames that holds the picture. After this or `setMask`, `runAll` detects
    /// neither, so a mask needs a region too.
    ResultEnum setROI(const Rectangle& region);
    ResultEnum getROI(Rectangle& region) const;
    /// False pixels are ignored. A mask smaller than the frames fails the stages that use it.
    ResultEnum setMask(const Mask& mask);
    ResultEnum getMask(Mask& mask) const;

    // ---- Stages ----
    // Times are seconds from the beginning of the video; 0 to 0 is all of it. Mosaics are appended,
    // one for each tile, in `BGR24`. The caller deletes them, also after a failure.

    ResultEnum runAll(std::vector<Mosaic*>& mosaics, double startTime, double endTime,
                      bool skipLoopClosure);
    /// Ends the operation that is running, with `ABORTED`. Rendering finishes its tile first.
    void abort();

    /// Finds the region and the mask.
    ResultEnum detectActiveArea(bool save);
    /// Discards the result of an earlier `matchKeyFrames`.
    ResultEnum trackMotion(double startTime, double endTime, bool save);
    /// Closes loops. Optional.
    ResultEnum matchKeyFrames(bool save);
    ResultEnum renderMosaics(std::vector<Mosaic*>& mosaics);

    /// Keeps the lines before one that is at fault.
    ResultEnum loadMetadata();
    // These change nothing when they fail.
    ResultEnum loadROI();
    ResultEnum loadMask();
    /// Discards matching data that was not made from what it loads.
    ResultEnum loadTrackingData();
    ResultEnum loadMatchingData();

    // ---- Settings, which take effect at the next stage ----

    /// How many frames are sampled; at least 1. Fewer than 20 give no mask.
    unsigned int getOverlayDetectionImageCount() const { return _settings.imageCount; }
    void setOverlayDetectionImageCount(unsigned int value) {
        _settings.imageCount = value > 0 ? value : 1;
    }
    /// How many corners are sought in each frame.
    unsigned int getMinimumFeatureCount() const { return _settings.featureCount; }
    void setMinimumFeatureCount(unsigned int value) { _settings.featureCount = value; }
    /// How often frames are halved for that; once more when they are wider than 720 pixels.
    unsigned int getMinimumFeatureDetectionPyramidLevel() const { return _settings.pyramidLevel; }
    void setMinimumFeatureDetectionPyramidLevel(unsigned int value) {
        _settings.pyramidLevel = value;
    }
    /// The share of the feature count that must match between two frames.
    double getMinimumFeatureMatchCountFraction() const { return _settings.matchFraction; }
    void setMinimumFeatureMatchCountFraction(double value) { _settings.matchFraction = value; }
    /// The share of the matches that must fit one homography.
    double getMinimumFeatureInlierFraction() const { return _settings.inlierFraction; }
    void setMinimumFeatureInlierFraction(double value) { _settings.inlierFraction = value; }
    /// A frame that overlaps the last key frame by less becomes the next.
    double getMinimumKeyFrameOverlapFraction() const { return _settings.overlapFraction; }
    void setMinimumKeyFrameOverlapFraction(double value) { _settings.overlapFraction = value; }
    /// How many frames are passed over between two that are tracked.
    unsigned int getFrameSkip() const { return _settings.frameSkip; }
    void setFrameSkip(unsigned int value) { _settings.frameSkip = value; }
    /// From 0, which trusts the metadata alone, to just under 1, which trusts the pictures.
    double getGeoregistrationFittingCoefficient() const { return _settings.fittingCoefficient; }
    void setGeoregistrationFittingCoefficient(double value) {
        _settings.fittingCoefficient = value;
    }
    /// 0 or less chooses the largest scale, up to 1, at which a mosaic is one tile.
    double getRenderScaleFactor() const { return _settings.scaleFactor; }
    void setRenderScaleFactor(double value) { _settings.scaleFactor = value; }
    /// In megapixels, each of which takes 20 MB to render. Must be positive.
    double getMaximumTileArea() const { return _settings.maximumArea; }
    void setMaximumTileArea(double value) { _settings.maximumArea = value; }

    std::string getMetadataFilename() const { return _settings.metadataFile; }
    void setMetadataFilename(const std::string& name) { _settings.metadataFile = name; }
    std::string getROIFilename() const { return _settings.roiFile; }
    void setROIFilename(const std::string& name) { _settings.roiFile = name; }
    std::string getMaskFilename() const { return _settings.maskFile; }
    void setMaskFilename(const std::string& name) { _settings.maskFile = name; }
    std::string getTrackingDataFilename() const { return _settings.trackingFile; }
    void setTrackingDataFilename(const std::string& name) { _settings.trackingFile = name; }
    std::string getMatchingDataFilename() const { return _settings.matchingFile; }
    void setMatchingDataFilename(const std::string& name) { _settings.matchingFile = name; }

private:
    class AbortSwitch;
    class Stages;

    struct Settings {
        Settings();

        unsigned int imageCount = IMAGE_COUNT;
        unsigned int featureCount = FEATURE_COUNT;
        unsigned int frameSkip = FRAME_SKIP;
        unsigned int pyramidLevel = MINIMUM_FEATURE_PYRAMID_LEVEL;
        double matchFraction = MATCH_COUNT_FRACTION;
        double inlierFraction = INLIER_FRACTION;
        double overlapFraction = KEY_FRAME_OVERLAP_FRACTION;
        double fittingCoefficient = FITTING_COEFFICIENT;
        double scaleFactor = SCALE_FACTOR;
        double maximumArea = MAXIMUM_AREA;
        std::string directory;  ///< Empty, or ending in a separator.
        std::string metadataFile;
        std::string roiFile;
        std::string maskFile;
        std::string trackingFile;
        std::string matchingFile;
    };

    /// Calls `work` with the stages, and turns what it throws into a result.
    template <class Work>
    ResultEnum withStages(Work work) const;
    /// The same for work that `abort` may end.
    template <class Work>
    ResultEnum runAbortable(Work work);

    Settings _settings;
    const std::unique_ptr<AbortSwitch> _abortSwitch;
    std::unique_ptr<Stages> _stages;
};

}  // namespace quarnel::vision
