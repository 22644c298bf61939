#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Size.h"
#include "quarnel/gis/CameraErrors.h"
#include "quarnel/gis/CameraMetadata.h"
#include "quarnel/gis/FourCorners.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision {

class GeoTracker;
class OverlayDetector;

/// Corrects the attitude and the fields of view in a flight's metadata by what its video shows of
/// the terrain. The camera's position is trusted, but for noise: optimal metadata have it smoothed.
/// Between records, and for 2.5 s after the last one, the platform is taken to fly on. Without tie
/// points their attitude keeps the average of the received one.
///
/// Each frame comes out twice, under its timestamp: almost at once as low-lag metadata, and after
/// the output delay as optimal metadata. Both queue up until they are read. Timestamps are in
/// microseconds; nothing is smoothed across one that falls, or that leaps by more than the window.
/// Masks and tie points count rows from the top of the picture. For one thread at a time; features
/// are tracked on a second one.
class QUARNEL_API MetadataOptimizer {
public:
    enum StatusEnum : int {
        SUCCESS = 0,
        PENDING = 1,                    ///< The image was taken, but no frame has been tracked yet.
        NO_METADATA = 2,                ///< No output is waiting.
        MISSING_ELEVATION = 4,          ///< No footprint object, or one without an elevation model.
        INVALID_PARAMETERS = 5,         ///< The delay is not from 0.1 to 0.9 of the window.
        INVALID_IMAGE = 6,              ///< The image or the mask does not have the frame size.
        INCOMPLETE_FRAME_METADATA = 7,  ///< Does not arise: `addMetadata` refuses such records.
        INCOMPLETE_METADATA = 8,        ///< The pose has a part that is missing or impossible.
        MISSING_TIMESTAMP = 9,
        OVERLAY_DETECTION_FAILURE = 10,  ///< The image is dropped, and detection is given up.
        FAILURE = 11,
    };

    static constexpr double WINDOW_SIZE = 30;
    static constexpr double OUTPUT_DELAY = 10;
    static constexpr double FRAME_RATE = 60;
    /// Overlays are sought in this many images, this far apart.
    static constexpr std::uint32_t OVERLAY_DETECTION_FRAMES = 30;
    static constexpr std::uint32_t OVERLAY_DETECTION_SPACING = 15;

    MetadataOptimizer();
    MetadataOptimizer(const MetadataOptimizer&) = delete;
    MetadataOptimizer& operator=(const MetadataOptimizer&) = delete;
    virtual ~MetadataOptimizer();

    // Settings, for the next `initialize`. A negative value is stored as 0.

    /// The seconds of video that are adjusted together; at least 10.
    void setWindowSize(double seconds) { _windowSize = std::max(seconds, 0.0); }
    double getWindowSize() const { return _windowSize; }
    void setOutputDelay(double seconds) { _outputDelay = std::max(seconds, 0.0); }
    double getOutputDelay() const { return _outputDelay; }
    /// Of the images that will be added. Durations are counted in frames, not by timestamps.
    void setFrameRate(double rate) { _frameRate = std::max(rate, 0.0); }
    double getFrameRate() const { return _frameRate; }
    /// Only the standard deviations are used, and must be positive. They begin at 2 degrees of
    /// azimuth and elevation, 10 of roll, and a tenth of the scale. With the flag, all the angles
    /// received may be off by one common turn, which shows where the flight is not straight.
    void setCameraErrors(const gis::CameraErrors& errors, bool estimateAngleBias);
    /// Returns the flag, which is false at first.
    bool getCameraErrors(gis::CameraErrors& errors) const;

    /// Borrows `footprint`, whose geodesy needs a geoid and an elevation model, and keeps updating
    /// it; leave it in the mode `CAMERA_POSE`, or low-lag footprints will be those received. Frames
    /// must be at least 360 pixels wide. With `lowLagOnly` there is no optimal metadata before
    /// `flush`. Features are sought where `mask` is true, until overlays have been detected.
    StatusEnum initialize(const Size& frameSize, gis::FourCorners* footprint,
                          bool lowLagOnly = false, bool detectOverlay = false,
                          const Mask* mask = nullptr);
    bool isInitialized() const { return _initialized; }
    /// Drops all work, and restores the settings but for the flag of the camera errors.
    void reset();

    /// By the clock of the images; one record a second will do. All must have one vertical datum.
    StatusEnum addMetadata(const gis::CameraMetadata& metadata);
    /// Copies the image, upright whatever its origin, and works on one earlier frame; with `wait`
    /// each time, on the one before it. `status` is news of that work, mostly empty. Blocks while
    /// tracking is far behind. Images before the first metadata and after `flush` are ignored.
    /// After an internal error, which is logged, the result is `FAILURE` until `reset`.
    StatusEnum addImage(const Image& image, std::uint64_t timestamp, std::string& status,
                        bool wait);
    /// Known ground points, with altitudes above the geoid, in a recent image of exactly this
    /// timestamp. `FAILURE` for lists of unequal length, or a point that is not a number.
    StatusEnum addTiePoints(const std::vector<gis::GeoCoordinate>& groundPoints,
                            const std::vector<Point<double>>& imagePoints, std::uint64_t timestamp);
    /// Ends the stream: works on all frames that still wait, and releases all output. Adds to
    /// `news` what `addImage` would have said of each of them. `FAILURE` after an internal error.
    StatusEnum flush(std::vector<std::string>* news = nullptr);

    /// The oldest record that waits, with its footprint where the camera sees the ground.
    StatusEnum getLowLagMetadata(gis::CameraMetadata& metadata);
    /// A frame that is not `registered` has smoothed metadata with the last correction applied, or
    /// lies more than 0.5 s from any record, and not between two that are at most 2.5 s apart:
    /// there its position is a guess. With tie points, a registered one has a covariance.
    StatusEnum getOptimalMetadata(gis::CameraMetadata& metadata, bool& registered);

    /// `addImage` without waiting, and then `getLowLagMetadata`, which is of an earlier frame.
    StatusEnum optimize(gis::CameraMetadata& result, std::uint64_t timestamp, const Image& image);
    /// The same after `addMetadata`.
    StatusEnum optimize(gis::CameraMetadata& result, std::uint64_t timestamp, const Image& image,
                        const gis::CameraMetadata& metadata);

    /// The mask in use, given or detected; false if there is none.
    bool getMask(Mask& mask) const;

private:
    bool sampleOverlay(const Image& image);

    std::unique_ptr<GeoTracker> _geoTracker;
    std::unique_ptr<OverlayDetector> _overlayDetector;  ///< While overlays are being sought.
    std::uint32_t _imageCount = 0;
    std::uint32_t _overlaySamples = 0;
    bool _initialized = false;
    bool _cameraErrorsFlag = false;
    double _windowSize = WINDOW_SIZE;
    double _outputDelay = OUTPUT_DELAY;
    double _frameRate = FRAME_RATE;
    gis::CameraErrors _cameraErrors;
};

}  // namespace quarnel::vision
