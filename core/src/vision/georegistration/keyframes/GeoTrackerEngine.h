#pragma once

#include <deque>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/src/vision/georegistration/keyframes/Correction.h"
#include "core/src/vision/georegistration/keyframes/HealthRecord.h"
#include "core/src/vision/georegistration/keyframes/Levelling.h"
#include "core/src/vision/georegistration/metadata/MetadataPrefilter.h"
#include "core/src/vision/georegistration/structure/SFMEngine.h"

namespace quarnel::vision {

/// Turns tracked frames and their metadata into corrected metadata.
///
/// It keeps a window of recent frames, picks key frames among them for an `SFMEngine`, and
/// registers each frame against that structure twice: at once, for the low-lag output, and after a
/// delay, for the optimal one. A run is a stretch of frames that share one structure. For one
/// thread.
class GeoTrackerEngine {
public:
    /// Times are in seconds, angles in degrees, and other sigmas in pixels or metres.
    struct Settings {
        int frameWidth = 0, frameHeight = 0;
        double frameRate = 0;
        /// A frame is skipped when a corner looks less far below the horizontal.
        double minDepressionAngle = 10;

        // A key frame is made when a frame shares less with the last one, or comes later than this.
        int minSharedTracks = 25;
        double minOverlap = 0.75;
        double maxKeyGap = 4;
        /// Needing one sooner than this ends the run.
        double minKeyGap = 0.1;

        double windowSize = 30;
        double outputDelayFraction = 0.5;  ///< Of the window.

        double featureNoiseSigma = 2, tiePointImageSigma = 3;
        double horizontalSigma = 2, verticalSigma = 5;  ///< Of the tie points on the ground.
        double scaleFactorSigma = 0.1;
        double azimuthSigma = 2, elevationSigma = 2, rollSigma = 10;
        /// Terrain is off as a whole, not landmark by landmark, so a small value would outvote the
        /// angles.
        double heightPriorSigma = 200;
        bool estimateAngleBias = true;

        /// Takes ground within a metre of sea level for missing terrain, and skips the frame.
        bool checkGroundHeight = true;
        bool lowLagOutput = true, optimalOutput = true;

        bool isValid() const;
        int framesIn(double seconds) const;
    };

    /// The bits of a quality. A frame that is not registered has no other.
    enum Quality : int {
        kRegistered = 1,
        kPredicted = 2,
        kKeyFrame = 4,
        kTiePoints = 8,
        kCovariance = 16,
    };

    /// Borrows both objects, and changes both. `corners` needs a geoid and an elevation model.
    bool initialize(const Settings& settings, gis::FourCorners* corners,
                    Tessel::TrackSet* trackSet);

    /// Indices must rise, but may leave gaps. `time` is the frame's timestamp; nothing is smoothed
    /// across one that falls, or that leaps by more than the window. `record` is the metadata in
    /// force, under its own timestamp.
    void addFrame(int frameIndex, std::uint64_t time, const gis::CameraMetadata& record);
    /// The altitude is above the geoid. It is used when the next key frame is made.
    void addTiePoint(int frameIndex, double x, double y, double latitude, double longitude,
                     double altitude);
    /// Delivers the frames that are still within the delay, and ends the run.
    void flush();

    /// Each output gives each frame once, in order. False when none is waiting.
    bool popLowLagMetadata(int& frameIndex, gis::CameraMetadata& metadata, int& quality);
    bool popOptimalMetadata(int& frameIndex, gis::CameraMetadata& metadata, int& quality);
    bool getHealthReport(std::vector<std::string>& texts) { return _health.getReport(texts); }

private:
    enum State { kBooting, kTracking };
    static constexpr int kNoFrame = std::numeric_limits<int>::max();

    struct Comparison {
        Levelling levelling;
        double next = 0;  ///< In seconds, by the frame rate.
    };
    /// Frames that share one structure. It lasts until they have all been delivered.
    struct Run {
        SFMEngine sfm;
        bool usedTiePoints = false;
        Comparison optimal;
        Comparison lowLag;  ///< By the latest structure.
        /// In the camera's axes.
        tnl_matrix_3x3 receivedBias = tnl_matrix_3x3::Identity();
        bool seeksBias = false;  ///< In the structure, until tie points tell it.
        Correction lowLagCorrection, optimalCorrection;
    };
    struct Frame {
        int frameIndex;
        gis::CameraMetadata metadata;  ///< As received, until it is smoothed.
        gis::CameraMetadata outputMetadata;
        std::shared_ptr<Run> run;
        bool isLocated = true;         ///< Records near it tell the camera's place.
        bool skipped = false;          ///< It cannot serve the structure.
        bool beforeTimeBreak = false;  ///< It is smoothed, and the prefilter has forgotten it.
        bool registered = false;
        bool finalised = false;
        bool hasCovariance = false;
        bool keyFrame = false;
        bool hasTiePoints = false;

        int quality() const;
    };
    struct Output {
        int frameIndex;
        gis::CameraMetadata metadata;
        int quality;
    };
    struct TiePoint {
        int frameIndex;
        tnl_vector_2 pixel;
        tnl_vector_3 ground;  ///< Earth-centred.
    };

    // GeoTrackerEngine.cpp: the passage of frames through the window.
    bool breaksTime(std::uint64_t now) const;
    void restartPrefilter();
    void smooth(Frame& frame) const;
    bool isUsable(const Frame& frame);
    bool hasSuspiciousHeight(const gis::CameraMetadata& md);
    std::optional<DecomposedP> cameraOf(const gis::CameraMetadata& md) const;
    bool restsOnRecords(const Run& run) const;
    void correct(Frame& frame, Correction& correction, bool isFinal);
    bool registerCamera(const Frame& frame, const DecomposedP& received, tmv_camera& solved);
    void level(tnl_matrix_3x3& registered, Run& run, Levelling& levelling, double time) const;
    void compareAgain();
    void compareWithReceived(Run& run, Comparison& comparison, double until);
    bool disagreesWithVideo(const Frame& frame) const;
    void finalise(Frame& frame);
    void advanceOutput(int lastIndex, bool deliver);
    void trimWindow();
    static bool pop(std::deque<Output>& queue, int& frameIndex, gis::CameraMetadata& metadata,
                    int& quality);

    // KeyFrames.cpp: the life of a run.
    void boot(Frame& frame);
    void track(const Frame& frame);
    std::vector<Frame*> keyFrames();
    bool sharesEnough(int lastKey, int frameIndex) const;
    Frame* findCandidate();
    tmv_camera addKey(const Frame& frame);
    bool makeKeyFrame(Frame& frame);
    static bool isResectionSound(const SFMEngine& sfm);
    bool attachTiePoints();
    bool attach(const TiePoint& tie);
    bool optimiseOrUndo();
    bool optimise();
    bool liesOffTerrain() const;
    void setPriorSigmas(const std::vector<Frame*>& keys, bool withTiePoints);
    void smoothKeys(const std::vector<Frame*>& keys);
    void holdFirstKey();
    bool isAdjustmentSound();
    bool seedLandmarks(int frameIndex);
    void endRun();
    void restartBooting();
    void startRun();

    Settings _settings;
    gis::FourCorners* _corners = nullptr;
    Tessel::TrackSet* _trackSet = nullptr;
    MetadataPrefilter _prefilter;
    HealthRecord _health;

    std::deque<Frame> _frameQueue;
    std::size_t _framesPastOutput = 0;  ///< At the front of `_frameQueue`.
    std::deque<Output> _lowLagQueue, _optimalQueue;
    std::vector<TiePoint> _tiePointQueue;
    double _lastTieTime = 0;

    State _state = kBooting;
    int _runStart = kNoFrame;  ///< The first frame since the last restart that is in the window.
    double _runStartTime = 0;  ///< Of the frame that booted.
    std::deque<double> _runLengths;
    std::shared_ptr<Run> _run;      ///< The one that goes on.
    bool _outputOutsideRun = true;  ///< No frame of this run has reached the output yet.
};

}  // namespace quarnel::vision
