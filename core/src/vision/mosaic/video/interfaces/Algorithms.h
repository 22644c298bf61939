#pragma once

#include "core/src/vision/mosaic/video/interfaces/Data.h"

// The steps from a movie to its mosaics, in their order.
//
// Sources, databases and callbacks are borrowed. Tracking data, layouts and masks are copied, and
// must have been made by this library. Results die with their algorithm. A mask is 255 where the
// frames are usable, and is at least as large as they are.
namespace Tarrow {

enum EResult : int {
    ESuccess = 0,
    EFailure = 100,  ///< An algorithm has logged the reason.
    EAborted = 102,
};

class IAlgoBase {
public:
    virtual ~IAlgoBase() = default;

    /// Either may be null.
    virtual void setLogCallback(ILogCallback* callback) = 0;
    virtual void setProgressCallback(IProgressCallback* callback) = 0;
    /// Gives an `EResult`. Failures of the image core come as exceptions.
    virtual int run() = 0;
    virtual void release() = 0;
    /// Makes the current `run`, or else the next, end with `EAborted`. Only this may be called
    /// from another thread.
    virtual void abort() = 0;
};

/// Finds the picture inside black borders, and the text and symbols that are burnt into it.
class IOverlayDetector : public IAlgoBase {
public:
    virtual void setMovieSource(IMovieSource* source) = 0;
    virtual void setSampleCount(int count) = 0;
    /// Empty when fewer than 20 samples could be read.
    virtual const IImageWrapper* getMask() const = 0;
    virtual AreaRect getActiveArea() const = 0;
};

/// The settings of the two algorithms that match frames.
class IMatchingAlgo : public IAlgoBase {
public:
    virtual void setMovieSource(IMovieSource* source) = 0;
    virtual void setActiveArea(const AreaRect& area) = 0;
    /// Null changes nothing.
    virtual void setMask(const IImageWrapper* mask) = 0;
    virtual void setFeatureCount(unsigned int count) = 0;
    /// How often frames are halved; once more when they are wider than 720 pixels.
    virtual void setMinimumPyramidLevel(unsigned int level) = 0;
    /// The share of the feature count that must match.
    virtual void setMatchFraction(double fraction) = 0;
    /// The share of the matches that must fit one homography.
    virtual void setInlierFraction(double fraction) = 0;
    /// Each run deletes the .jpg, .png, .dat and .txt files in this folder. Empty for none.
    virtual void setDebugDirectory(const char* directory) = 0;
};

/// Cuts the movie into key frames, and registers each with the next.
class IMotionTracker : public IMatchingAlgo {
public:
    /// In seconds. An `end` of 0 is the end of the movie.
    virtual void setTimeRange(double start, double end) = 0;
    /// A frame that overlaps the last key frame by less becomes the next.
    virtual void setOverlapFraction(double fraction) = 0;
    virtual void setFrameStep(unsigned int step) = 0;
    /// Each run adds to it.
    virtual const ITrackingData* getTrackingData() const = 0;
};

/// Closes loops: registers key frames that overlap but lie far apart along the track.
class IKeyFrameMatcher : public IMatchingAlgo {
public:
    virtual void setTrackingData(const ITrackingData* data) = 0;
    /// The tracking data, followed by the pairs that the last run found.
    virtual const ITrackingData* getMatchingData() const = 0;
};

/// What the two layout algorithms have in common.
class ILayoutAlgo : public IAlgoBase {
public:
    virtual void setTrackingData(const ITrackingData* data) = 0;
    virtual void setActiveArea(const AreaRect& area) = 0;
    /// Each run adds to it.
    virtual const ILayoutSet* getLayoutSet() const = 0;
};

/// Lays each connected group of key frames out on one plane, or on several.
class ILayoutAlgoPlanar : public ILayoutAlgo {};

/// Lays each connected group of key frames out on the ground, north up.
class ILayoutAlgoGeoregistered : public ILayoutAlgo {
public:
    virtual void setMetadataDB(const IMetadataDB* database) = 0;
    /// From 0, which trusts the metadata alone, to just under 1, which trusts the registrations.
    virtual void setFittingCoefficient(double coefficient) = 0;
    /// Corners are interpolated between records that are at most so far apart. By default, and
    /// where most are further apart, there is no limit. Once this is set, registrations place other
    /// key frames, over up to one and a half frames of new ground. The rest are left out.
    virtual void setLongestGap(Ticks gap) = 0;
    /// Lets the records be late, as they often are. By default they are taken to be on time.
    virtual void setTicksPerSecond(unsigned int ticks) = 0;
};

/// Blends the frames of a layout, tile by tile.
class IMosaicRenderer : public IAlgoBase {
public:
    /// Tiles count from 1, are in `EFormatBGR`, and last only as long as the call.
    class IRenderCallback {
    public:
        virtual void georegisteredTileRendered(int number, int count, const IImageWrapper* tile,
                                               const GeoBounds& bounds) = 0;
        virtual void tileRendered(int number, int count, const IImageWrapper* tile) = 0;

    protected:
        ~IRenderCallback() = default;
    };

    virtual void setMovieSource(IMovieSource* source) = 0;
    virtual void setLayout(const ILayout* layout) = 0;
    /// Null changes nothing.
    virtual void setMask(const IImageWrapper* mask) = 0;
    /// 0 or less chooses the largest scale, up to 1, at which the mosaic is one tile.
    virtual void setScaleFactor(double scale) = 0;
    /// In megapixels.
    virtual void setMaximumTileArea(double area) = 0;
    virtual void setRenderCallback(IRenderCallback* callback) = 0;
};

// The caller releases what these give. Null when memory runs out.

IOverlayDetector* createOverlayDetector();
IMotionTracker* createMotionTracker();
IKeyFrameMatcher* createKeyFrameMatcher();
ILayoutAlgoPlanar* createLayoutAlgoPlanar();
ILayoutAlgoGeoregistered* createLayoutAlgoGeoregistered();
IMosaicRenderer* createMosaicRenderer();

}  // namespace Tarrow
