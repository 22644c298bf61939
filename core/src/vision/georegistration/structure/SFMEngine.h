#pragma once

#include <cstdint>
#include <limits>
#include <vector>

#include "core/src/vision/georegistration/adjuster/BundleAdjuster.h"
#include "libs/matching/trackset/TrackSet.h"
#include "quarnel/gis/FourCorners.h"

namespace quarnel::vision {

/// A sparse reconstruction: the cameras of key frames, and landmarks that begin where the rays of
/// feature tracks meet the terrain.
///
/// With a geodesy all cameras and points are in Earth-centred metres; without one they are taken as
/// they come. Keys are named by their frame's index. A missing key, or another broken precondition,
/// is reported as a failed assertion and changes nothing.
class SFMEngine {
public:
    /// The parts of a camera, as bits. None may be both fixed and under a prior.
    enum Part : int { kIntrinsics = 1, kRotation = 2, kPosition = 4, kWholeCamera = 7 };

    /// Shorter tracks are not used.
    static constexpr int kMinTrackLength = 2;
    /// Stands for an error that has not been measured.
    static constexpr double kUnmeasured = 1e8;

    /// Of the latest seeding, resection or pruning.
    struct Statistics {
        int count = 0;
        double ratio = 0;
        double rms = kUnmeasured;
    };

    /// The final figures of a `BundleAdjusterReport`, until the next operation.
    struct AdjustmentSummary {
        double rmsObservations = kUnmeasured, maxObservations = kUnmeasured;
        double rmsFocalPriors = kUnmeasured, maxFocalPriors = kUnmeasured;
        double rmsAnglePriors = kUnmeasured, maxAnglePriors = kUnmeasured;
        double rmsHeightPriors = kUnmeasured, maxHeightPriors = kUnmeasured;
        double rmsTiePoints = kUnmeasured, maxTiePoints = kUnmeasured;
    };

    /// Forgets the settings and the structure.
    void reset();
    /// Forgets the keys, the landmarks and the tie points.
    void clearStructure();

    // Settings

    /// `displayAspect` matters only for a camera of which no intrinsics are known.
    void setImageSize(int width, int height, double displayAspect);
    /// Both are borrowed. The geodesy must have an elevation model.
    void setTrackSet(const Tessel::TrackSet* trackSet) { _settings.trackSet = trackSet; }
    bool setGeodesy(const gis::Geodesy* geodesy);
    /// In pixels; that of a feature doubles with each pyramid level.
    void setFeatureNoiseSigma(double sigma) { _settings.featureNoiseSigma = sigma; }
    void setTiePointImageSigma(double sigma) { _settings.tiePointImageSigma = sigma; }
    /// Switches the keys' priors on. The angles are azimuth, elevation and roll.
    void setPriorSigmas(double focalSigmaFraction, const tnl_vector_3& angleSigmasDegrees);
    void setEstimateAngleBias(bool estimate) { _settings.estimateAngleBias = estimate; }
    /// Draws the landmarks towards the terrain. In metres.
    void setHeightPriorSigma(double sigma);

    // Keys and tie points

    void addKey(int id);
    /// Its tie points go with it.
    void removeKey(int id);
    void setKeyFixedCamera(int id, const tmv_camera& camera, int parts);
    void setKeyPriorCamera(int id, const tmv_camera& camera, int parts);
    void setKeyCamera(int id, const tmv_camera& camera);
    void addTiePoint(int keyId, const tnl_vector_2& imagePoint, const tnl_vector_3& worldPoint);
    /// By ascending id.
    void getKeyCameras(std::vector<int>& ids, std::vector<tmv_camera>& cameras) const;

    // The structure

    /// Gives a landmark to each track on a key that lacks one. The statistics' ratio is the share
    /// of those whose ray met the ground: 1 when none lacked one, 0 for a key without tracks.
    void seedLandmarksFromGround(int id);
    bool hasLandmarks() const { return !_landmarks.empty(); }
    /// Finds a key's camera from 25 landmarks or more. The statistics are those of the inliers.
    bool resectKey(int id);
    /// Moves the keys' cameras, but not their positions, and the landmarks that fit them. False,
    /// with nothing moved, when a key sees too few landmarks or no usable solution is found.
    bool bundleAdjust();
    /// Keeps the landmarks that are seen on enough keys and fit them, and returns their RMS error
    /// in standard deviations. The statistics' ratio is of those that are seen often enough.
    double pruneLandmarks(int minObservations);
    /// How far most landmarks lie above the terrain, as a share of the cameras' height above them.
    double shareOverTerrain() const;
    /// Whether the landmarks tell how the keys are turned. About a line of cameras, they turn
    /// freely.
    bool holdsAttitude() const;

    // The camera of any other frame

    void setArbitraryCameraFixed(const tmv_camera& camera, int parts);
    void setArbitraryCameraPrior(const tmv_camera& camera, int parts);
    /// As `resectKey`.
    bool solveArbitraryCamera(int id, tmv_camera& camera);
    /// The uncertainty of the camera just solved, whose position alone must be fixed, when all its
    /// image points (pixels) or all its landmarks (metres) are off together. It is of the
    /// horizontal field of view, in degrees, and of turns about the camera's axes, in radians.
    bool computeArbitraryCameraCovariance(double imageSigma, double horizontalSigma,
                                          double verticalSigma, tnl_matrix_4x4& covariance) const;

    const Statistics& getStatistics() const { return _statistics; }
    const AdjustmentSummary& getAdjustmentSummary() const { return _adjustmentSummary; }

private:
    struct Settings {
        int imageWidth = 0, imageHeight = 0;
        double displayAspect = 0;
        const Tessel::TrackSet* trackSet = nullptr;
        const gis::Geodesy* geodesy = nullptr;
        bool usePriors = false, useHeightPriors = false, estimateAngleBias = false;
        double featureNoiseSigma = 0, tiePointImageSigma = 0;
        double focalSigmaFraction = 0, heightPriorSigma = 0;
        tnl_vector_3 angleSigmas = tnl_vector_3::Zero();  ///< In radians.
    };
    struct Key {
        int id = std::numeric_limits<int>::max();
        int fixedPartFlags = 0, priorPartFlags = 0;
        tmv_camera fixedCamera = tmv_camera::Zero();
        tmv_camera priorCamera = tmv_camera::Zero();
        tmv_camera camera = tmv_camera::Zero();

        bool hasDistinctParts() const { return (fixedPartFlags & priorPartFlags) == 0; }
    };
    struct Landmark {
        std::uint32_t id;  ///< Its track's.
        tnl_vector_3 position;
        double error = 0;  ///< The largest squared residual on a key, in standard deviations.
        int numObservations = 1;
        bool isInlier = true;
    };
    struct TiePoint {
        int keyId;
        tnl_vector_2 imagePoint;
        tnl_vector_3 worldPoint;
    };
    struct Inliers {
        std::vector<std::uint32_t> ids;
        std::vector<tnl_vector_3> positions;
    };
    struct Match {
        int landmark;  ///< Its place in the `Inliers`.
        tnl_vector_2 pixel;
        double sigma;
    };
    struct Correspondences {
        std::vector<tnl_vector_2> image;
        std::vector<tnl_vector_3> world;
    };
    class LocalFrame;

    bool usingECEF() const { return _settings.geodesy != nullptr; }
    void resetStatistics();
    int findKeyIndex(int id) const;
    Key* findKey(int id);
    std::vector<int> getKeyIds() const;
    double sigmaAt(int level) const;
    std::vector<Tessel::TrackPoint> getFramePoints(int id) const;
    Inliers collectInlierLandmarks() const;
    std::vector<Match> matchLandmarksToFramePoints(const Inliers& inliers, int id) const;

    // Resection.cpp
    double medianHeightOverTerrain() const;
    void createLandmarksFromGround(const std::vector<Tessel::TrackPoint>& candidates,
                                   double raised);
    bool resect(Key& key);
    tnl_matrix_3x3 defaultIntrinsics() const;

    // Adjustment.cpp
    void screenLandmarks();
    LocalFrame makeLocalFrame() const;
    bool setUpCameras(const LocalFrame& frame);
    void setUpCameraPriors(const LocalFrame& frame);
    bool setUpHeightPriors(const Inliers& inliers);
    void setUpTiePoints(const LocalFrame& frame);
    bool setUpObservations(const Inliers& inliers);
    void takeAdjustment(const LocalFrame& frame);

    Settings _settings;
    std::vector<Key> _keys;            ///< By ascending id.
    std::vector<Landmark> _landmarks;  ///< By ascending id.
    std::vector<TiePoint> _tiePoints;
    Key _arbCamera;
    Correspondences _resectionInliers;
    gis::FourCorners _footprint;
    BundleAdjuster _adjuster;
    Statistics _statistics;
    AdjustmentSummary _adjustmentSummary;
};

}  // namespace quarnel::vision
