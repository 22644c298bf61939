// How a run boots, gains key frames and ends.

#include <algorithm>

#include "core/src/vision/georegistration/keyframes/GeoTrackerEngine.h"
#include "core/src/vision/georegistration/keyframes/GeoTrackerUtils.h"

namespace quarnel::vision {
namespace {

constexpr int kMinInliers = 25;
constexpr double kMinInlierRatio = 0.5;
constexpr int kMinKeysOfLandmark = 2;

/// Widens the priors where tie points, or a zoom, say more than the metadata.
constexpr double kLoosePrior = 5;
constexpr double kLeastZoom = 0.2;

constexpr double kLargestObservationRms = 5;

struct AdjustmentLimit {
    double SFMEngine::AdjustmentSummary::*rms;
    double largest;
    HealthRecord::Condition condition;
};

constexpr AdjustmentLimit kAdjustmentLimits[] = {
    {&SFMEngine::AdjustmentSummary::rmsFocalPriors, 10, HealthRecord::kFieldOfViewDiscrepancy},
    {&SFMEngine::AdjustmentSummary::rmsAnglePriors, 10, HealthRecord::kAngleDiscrepancy},
    {&SFMEngine::AdjustmentSummary::rmsHeightPriors, 5, HealthRecord::kHeightDiscrepancy},
    {&SFMEngine::AdjustmentSummary::rmsTiePoints, 10, HealthRecord::kTiePointDiscrepancy},
};

/// Beyond one standard deviation the received field of view is doubtful. The one that the
/// adjustment has found is used all the same.
constexpr double kSuspectFocalPriors = 1;

/// Of the cameras' height over the landmarks. A field of view or an altitude that is off by a tenth
/// raises or lowers these by about half as much, since the priors hold them back.
constexpr double kLargestHeightShare = 0.04;
constexpr double kPositionError = 5;  ///< In metres, as GPS wanders.

/// Breaks are frequent when none of so many runs has lasted so many seconds.
constexpr std::size_t kRunsRemembered = 5;
constexpr double kLongRun = 30;

std::vector<tnl_vector_2> positionsOf(const std::vector<Tessel::TrackPoint>& points) {
    std::vector<tnl_vector_2> positions;
    for (const auto& point : points) positions.emplace_back(point.x, point.y);
    return positions;
}

}  // namespace

void GeoTrackerEngine::boot(Frame& frame) {
    _run->sfm.setKeyCamera(frame.frameIndex, addKey(frame));
    if (!seedLandmarks(frame.frameIndex)) {
        _run->sfm.clearStructure();
        frame.skipped = true;
        _health.raise(HealthRecord::kNoGroundIntersection);
        return;
    }
    frame.keyFrame = true;
    _state = kTracking;
    _runStartTime = frame.frameIndex / _settings.frameRate;
    _health.buildReport();
}

void GeoTrackerEngine::track(const Frame& frame) {
    const std::vector<Frame*> keys = keyFrames();
    if (keys.empty()) return endRun();

    const int lastKey = keys.back()->frameIndex;
    const double keyGap = (frame.frameIndex - lastKey) / _settings.frameRate;
    if (keyGap <= _settings.maxKeyGap && sharesEnough(lastKey, frame.frameIndex)) return;

    Frame* candidate = findCandidate();
    const bool goesOn = candidate && keyGap >= _settings.minKeyGap && makeKeyFrame(*candidate) &&
                        attachTiePoints() && optimiseOrUndo() &&
                        seedLandmarks(candidate->frameIndex);
    if (!goesOn) endRun();
    _health.buildReport();
}

std::vector<GeoTrackerEngine::Frame*> GeoTrackerEngine::keyFrames() {
    std::vector<Frame*> keys;
    for (Frame& frame : _frameQueue) {
        if (frame.keyFrame && frame.run == _run) keys.push_back(&frame);
    }
    return keys;
}

bool GeoTrackerEngine::sharesEnough(int lastKey, int frameIndex) const {
    std::vector<Tessel::TrackPoint> before, now;
    _trackSet->getMatches(lastKey, frameIndex, SFMEngine::kMinTrackLength, before, now);
    return std::ssize(now) >= _settings.minSharedTracks &&
           estimateOverlap(_settings.frameWidth, _settings.frameHeight, positionsOf(before),
                           positionsOf(now)) >= _settings.minOverlap;
}

// The newest registered frame of the run, unless that is a key frame already.
GeoTrackerEngine::Frame* GeoTrackerEngine::findCandidate() {
    const auto found = std::find_if(_frameQueue.rbegin(), _frameQueue.rend(),
                                    [&](const Frame& f) { return f.registered || f.run != _run; });
    return found != _frameQueue.rend() && found->run == _run && !found->keyFrame ? &*found
                                                                                 : nullptr;
}

// Returns the camera of the frame's metadata.
tmv_camera GeoTrackerEngine::addKey(const Frame& frame) {
    const auto [K, R, C] = cameraOf(frame.metadata).value();
    const tmv_camera P = CameraUtils::ComposeP(K, R, C);
    _run->sfm.addKey(frame.frameIndex);
    _run->sfm.setKeyFixedCamera(frame.frameIndex, P, SFMEngine::kPosition);
    _run->sfm.setKeyPriorCamera(frame.frameIndex, P, SFMEngine::kIntrinsics | SFMEngine::kRotation);
    return P;
}

bool GeoTrackerEngine::makeKeyFrame(Frame& frame) {
    if (!frame.metadata.isCameraPoseSet()) return false;
    addKey(frame);
    frame.keyFrame = _run->sfm.resectKey(frame.frameIndex) && isResectionSound(_run->sfm);
    return frame.keyFrame;
}

bool GeoTrackerEngine::isResectionSound(const SFMEngine& sfm) {
    const SFMEngine::Statistics& inliers = sfm.getStatistics();
    return inliers.count >= kMinInliers && inliers.ratio >= kMinInlierRatio;
}

// Tie points of frames after the newest key frame go on waiting.
bool GeoTrackerEngine::attachTiePoints() {
    const std::vector<Frame*> keys = keyFrames();
    const int first = keys.front()->frameIndex, last = keys.back()->frameIndex;

    bool sound = true;
    std::vector<TiePoint> waiting;
    for (const TiePoint& tie : _tiePointQueue) {
        if (!sound || tie.frameIndex > last) {
            waiting.push_back(tie);
        } else if (tie.frameIndex >= first) {
            sound = attach(tie);
        }
    }
    _tiePointQueue = std::move(waiting);
    return sound;
}

bool GeoTrackerEngine::attach(const TiePoint& tie) {
    Frame& frame = *std::ranges::lower_bound(_frameQueue, tie.frameIndex, {}, &Frame::frameIndex);
    if (frame.frameIndex != tie.frameIndex || !(frame.keyFrame || makeKeyFrame(frame))) {
        return false;
    }
    _run->sfm.addTiePoint(tie.frameIndex, tie.pixel, tie.ground);
    frame.hasTiePoints = true;
    return true;
}

// The frames that wait for the output must not be registered against a structure that was refused.
bool GeoTrackerEngine::optimiseOrUndo() {
    SFMEngine before = _run->sfm;
    if (optimise()) return true;
    _run->sfm = std::move(before);
    return false;
}

bool GeoTrackerEngine::optimise() {
    const std::vector<Frame*> keys = keyFrames();
    const bool withTiePoints = std::ranges::any_of(keys, &Frame::hasTiePoints);
    if (!withTiePoints) _health.raise(HealthRecord::kNoTiePoints);
    smoothKeys(keys);
    // The structure must not slide away from under the frames that have been delivered. But from
    // key to key, one that is held with a bias turns the structure ever further.
    if (!withTiePoints && !_outputOutsideRun && !_run->seeksBias) holdFirstKey();
    setPriorSigmas(keys, withTiePoints);

    if (!_run->sfm.bundleAdjust()) return false;
    // The first tie points move the landmarks far, to where the terrain has other heights.
    if (withTiePoints && !_run->usedTiePoints && !_run->sfm.bundleAdjust()) return false;
    if (!isAdjustmentSound()) return false;

    _run->sfm.pruneLandmarks(kMinKeysOfLandmark);
    const bool mostFit = _run->sfm.getStatistics().ratio >= kMinInlierRatio;
    if (mostFit) {
        if (withTiePoints && !_run->usedTiePoints) {
            _run->optimal.levelling = {};  // They have moved the structure.
        }
        _run->usedTiePoints = withTiePoints;
        compareAgain();
        if (!withTiePoints && liesOffTerrain()) _health.raise(HealthRecord::kHeightDiscrepancy);
    }
    return mostFit;
}

// What the metadata say of the way, and of the camera, gives the landmarks other heights than the
// terrain has. The longer the way, the less do errors of the positions count.
bool GeoTrackerEngine::liesOffTerrain() const {
    std::vector<int> ids;
    std::vector<tmv_camera> cameras;
    _run->sfm.getKeyCameras(ids, cameras);
    double way = 0;
    for (const tmv_camera& camera : cameras) {
        const tnl_vector_3 moved =
            CameraUtils::CameraCentre(camera) - CameraUtils::CameraCentre(cameras.front());
        way = std::max(way, moved.norm());
    }
    return std::abs(_run->sfm.shareOverTerrain()) > kLargestHeightShare + kPositionError / way;
}

void GeoTrackerEngine::setPriorSigmas(const std::vector<Frame*>& keys, bool withTiePoints) {
    std::vector<double> fieldsOfView(keys.size());
    for (std::size_t i = 0; i < keys.size(); ++i) {
        keys[i]->metadata.getFOVHorizontal(fieldsOfView[i]);
    }
    const auto [narrowest, widest] = std::ranges::minmax(fieldsOfView);
    const bool zooms = 2 * (widest - narrowest) / (widest + narrowest) > kLeastZoom;

    const tnl_vector_3 angles(_settings.azimuthSigma, _settings.elevationSigma,
                              _settings.rollSigma);
    _run->sfm.setPriorSigmas(
        (withTiePoints || zooms ? kLoosePrior : 1) * _settings.scaleFactorSigma,
        (withTiePoints ? kLoosePrior : 1) * angles);
}

// A key's own record is as noisy as any. Those around it, which come later, tell where it was.
void GeoTrackerEngine::smoothKeys(const std::vector<Frame*>& keys) {
    std::vector<int> ids;
    std::vector<tmv_camera> cameras;
    _run->sfm.getKeyCameras(ids, cameras);
    for (std::size_t i = 0; i < keys.size(); ++i) {
        Frame key = *keys[i];
        if (!key.finalised) smooth(key);
        const auto [K, R, C] = cameraOf(key.metadata).value();
        const tmv_camera received = CameraUtils::ComposeP(K, R, C);
        const DecomposedP solved = CameraUtils::DecomposeP(cameras[i]);
        _run->sfm.setKeyFixedCamera(ids[i], received, SFMEngine::kPosition);
        _run->sfm.setKeyPriorCamera(ids[i], received,
                                    SFMEngine::kIntrinsics | SFMEngine::kRotation);
        _run->sfm.setKeyCamera(ids[i], CameraUtils::ComposeP(solved.K, solved.R, C));
    }
}

void GeoTrackerEngine::holdFirstKey() {
    std::vector<int> ids;
    std::vector<tmv_camera> cameras;
    _run->sfm.getKeyCameras(ids, cameras);
    _run->sfm.setKeyFixedCamera(ids.front(), cameras.front(), SFMEngine::kWholeCamera);
    _run->sfm.setKeyPriorCamera(ids.front(), cameras.front(), 0);
}

bool GeoTrackerEngine::isAdjustmentSound() {
    const SFMEngine::AdjustmentSummary& summary = _run->sfm.getAdjustmentSummary();
    if (summary.rmsObservations > kLargestObservationRms) return false;
    for (const auto& [rms, largest, condition] : kAdjustmentLimits) {
        if (summary.*rms <= largest) continue;
        _health.raise(condition);
        return false;
    }
    if (summary.rmsFocalPriors > kSuspectFocalPriors) {
        _health.raise(HealthRecord::kFieldOfViewDiscrepancy);
    }
    return true;
}

// True when the rays of all the new tracks meet the ground.
bool GeoTrackerEngine::seedLandmarks(int frameIndex) {
    _run->sfm.seedLandmarksFromGround(frameIndex);
    return _run->sfm.getStatistics().ratio >= 1;
}

// For the optimal output, frames wait for the records that come after them. Without it they are
// done.
void GeoTrackerEngine::endRun() {
    for (Frame& frame : _frameQueue) {
        if (_settings.optimalOutput) break;
        if (_outputOutsideRun && !frame.finalised) frame.registered = false;
        frame.finalised = true;
    }
    restartBooting();
}

void GeoTrackerEngine::restartBooting() {
    if (!_frameQueue.empty()) {
        _runLengths.push_back(_frameQueue.back().frameIndex / _settings.frameRate - _runStartTime);
        if (_runLengths.size() > kRunsRemembered) _runLengths.pop_front();
        if (std::ranges::max(_runLengths) < kLongRun) _health.raise(HealthRecord::kFrequentBreaks);
    }
    _runStart = kNoFrame;
    _outputOutsideRun = true;
    _state = kBooting;
    startRun();
}

void GeoTrackerEngine::startRun() {
    _run = std::make_shared<Run>();
    _run->sfm.setImageSize(_settings.frameWidth, _settings.frameHeight, 0);
    _run->sfm.setTrackSet(_trackSet);
    _run->sfm.setGeodesy(_corners->getGeodesy());
    _run->sfm.setFeatureNoiseSigma(_settings.featureNoiseSigma);
    _run->sfm.setTiePointImageSigma(_settings.tiePointImageSigma);
    _run->sfm.setHeightPriorSigma(_settings.heightPriorSigma);
    _run->sfm.setEstimateAngleBias(_settings.estimateAngleBias);
    _run->seeksBias = _settings.estimateAngleBias;
}

}  // namespace quarnel::vision
