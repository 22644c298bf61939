#pragma once

#include <deque>
#include <map>

#include "core/src/vision/georegistration/keyframes/GeoTrackerEngine.h"
#include "core/src/vision/georegistration/optimizer/TrackingThread.h"
#include "libs/imagecore/ops/tic_convert.h"
#include "quarnel/vision/MetadataOptimizer.h"

namespace quarnel::vision {

/// The work behind a `MetadataOptimizer`, whose header describes these operations. It has the
/// images tracked on a second thread, and gives each tracked frame to the key-frame engine with the
/// metadata in force at its time.
class GeoTracker {
public:
    using Status = MetadataOptimizer::StatusEnum;

    struct Settings {
        Size frameSize;
        bool standardDefinition;  ///< May be interlaced: then the first field alone is tracked.
        double windowSize, outputDelay, frameRate;
        gis::CameraErrors cameraErrors;
        bool estimateAngleBias;
        bool lowLagOnly;
    };

    Status initialize(const Settings& settings, gis::FourCorners* corners);
    /// Zero until `initialize` has accepted the footprint.
    const Size& getFrameSize() const { return _frameSize; }

    /// Holds from the next image on. False unless it has the frames' size.
    bool setMask(const Mask& mask);
    bool getMask(Mask& mask) const { return _mask.getWidth() > 0 && _mask.copy(mask); }

    Status addImage(const Image& image, std::uint64_t timestamp, std::string& status, bool wait);
    Status addMetadata(const gis::CameraMetadata& metadata);
    Status addTiePoints(const std::vector<gis::GeoCoordinate>& ground,
                        const std::vector<Point<double>>& image, std::uint64_t timestamp);
    Status getLowLagMetadata(gis::CameraMetadata& metadata);
    Status getOptimalMetadata(gis::CameraMetadata& metadata, bool& registered);
    Status flush(std::vector<std::string>* news);

private:
    Status stickyStatus() const;
    int nextFrame() const { return _firstFrame + static_cast<int>(_timestamps.size()); }
    bool enqueue(const Image& image, std::uint64_t timestamp);
    void process(int frame);
    const gis::CameraMetadata& findMetadataAt(std::uint64_t timestamp);
    void forgetOldTimestamps(int frame);
    std::string takeStatusText();

    bool _initialized = false;
    bool _flushed = false;
    bool _failed = false;
    Size _frameSize;
    bool _mayBeInterlaced = false;
    tic_interlace_detector _interlaceDetector;
    Mask _mask;
    gis::FourCorners* _corners = nullptr;

    double _framesRemembered = 0;
    int _firstFrame = 0;
    std::deque<std::uint64_t> _timestamps;  ///< Of the frames from `_firstFrame` on.
    std::map<std::uint64_t, int> _timestampToFrame;
    std::map<std::uint64_t, gis::CameraMetadata> _metadataByTime;

    Tessel::TrackSet _trackSet;
    GeoTrackerEngine _engine;
    TrackingThread _tracker;  ///< Last, so that it stops before the track set goes.
};

}  // namespace quarnel::vision
