// What keeps the reconstruction consistent: screening, bundle adjustment and pruning.

#include <algorithm>
#include <cmath>
#include <numeric>

#include "core/src/vision/georegistration/metadata/GeodesyUtils.h"
#include "core/src/vision/georegistration/structure/Checks.h"
#include "core/src/vision/georegistration/structure/SFMEngine.h"
#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "quarnel/gis/DigitalElevationModel.h"

namespace quarnel::vision {
namespace {

/// The 0.99 quantile of chi-square with two degrees of freedom.
constexpr double kInlierThreshold = 9.210340371976182;
constexpr std::size_t kMinObservationsOnKey = 3;
// Names for the last argument of the adjuster's calls: the priors are robust, while tie points and
// screened observations are plain.
constexpr bool kRobust = true, kPlain = false;

// Expects ECEF points and returns one terrain height for each, in the same order, since the caller
// pairs heights and landmarks by index.
std::vector<double> getLandmarkHeights(const gis::Geodesy& geodesy,
                                       const std::vector<tnl_vector_3>& points) {
    std::vector<double> heights;
    for (const tnl_vector_3& point : points) {
        const auto place = gis::Geodesy::convertECEFtoEllipsoidGeodetic(toPoint(point));
        heights.push_back(geodesy.getDigitalElevationModel()->getElevation(place, true));
    }
    return heights;
}

}  // namespace

/// Where the adjustment takes place: east, north and up from sea level below the cameras, so that
/// a point's third coordinate stands for its height.
class SFMEngine::LocalFrame {
public:
    /// Converts nothing.
    LocalFrame() = default;
    LocalFrame(const GeodesyUtils& utils, const gis::GeoCoordinate& origin)
        : _toECEF(utils.makeENUtoECEF(origin, gis::Geodesy::GEOID)),
          _toLocal(utils.makeECEFtoENU(origin, gis::Geodesy::GEOID)) {}

    // A camera maps world points to the image, so it is converted with the matrix of the opposite
    // direction: P * toECEF accepts local points, because these are first taken to ECEF.
    tmv_camera cameraToLocal(const tmv_camera& P) const { return P * _toECEF; }
    tmv_camera cameraToECEF(const tmv_camera& P) const { return P * _toLocal; }
    std::vector<tnl_vector_3> pointsToLocal(std::vector<tnl_vector_3> points) const {
        return moved(_toLocal, std::move(points));
    }
    std::vector<tnl_vector_3> pointsToECEF(std::vector<tnl_vector_3> points) const {
        return moved(_toECEF, std::move(points));
    }

private:
    static std::vector<tnl_vector_3> moved(const tnl_matrix_4x4& T,
                                           std::vector<tnl_vector_3> points) {
        // Rotation and translation only. The bottom row of the matrix is left out, so this holds
        // for rigid or affine transforms, not for projective ones.
        for (tnl_vector_3& X : points) X = T.topLeftCorner<3, 3>() * X + T.col(3).head<3>();
        return points;
    }

    tnl_matrix_4x4 _toECEF = tnl_matrix_4x4::Identity();
    tnl_matrix_4x4 _toLocal = tnl_matrix_4x4::Identity();
};

// Centres the frame on the mean of the camera positions, which keeps coordinates small beside
// ECEF's millions of metres. Without ECEF the frame is the identity, and all conversions leave
// their input unchanged. The keys must not be empty for the mean to make sense; `bundleAdjust`
// checks this before.
SFMEngine::LocalFrame SFMEngine::makeLocalFrame() const {
    if (!usingECEF()) return {};
    tnl_vector_3 mean = tnl_vector_3::Zero();
    for (const Key& key : _keys) mean += CameraUtils::CameraCentre(key.camera) / _keys.size();
    gis::GeoCoordinate origin = gis::Geodesy::convertECEFtoEllipsoidGeodetic(toPoint(mean));
    origin.setAltitude(0);
    return {GeodesyUtils(_settings.geodesy), origin};
}

// Judges each landmark by its worst reprojection over the keys, as a squared distance divided by
// the variance of the feature noise. With a noise sigma of 1 at level 0, a worst miss of 3 pixels
// gives 9 and passes the threshold of 9.21, while 3.1 pixels give 9.61 and fail. It changes flags,
// errors and counts, but no positions, and removes nothing.
void SFMEngine::screenLandmarks() {
    const std::vector<int> keyIds = getKeyIds();
    std::vector<int> frames;
    std::vector<Tessel::TrackPoint> points;
    for (Landmark& landmark : _landmarks) {
        _settings.trackSet->getTrackOnFrames(landmark.id, keyIds, frames, points);
        landmark.numObservations = static_cast<int>(points.size());
        landmark.error = 0;
        landmark.isInlier = false;
        // A single view does not fix the depth of a point, so such a landmark stays an outlier
        // with an error of 0.
        if (points.size() < 2) continue;

        double worst = 0;
        for (std::size_t n = 0; n < points.size(); ++n) {
            const tmv_camera& camera = _keys[findKeyIndex(frames[n])].camera;
            const tnl_vector_2 seen(points[n].x, points[n].y);
            worst = std::max(worst, (seen - tmv_project(camera, landmark.position)).squaredNorm());
        }
        // The level of the first observation stands for the whole track. At level 1 the sigma is
        // doubled, so with a base sigma of 1 a miss of 6 pixels gives 36 / 4 = 9 and still passes.
        landmark.error = worst / std::pow(sigmaAt(points.front().level), 2);
        landmark.isInlier = landmark.error < kInlierThreshold;
    }
}

// Refines cameras and inlier landmarks together in the local frame. Cameras and positions are
// written back only after a successful solve, so a failure on the way leaves them as they were,
// though the inlier flags and statistics are already renewed. The order of `inliers` is the
// adjuster's point numbering, which height priors, observations and the final read-out all share.
bool SFMEngine::bundleAdjust() {
    if (!QUARNEL_CHECK_AS(!_keys.empty(), "!keys_.empty()")) return false;
    resetStatistics();
    screenLandmarks();
    const Inliers inliers = collectInlierLandmarks();
    if (inliers.ids.empty()) return false;

    const LocalFrame frame = makeLocalFrame();
    // The adjuster outlives the call, so the setup of the last run has to go first.
    _adjuster.clear();
    if (!setUpCameras(frame)) return false;
    _adjuster.setPoints(frame.pointsToLocal(inliers.positions),
                        std::vector(inliers.ids.size(), BundleAdjuster::kVariable));
    if (_settings.usePriors) setUpCameraPriors(frame);
    if (_settings.useHeightPriors && !setUpHeightPriors(inliers)) return false;
    setUpTiePoints(frame);
    if (!setUpObservations(inliers) || !_adjuster.solve()) return false;

    takeAdjustment(frame);
    return true;
}

// Hands over the cameras in the order of `_keys`, whose indices the priors, tie points and
// observations use. Position priors are refused while priors are in use, and so is a key that
// fixes some of its rotation or intrinsics without being fixed as a whole.
bool SFMEngine::setUpCameras(const LocalFrame& frame) {
    if (!sfm::isSensible(std::ranges::all_of(_keys, &Key::hasDistinctParts))) return false;
    std::vector<tmv_camera> cameras;
    std::vector<BundleAdjuster::State> states;
    for (const Key& key : _keys) {
        const bool isFixed = key.fixedPartFlags == kWholeCamera;
        if (!sfm::isHandled(!_settings.usePriors || !(key.priorPartFlags & kPosition)) ||
            !sfm::isHandled(isFixed || (key.fixedPartFlags & ~kPosition) == 0)) {
            return false;
        }
        cameras.push_back(frame.cameraToLocal(key.camera));
        states.push_back(isFixed ? BundleAdjuster::kFixed : BundleAdjuster::kVariable);
    }
    _adjuster.setCameras(cameras, states);
    return true;
}

void SFMEngine::setUpCameraPriors(const LocalFrame& frame) {
    std::vector<int> focalKeys, angleKeys;
    std::vector<double> focalLengths, focalSigmas;
    std::vector<tnl_matrix_3x3> rotations;
    for (int i = 0; i < std::ssize(_keys); ++i) {
        const int parts = _keys[i].priorPartFlags;
        if (parts == 0) continue;
        // The prior must be split in the same frame as the adjusted cameras, or its rotation would
        // refer to other axes.
        const DecomposedP prior =
            CameraUtils::DecomposeP(frame.cameraToLocal(_keys[i].priorCamera));
        if (parts & kIntrinsics) {
            focalKeys.push_back(i);
            focalLengths.push_back(prior.K(0, 0));
            // The sigma is relative: a focal length of 1500 pixels and a fraction of 0.02 give 30
            // pixels.
            focalSigmas.push_back(prior.K(0, 0) * _settings.focalSigmaFraction);
        }
        if (parts & kRotation) {
            angleKeys.push_back(i);
            rotations.push_back(prior.R);
        }
    }
    _adjuster.setFocalPriors(focalKeys, focalLengths, focalSigmas, kRobust);
    _adjuster.setAnglePriors(angleKeys, rotations,
                             std::vector(angleKeys.size(), _settings.angleSigmas), kRobust);
    // Without any angle prior nothing in the data would determine a common bias.
    _adjuster.setEstimateAngleBias(_settings.estimateAngleBias && !angleKeys.empty());
}

bool SFMEngine::setUpHeightPriors(const Inliers& inliers) {
    if (!QUARNEL_CHECK_AS(usingECEF() && _settings.geodesy->usingDEM(),
                          "!\"Require Geodesy/DEM\"")) {
        return false;
    }
    std::vector<int> all(inliers.ids.size());
    // Every inlier gets a height prior, so the indices simply run from 0 in the order of
    // `setPoints`.
    std::iota(all.begin(), all.end(), 0);
    _adjuster.setHeightPriors(all, getLandmarkHeights(*_settings.geodesy, inliers.positions),
                              std::vector(all.size(), _settings.heightPriorSigma), kRobust);
    return true;
}

void SFMEngine::setUpTiePoints(const LocalFrame& frame) {
    std::vector<int> keys;
    Correspondences ties;
    for (const TiePoint& tie : _tiePoints) {
        // The key is present, since ties are accepted only for known keys and removed together
        // with them.
        keys.push_back(findKeyIndex(tie.keyId));
        ties.image.push_back(tie.imagePoint);
        ties.world.push_back(tie.worldPoint);
    }
    _adjuster.setTiePoints(keys, ties.image, frame.pointsToLocal(ties.world),
                           _settings.tiePointImageSigma, kPlain);
}

bool SFMEngine::setUpObservations(const Inliers& inliers) {
    for (int i = 0; i < std::ssize(_keys); ++i) {
        const std::vector<Match> matches = matchLandmarksToFramePoints(inliers, _keys[i].id);
        // One poorly observed key makes the whole adjustment fail, even if that key is fixed.
        if (matches.size() < kMinObservationsOnKey) return false;
        for (const Match& match : matches) {
            _adjuster.addObservation(i, match.landmark, match.pixel, match.sigma, kPlain);
        }
    }
    return true;
}

// Copies the result back into the engine, converted to ECEF. The inlier flags must not have
// changed since the landmarks were collected, because they alone tell which landmark a returned
// point belongs to.
void SFMEngine::takeAdjustment(const LocalFrame& frame) {
    const BundleAdjusterReport& report = _adjuster.getReport();
    _adjustmentSummary = {report.rmsObservationsFinal, report.maxObservationsFinal,
                          report.rmsFocalPriorsFinal,  report.maxFocalPriorsFinal,
                          report.rmsAnglePriorsFinal,  report.maxAnglePriorsFinal,
                          report.rmsHeightPriorsFinal, report.maxHeightPriorsFinal,
                          report.rmsTiePointsFinal,    report.maxTiePointsFinal};

    std::vector<tmv_camera> cameras;
    _adjuster.getCameras(cameras);
    for (std::size_t i = 0; i < _keys.size(); ++i) _keys[i].camera = frame.cameraToECEF(cameras[i]);

    std::vector<tnl_vector_3> points;
    std::vector<bool> unused;
    _adjuster.getPoints(points, unused);
    points = frame.pointsToECEF(std::move(points));
    auto next = points.begin();
    for (Landmark& landmark : _landmarks) {
        // The iterator advances on inliers only. If landmarks 4, 7 and 9 are kept and 7 is an
        // outlier, point 0 goes to 4 and point 1 to 9, while 7 keeps its old position.
        if (landmark.isInlier) landmark.position = *next++;
    }
}

// Removes landmarks with too few observations, then the outliers, and returns the root mean square
// of the worst errors of those left, in units of sigma. Erasing keeps the order by id that the
// lookups need.
double SFMEngine::pruneLandmarks(int minObservations) {
    resetStatistics();
    screenLandmarks();
    std::erase_if(_landmarks,
                  [&](const Landmark& l) { return l.numObservations < minObservations; });
    // Taken between the two removals, so short tracks do not lower the ratio. Of 200 landmarks
    // with 50 short ones and 30 outliers, 120 of 150 remain, which gives 0.8.
    const double counted = _landmarks.size();
    std::erase_if(_landmarks, [](const Landmark& l) { return !l.isInlier; });

    const int kept = static_cast<int>(_landmarks.size());
    double errors = 0;
    for (const Landmark& landmark : _landmarks) errors += landmark.error;
    _statistics = {kept, kept / counted, std::sqrt(errors / kept)};
    return _statistics.rms;
}

}  // namespace quarnel::vision
