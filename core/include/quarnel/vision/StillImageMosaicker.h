#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/gis/GeoCoordinate.h"
#include "quarnel/image/Mask.h"

namespace quarnel::gis {
class FourCorners;
}

namespace quarnel::vision {

class StillImageMosaickerListener;

/// Makes mosaics from overlapping still images, such as those of a drone survey.
///
/// The work goes in stages on a thread of its own; the operations here are for one thread of the
/// application. Costly results are kept in a cache folder, so a second run does only what is new.
/// A setting takes effect at the next stage that starts.
class QUARNEL_API StillImageMosaicker {
public:
    enum ResultEnum : int {
        SUCCESS = 0,
        NOT_INITIALIZED = 2,
        INVALID_MOSAIC_FOLDER = 4,
        INVALID_OUTPUT_FOLDER = 5,
        NO_IMAGES = 6,
        INVALID_AREA = 7,
        GPS_PAIRING_FAILED = 8,
        THREAD_START_FAILED = 9,
        THREAD_POOL_START_FAILED = 10,
        NO_CLUSTERS = 11,
        FILE_MISSING = 12,
        UNSUPPORTED_IMAGE_FORMAT = 13,
        OUT_OF_MEMORY = 14,
        UNKNOWN_IMAGE_DIMENSIONS = 15,
        NO_FIELD_OF_VIEW = 16,
        FOCAL_LENGTH_NOT_CONSTANT = 17,
        NO_GPS_METADATA = 18,
        HASH_FAILED = 19,
        WORK_ABORTED = 20,
    };

    enum RenderTypeEnum : int {
        NO_RENDERING = 0,
        PREVIEW = 1,        ///< One grey TIFF, from thumbnails.
        SIMPLE_KML = 2,     ///< One TIFF, with a KML overlay if it is georegistered.
        SUPER_KML = 3,      ///< A pyramid of PNG tiles that a KML viewer loads on demand.
        GEOTIFF_TILES = 4,  ///< A folder of GeoTIFF tiles, each with a KML overlay.
    };

    enum StageEnum : int {
        NO_STAGE = 0,
        READ_IMAGES = 1,
        DETECT_FEATURES = 2,
        ANALYZE_CONNECTIVITY = 3,
        MATCH_PAIRS = 4,
        OPTIMIZE_CLUSTERS = 5,
        BALANCE_GAINS = 6,
        ORTHORECTIFY_MOSAICS = 7,
        GEOREGISTER_MOSAICS = 8,
        RENDER_MOSAICS = 9,
        WRITE_METADATA = 10,
    };

    /// Of the current stage.
    enum StatusEnum : int { NOT_STARTED = 0, RUNNING = 1, ABORTED = 2, FAILED = 3, SUCCEEDED = 4 };

    /// Which pairs of images are tried.
    enum PairMatchingEnum : int {
        EXHAUSTIVE = 0,
        /// Neighbours on the ground; an image without a position, with all. Where some do not
        /// match, or images stay apart, also others that may overlap.
        GPS_GUIDED = 1,
        SEQUENTIAL = 2,  ///< Neighbours in the list.
    };

    static constexpr double MINIMUM_MATCHES_FRACTION = 0.5;
    static constexpr double MOSAIC_SCALE_FACTOR = 0.25;
    static constexpr unsigned int SEQUENTIAL_GAP_TOLERANCE = 2;

    StillImageMosaicker();
    /// Stops the work.
    ~StillImageMosaicker();
    StillImageMosaicker(const StillImageMosaicker&) = delete;
    StillImageMosaicker& operator=(const StillImageMosaicker&) = delete;

    /// Borrows `area`, for its geodesy; unless it is initialised too, images are neither paired nor
    /// placed by GPS. Does nothing once it has succeeded. From here on, failed checks anywhere in
    /// the SDK go to `std::cerr` and the log, and do not throw.
    ResultEnum initialize(gis::FourCorners* area);
    bool isInitialized() const;
    /// Stops the work and forgets its results. Settings, listeners and the cache stay.
    void reset();
    /// Deletes all that the cache folder holds.
    bool clearCache();

    /// Listeners are borrowed. Both are false before `initialize`.
    bool add(StillImageMosaickerListener* listener);
    bool remove(StillImageMosaickerListener* listener);

    // Work. These return at once, and fail while earlier work goes on.

    /// Starts every stage that the settings call for. The first that fails ends the run.
    ResultEnum runAll();

    /// Each starts one stage, which goes on from what the earlier ones left.
    bool readImages();
    bool detectFeatures();
    /// `ANALYZE_CONNECTIVITY`, then `MATCH_PAIRS`.
    bool matchPairs();
    bool optimizeClusters();
    bool balanceGains();
    bool orthorectifyMosaics();
    bool georegisterMosaics();
    bool renderMosaics();
    bool writeMetadata();

    /// Stops the work and, unless a listener calls it, waits for that. Later stages are aborted
    /// too, until `reset`.
    void abort();

    StageEnum getCurrentStage() const;
    ResultEnum getResult() const;
    StatusEnum getStatus() const;
    /// The current stage, and how much of it is done.
    StageEnum getProgress(double& fraction) const;
    /// Of the current run; -1 before `initialize`.
    int getStageCount() const;
    /// The groups of overlapping images, each of which becomes a mosaic; -1 before `initialize`.
    int getClusterCount() const;

    // Choosing images

    /// The JPEG, PNG, TIFF and BMP files directly in `folder`; in byte order if `sort`.
    static std::vector<std::string> findImages(const std::string& folder, bool sort = true);
    /// Appends the images taken inside a box, given by its south-east and north-west corners. False
    /// when there are none, and before `initialize`.
    bool filterImageList(std::vector<std::string>& output, const std::vector<std::string>& input,
                         const std::pair<gis::GeoCoordinate, gis::GeoCoordinate>& box);
    /// The same for a circle.
    bool filterImageList(std::vector<std::string>& output, const std::vector<std::string>& input,
                         const gis::GeoCoordinate& centre, double radiusInMetres);

    // Settings

    /// Must not change while a stage runs.
    void setImageList(const std::vector<std::string>& paths);
    const std::vector<std::string>& getImageList() const;

    /// Features are taken only where the mask, which is copied, is not 0. An empty one allows all.
    void setImageMask(const Mask& mask);
    const Mask& getImageMask() const;

    /// Part of the cache's keys, so that a new text sets earlier results aside.
    void setVersion(const std::string& version);
    std::string getVersion() const;

    /// `initialize` sets those that are empty to "Mosaics", "Cache" and "OutputMetadata" beside the
    /// program. They are created when needed.
    void setMosaicFolder(const std::string& path);
    std::string getMosaicFolder() const;
    void setCacheFolder(const std::string& path);
    std::string getCacheFolder() const;
    void setXMLFolder(const std::string& path);
    std::string getXMLFolder() const;

    /// 2 at first. It counts when `initialize` is called.
    void setNumberOfThreads(int count);
    int getNumberOfThreads() const;

    /// `GPS_GUIDED` at first.
    void setPairMatchingType(PairMatchingEnum type);
    PairMatchingEnum getPairMatchingType() const;

    /// How many images beyond the next one `SEQUENTIAL` also tries.
    void setSequentialGapTolerance(unsigned int count);
    unsigned int getSequentialGapTolerance() const;

    /// Two images are joined when more than this share of the features in their overlap match.
    /// Scenes with trees or water need far less than the default.
    void setMinimumMatchesFraction(double fraction);
    double getMinimumMatchesFraction() const;

    /// Horizontal, in degrees. Above 0 it replaces the focal lengths of the images' metadata.
    void setFixedFieldOfView(double degrees);
    double getFixedFieldOfView() const;

    /// Off at first.
    void enableFocalLengthOptimization(bool enable);
    bool isFocalLengthOptimizationEnabled() const;

    /// A point at r image widths from the centre is seen at r / (1 + k r^2), unless k is optimised
    /// from here. Above 0.64 no ray reaches the corners of a 4:3 image: `NO_FIELD_OF_VIEW`.
    void setFixedRadialCoefficient(double k);
    double getFixedRadialCoefficient() const;

    /// On at first.
    void enableRadialCoefficientOptimization(bool enable);
    bool isRadialCoefficientOptimizationEnabled() const;

    /// Adds `BALANCE_GAINS` to `runAll`; off at first.
    void enableGainsBalancing(bool enable);
    bool isGainsBalancingEnabled() const;

    /// How strongly each gain is drawn to 1, against 1 for each overlap; 1 at first.
    void setGainsBalancingPriorLambda(double lambda);
    double getGainsBalancingPriorLambda() const;

    /// Adds `ORTHORECTIFY_MOSAICS` and `GEOREGISTER_MOSAICS` to `runAll`; off at first.
    void enableGeoregistration(bool enable);
    bool isGeoregistrationEnabled() const;

    /// Lets the GPS positions shape a mosaic as well as place it; on at first.
    void enableGPSPriorBundleAdjustment(bool enable);
    bool isGPSPriorBundleAdjustmentEnabled() const;

    /// Any but `NO_RENDERING`, which it is at first, adds `RENDER_MOSAICS` to `runAll`.
    void setRenderType(RenderTypeEnum type);
    RenderTypeEnum getRenderType() const;

    /// At 1, the most finely resolved part of any image keeps its resolution.
    void setMosaicScaleFactor(double factor);
    double getMosaicScaleFactor() const;

    /// Stretches the contrast of each mosaic; off at first.
    void enableAutoLevelAdjustment(bool enable);
    bool isAutoLevelAdjustmentEnabled() const;

    /// Also renders each image alone; off at first.
    void setWriteOrthoImages(bool write);
    bool getWriteOrthoImages() const;

    /// The levels at which the three kinds of message go to the `Logger`; 0, 1 and 2 at first.
    void setLogVerbosity(unsigned int error, unsigned int warning, unsigned int info);
    void getLogVerbosity(unsigned int& error, unsigned int& warning, unsigned int& info) const;

private:
    struct State;
    const std::unique_ptr<State> _state;
};

}  // namespace quarnel::vision
