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
constexpr bool kRobust = true, kPlain = false;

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
        : toECEF_(utils.makeENUtoECEF(origin, gis::Geodesy::GEOID)),
          toLocal_(utils.makeECEFtoENU(origin, gis::Geodesy::GEOID)) {}

    tmv_camera cameraToLocal(const tmv_camera& P) const { return P * toECEF_; }
    tmv_camera cameraToECEF(const tmv_camera& P) const { return P * toLocal_; }
    std::vector<tnl_vector_3> pointsToLocal(std::vector<tnl_vector_3> points) const {
        return moved(toLocal_, std::move(points));
    }
    std::vector<tnl_vector_3> pointsToECEF(std::vector<tnl_vector_3> points) const {
        return moved(toECEF_, std::move(points));
    }

private:
    static std::vector<tnl_vector_3> moved(const tnl_matrix_4x4& T,
                                           std::vector<tnl_vector_3> points) {
        for (tnl_vector_3& X : points) X = T.topLeftCorner<3, 3>() * X + T.col(3).head<3>();
        return points;
    }

    tnl_matrix_4x4 toECEF_ = tnl_matrix_4x4::Identity();
    tnl_matrix_4x4 toLocal_ = tnl_matrix_4x4::Identity();
};

SFMEngine::LocalFrame SFMEngine::makeLocalFrame() const {
    if (!usingECEF()) return {};
    tnl_vector_3 mean = tnl_vector_3::Zero();
    for (const Key& key : keys_) mean += CameraUtils::CameraCentre(key.camera) / keys_.size();
    gis::GeoCoordinate origin = gis::Geodesy::convertECEFtoEllipsoidGeodetic(toPoint(mean));
    origin.setAltitude(0);
    return {GeodesyUtils(settings_.geodesy), origin};
}

void SFMEngine::screenLandmarks() {
    const std::vector<int> keyIds = getKeyIds();
    std::vector<int> frames;
    std::vector<Tessel::TrackPoint> points;
    for (Landmark& landmark : landmarks_) {
        settings_.trackSet->getTrackOnFrames(landmark.id, keyIds, frames, points);
        landmark.numObservations = static_cast<int>(points.size());
        landmark.error = 0;
        landmark.isInlier = false;
        if (points.size() < 2) continue;

        double worst = 0;
        for (std::size_t n = 0; n < points.size(); ++n) {
            const tmv_camera& camera = keys_[findKeyIndex(frames[n])].camera;
            const tnl_vector_2 seen(points[n].x, points[n].y);
            worst = std::max(worst, (seen - tmv_project(camera, landmark.position)).squaredNorm());
        }
        landmark.error = worst / std::pow(sigmaAt(points.front().level), 2);
        landmark.isInlier = landmark.error < kInlierThreshold;
    }
}

bool SFMEngine::bundleAdjust() {
    if (!QUARNEL_CHECK(!keys_.empty())) return false;
    resetStatistics();
    screenLandmarks();
    const Inliers inliers = collectInlierLandmarks();
    if (inliers.ids.empty()) return false;

    const LocalFrame frame = makeLocalFrame();
    adjuster_.clear();
    if (!setUpCameras(frame)) return false;
    adjuster_.setPoints(frame.pointsToLocal(inliers.positions),
                        std::vector(inliers.ids.size(), BundleAdjuster::kVariable));
    if (settings_.usePriors) setUpCameraPriors(frame);
    if (settings_.useHeightPriors && !setUpHeightPriors(inliers)) return false;
    setUpTiePoints(frame);
    if (!setUpObservations(inliers) || !adjuster_.solve()) return false;

    takeAdjustment(frame);
    return true;
}

bool SFMEngine::setUpCameras(const LocalFrame& frame) {
    if (!sfm::isSensible(std::ranges::all_of(keys_, &Key::hasDistinctParts))) return false;
    std::vector<tmv_camera> cameras;
    std::vector<BundleAdjuster::State> states;
    for (const Key& key : keys_) {
        const bool isFixed = key.fixedPartFlags == kWholeCamera;
        if (!sfm::isHandled(!settings_.usePriors || !(key.priorPartFlags & kPosition)) ||
            !sfm::isHandled(isFixed || (key.fixedPartFlags & ~kPosition) == 0)) {
            return false;
        }
        cameras.push_back(frame.cameraToLocal(key.camera));
        states.push_back(isFixed ? BundleAdjuster::kFixed : BundleAdjuster::kVariable);
    }
    adjuster_.setCameras(cameras, states);
    return true;
}

void SFMEngine::setUpCameraPriors(const LocalFrame& frame) {
    std::vector<int> focalKeys, angleKeys;
    std::vector<double> focalLengths, focalSigmas;
    std::vector<tnl_matrix_3x3> rotations;
    for (int i = 0; i < std::ssize(keys_); ++i) {
        const int parts = keys_[i].priorPartFlags;
        if (parts == 0) continue;
        const DecomposedP prior =
            CameraUtils::DecomposeP(frame.cameraToLocal(keys_[i].priorCamera));
        if (parts & kIntrinsics) {
            focalKeys.push_back(i);
            focalLengths.push_back(prior.K(0, 0));
            focalSigmas.push_back(prior.K(0, 0) * settings_.focalSigmaFraction);
        }
        if (parts & kRotation) {
            angleKeys.push_back(i);
            rotations.push_back(prior.R);
        }
    }
    adjuster_.setFocalPriors(focalKeys, focalLengths, focalSigmas, kRobust);
    adjuster_.setAnglePriors(angleKeys, rotations,
                             std::vector(angleKeys.size(), settings_.angleSigmas), kRobust);
    adjuster_.setEstimateAngleBias(settings_.estimateAngleBias && !angleKeys.empty());
}

bool SFMEngine::setUpHeightPriors(const Inliers& inliers) {
    if (!QUARNEL_CHECK_AS(usingECEF() && settings_.geodesy->usingDEM(), "!\"Require Geodesy/DEM\""))
        return false;
    std::vector<int> all(inliers.ids.size());
    std::iota(all.begin(), all.end(), 0);
    adjuster_.setHeightPriors(all, getLandmarkHeights(*settings_.geodesy, inliers.positions),
                              std::vector(all.size(), settings_.heightPriorSigma), kRobust);
    return true;
}

void SFMEngine::setUpTiePoints(const LocalFrame& frame) {
    std::vector<int> keys;
    Correspondences ties;
    for (const TiePoint& tie : tiePoints_) {
        keys.push_back(findKeyIndex(tie.keyId));
        ties.image.push_back(tie.imagePoint);
        ties.world.push_back(tie.worldPoint);
    }
    adjuster_.setTiePoints(keys, ties.image, frame.pointsToLocal(ties.world),
                           settings_.tiePointImageSigma, kPlain);
}

bool SFMEngine::setUpObservations(const Inliers& inliers) {
    for (int i = 0; i < std::ssize(keys_); ++i) {
        const std::vector<Match> matches = matchLandmarksToFramePoints(inliers, keys_[i].id);
        if (matches.size() < kMinObservationsOnKey) return false;
        for (const Match& match : matches) {
            adjuster_.addObservation(i, match.landmark, match.pixel, match.sigma, kPlain);
        }
    }
    return true;
}

void SFMEngine::takeAdjustment(const LocalFrame& frame) {
    const BundleAdjusterReport& report = adjuster_.getReport();
    adjustmentSummary_ = {report.rmsObservationsFinal, report.maxObservationsFinal,
                          report.rmsFocalPriorsFinal,  report.maxFocalPriorsFinal,
                          report.rmsAnglePriorsFinal,  report.maxAnglePriorsFinal,
                          report.rmsHeightPriorsFinal, report.maxHeightPriorsFinal,
                          report.rmsTiePointsFinal,    report.maxTiePointsFinal};

    std::vector<tmv_camera> cameras;
    adjuster_.getCameras(cameras);
    for (std::size_t i = 0; i < keys_.size(); ++i) keys_[i].camera = frame.cameraToECEF(cameras[i]);

    std::vector<tnl_vector_3> points;
    std::vector<bool> unused;
    adjuster_.getPoints(points, unused);
    points = frame.pointsToECEF(std::move(points));
    auto next = points.begin();
    for (Landmark& landmark : landmarks_) {
        if (landmark.isInlier) landmark.position = *next++;
    }
}

double SFMEngine::pruneLandmarks(int minObservations) {
    resetStatistics();
    screenLandmarks();
    std::erase_if(landmarks_,
                  [&](const Landmark& l) { return l.numObservations < minObservations; });
    const double counted = landmarks_.size();
    std::erase_if(landmarks_, [](const Landmark& l) { return !l.isInlier; });

    const int kept = static_cast<int>(landmarks_.size());
    double errors = 0;
    for (const Landmark& landmark : landmarks_) errors += landmark.error;
    statistics_ = {kept, kept / counted, std::sqrt(errors / kept)};
    return statistics_.rms;
}

}  // namespace quarnel::vision
