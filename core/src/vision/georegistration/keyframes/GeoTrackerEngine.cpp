#include "core/src/vision/georegistration/keyframes/GeoTrackerEngine.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/vision/georegistration/metadata/GeodesyUtils.h"

namespace quarnel::vision {
namespace {

// In seconds.
constexpr double kShortestWindow = 10;
constexpr double kQuietTime = 10;
constexpr double kLongestTiePointInterval = 10;
constexpr double kTracksBeforeWindow = 10;
constexpr double kBetweenComparisons = 0.25;
constexpr double kLongestLookAhead = 10;

constexpr double kLeastGroundHeight = 1;

std::uint64_t timestampOf(const gis::CameraMetadata& md) {
    std::uint64_t time = 0;
    md.getTimestamp(time);
    return time;
}

}  // namespace

bool GeoTrackerEngine::Settings::isValid() const {
    const double sigmas[] = {featureNoiseSigma, tiePointImageSigma, horizontalSigma,
                             verticalSigma,     scaleFactorSigma,   azimuthSigma,
                             elevationSigma,    rollSigma,          heightPriorSigma};
    return frameWidth > 0 && frameHeight > 0 && frameRate > 0 && maxKeyGap > minKeyGap &&
           gis::isWithin(outputDelayFraction, 0.1, 0.9) && gis::isWithin(minOverlap, 0.5, 0.9) &&
           windowSize >= kShortestWindow && (lowLagOutput || optimalOutput) &&
           std::ranges::all_of(sigmas, [](double sigma) { return sigma > 0; });
}

int GeoTrackerEngine::Settings::framesIn(double seconds) const {
    return static_cast<int>(std::min<double>(seconds * frameRate, kNoFrame));
}

int GeoTrackerEngine::Frame::quality() const {
    if (!registered) return kPredicted;
    return kRegistered | keyFrame * kKeyFrame | hasTiePoints * kTiePoints |
           hasCovariance * kCovariance;
}

bool GeoTrackerEngine::initialize(const Settings& settings, gis::FourCorners* corners,
                                  Tessel::TrackSet* trackSet) {
    if (!settings.isValid() || !trackSet || !corners || !corners->isInitialized() ||
        !corners->usingDigitalElevationModel() || !corners->usingGeoid()) {
        return false;
    }
    *this = {};
    settings_ = settings;
    corners_ = corners;
    trackSet_ = trackSet;
    health_ = HealthRecord(settings.framesIn(kQuietTime));
    prefilter_.setClampRequests(true);

    sfm_.setImageSize(settings.frameWidth, settings.frameHeight, 0);
    sfm_.setTrackSet(trackSet);
    sfm_.setGeodesy(corners->getGeodesy());
    sfm_.setFeatureNoiseSigma(settings.featureNoiseSigma);
    sfm_.setTiePointImageSigma(settings.tiePointImageSigma);
    sfm_.setHeightPriorSigma(settings.heightPriorSigma);
    sfm_.setEstimateAngleBias(settings.estimateAngleBias);
    return true;
}

void GeoTrackerEngine::addFrame(int frameIndex, const gis::CameraMetadata& md) {
    health_.setFrame(frameIndex);
    if (breaksTime(md)) restartPrefilter();
    if (md.isCameraPoseSet()) prefilter_.push(md);

    Frame frame{frameIndex, md, md};
    frame.skipped = !isUsable(frame);
    if (!frame.skipped && state_ == kTracking) track(frame);
    if (!frame.skipped && state_ == kBooting) boot(frame);
    if (health_.isReportDue()) health_.buildReport();
    if (runStart_ == kNoFrame) runStart_ = frameIndex;

    correct(frame, lowLagCorrection_, false);
    if (settings_.lowLagOutput) {
        lowLagQueue_.push_back({frameIndex, frame.outputMetadata, frame.quality()});
    }
    frameQueue_.push_back(std::move(frame));

    const int delay = settings_.framesIn(settings_.outputDelayFraction * settings_.windowSize);
    advanceOutput(frameIndex - delay, settings_.optimalOutput);
    outputOutsideRun_ =
        framesPastOutput_ == 0 || frameQueue_[framesPastOutput_ - 1].frameIndex < runStart_;
    trimWindow();
}

void GeoTrackerEngine::addTiePoint(int frameIndex, double x, double y, double latitude,
                                   double longitude, double altitude) {
    if (!frameQueue_.empty() && frameIndex < runStart_) {
        health_.raise(HealthRecord::kLateTiePoints);
        return;
    }
    const Point<double> ground = corners_->getGeodesy()->convertGeodeticToECEF(
        {latitude, longitude, altitude}, gis::Geodesy::GEOID);
    tiePointQueue_.push_back({frameIndex, {x, y}, toVector(ground)});

    const double time = frameIndex / settings_.frameRate;
    if (time - lastTieTime_ > kLongestTiePointInterval) {
        health_.raise(HealthRecord::kLargeTiePointInterval);
    }
    lastTieTime_ = std::max(lastTieTime_, time);
}

void GeoTrackerEngine::flush() {
    advanceOutput(kNoFrame, true);
    restartBooting();
}

bool GeoTrackerEngine::popLowLagMetadata(int& frameIndex, gis::CameraMetadata& metadata,
                                         int& quality) {
    return pop(lowLagQueue_, frameIndex, metadata, quality);
}

bool GeoTrackerEngine::popOptimalMetadata(int& frameIndex, gis::CameraMetadata& metadata,
                                          int& quality) {
    return pop(optimalQueue_, frameIndex, metadata, quality);
}

bool GeoTrackerEngine::pop(std::deque<Output>& queue, int& frameIndex,
                           gis::CameraMetadata& metadata, int& quality) {
    if (queue.empty()) return false;
    frameIndex = queue.front().frameIndex;
    metadata = std::move(queue.front().metadata);
    quality = queue.front().quality;
    queue.pop_front();
    return true;
}

bool GeoTrackerEngine::breaksTime(const gis::CameraMetadata& md) const {
    if (frameQueue_.empty()) return false;
    const std::uint64_t before = timestampOf(frameQueue_.back().metadata), now = timestampOf(md);
    return now < before || (now - before) / 1e6 > settings_.windowSize;
}

// The prefilter takes only rising times, and would hold its last sample for all later frames.
void GeoTrackerEngine::restartPrefilter() {
    for (Frame& frame : frameQueue_) {
        if (!frame.finalised) smooth(frame);
        frame.beforeTimeBreak = true;
    }
    prefilter_.clear();
}

void GeoTrackerEngine::smooth(Frame& frame) const {
    if (frame.beforeTimeBreak || prefilter_.isEmpty()) return;
    prefilter_.getSample(timestampOf(frame.metadata), frame.metadata);
}

// Makes all the tests, so that the health record holds each reason.
bool GeoTrackerEngine::isUsable(const Frame& frame) {
    bool usable = true;
    const auto require = [&](bool holds, HealthRecord::Condition otherwise) {
        if (!holds) health_.raise(otherwise);
        usable &= holds;
        return holds;
    };

    const gis::CameraMetadata& md = frame.metadata;
    if (require(md.isCameraPoseSet(), HealthRecord::kMissingMetadata)) {
        const double depression =
            GeodesyUtils(corners_->getGeodesy())
                .getMinCornerDepression(settings_.frameWidth, settings_.frameHeight, md);
        require(depression >= settings_.minDepressionAngle, HealthRecord::kShallowDepression);
        require(!settings_.checkGroundHeight || !hasSuspiciousHeight(md),
                HealthRecord::kSuspiciousHeights);
    }
    std::vector<std::uint32_t> tracks;
    trackSet_->getIds(frame.frameIndex, SFMEngine::kMinTrackLength, tracks);
    require(!tracks.empty(), HealthRecord::kBrokenTracks);
    return usable;
}

bool GeoTrackerEngine::hasSuspiciousHeight(const gis::CameraMetadata& md) {
    gis::GeoCoordinate centre;
    if (!corners_->update(md) || !corners_->getLocation(centre, gis::FourCorners::CENTER))
        return false;
    const double height = corners_->getGeodesy()->getHeight(centre, corners_->getVerticalDatum(),
                                                            gis::Geodesy::GEOID);
    return !centre.isAltitudeSet() || std::abs(height) < kLeastGroundHeight;
}

std::optional<DecomposedP> GeoTrackerEngine::cameraOf(const gis::CameraMetadata& md) const {
    tnl_matrix_3x3 K;
    tmv_camera pose;
    if (!md.isCameraPoseSet() ||
        !GeodesyUtils(corners_->getGeodesy())
             .metadataToCamera(settings_.frameWidth, settings_.frameHeight, md, K, pose)) {
        return std::nullopt;
    }
    const tnl_matrix_3x3 R = pose.leftCols<3>();
    return DecomposedP{K, R, -R.transpose() * pose.col(3)};
}

// Registers the frame if it can, and otherwise applies the last correction to its metadata.
void GeoTrackerEngine::correct(Frame& frame, Correction& correction, bool isFinal) {
    frame.outputMetadata = frame.metadata;
    frame.registered = frame.hasCovariance = false;
    const std::optional<DecomposedP> received = cameraOf(frame.metadata);
    if (!received) return;

    tmv_camera camera;
    frame.registered = !frame.skipped && registerCamera(frame.frameIndex, *received, camera);
    if (frame.registered) {
        DecomposedP solved = CameraUtils::DecomposeP(camera);
        if (isFinal) {
            level(solved.R, frame.frameIndex / settings_.frameRate);
            camera = CameraUtils::ComposeP(solved.K, solved.R, solved.C);
        }
        correction.learn(*received, solved);
    } else {
        camera = correction.predict(*received);
    }
    GeodesyUtils(corners_->getGeodesy())
        .cameraToMetadata(settings_.frameWidth, settings_.frameHeight, camera,
                          frame.outputMetadata);

    tnl_matrix_4x4 covariance;
    frame.hasCovariance = frame.registered && isFinal && usedTiePoints_ &&
                          sfm_.computeArbitraryCameraCovariance(
                              settings_.tiePointImageSigma, settings_.horizontalSigma,
                              settings_.verticalSigma, covariance) &&
                          GeodesyUtils::setAngleCovariance(covariance, frame.outputMetadata);
}

bool GeoTrackerEngine::registerCamera(int frameIndex, const DecomposedP& received,
                                      tmv_camera& solved) {
    const tmv_camera P = CameraUtils::ComposeP(received.K, received.R, received.C);
    sfm_.setArbitraryCameraFixed(P, SFMEngine::kPosition);
    sfm_.setArbitraryCameraPrior(P, SFMEngine::kIntrinsics);
    if (!sfm_.hasLandmarks() || !sfm_.solveArbitraryCamera(frameIndex, solved)) {
        health_.raise(HealthRecord::kTooFewLandmarks);
        return false;
    }
    if (isResectionSound()) return true;
    health_.raise(HealthRecord::kResectionError);
    return false;
}

// Tie points hold the structure level for a while, and tell the bias of the received angles.
void GeoTrackerEngine::level(tnl_matrix_3x3& registered, double time) {
    const tnl_matrix_3x3 received = registered * levelling_.turnAt(time);
    if (usedTiePoints_ && time - lastTieTime_ <= kLongestTiePointInterval) {
        receivedBias_ = received * registered.transpose();
    } else {
        registered = receivedBias_.transpose() * received;
    }
}

// An adjustment turns the structure. What was compared ahead of the output would level it wrongly.
void GeoTrackerEngine::compareAgain() {
    if (framesPastOutput_ == frameQueue_.size()) return;
    const double time = frameQueue_[framesPastOutput_].frameIndex / settings_.frameRate;
    if (time < nextComparison_) nextComparison_ = levelling_.discardFrom(time);
}

// Goes ahead of the output, so that a frame is levelled by what comes after it too.
void GeoTrackerEngine::compareWithReceived(double until) {
    for (const Frame& frame : frameQueue_) {
        const double time = frame.frameIndex / settings_.frameRate;
        if (time > until) break;
        if (!frame.inRun || frame.skipped || time < nextComparison_) continue;
        nextComparison_ = time + kBetweenComparisons;

        Frame smoothed = frame;
        smooth(smoothed);
        const std::optional<DecomposedP> received = cameraOf(smoothed.metadata);
        if (tmv_camera camera; received && registerCamera(frame.frameIndex, *received, camera))
            levelling_.add(time, CameraUtils::DecomposeP(camera).R, received->R);
    }
}

void GeoTrackerEngine::finalise(Frame& frame) {
    if (std::exchange(frame.finalised, true)) return;
    smooth(frame);
    const double delay = settings_.outputDelayFraction * settings_.windowSize;
    compareWithReceived(frame.frameIndex / settings_.frameRate +
                        std::min(delay, kLongestLookAhead));
    correct(frame, optimalCorrection_, true);
    if (corners_->update(frame.outputMetadata)) corners_->get(frame.outputMetadata);
    health_.raise(HealthRecord::kNormal);
}

void GeoTrackerEngine::advanceOutput(int lastIndex, bool deliver) {
    for (; framesPastOutput_ < frameQueue_.size(); ++framesPastOutput_) {
        Frame& frame = frameQueue_[framesPastOutput_];
        if (frame.frameIndex > lastIndex) break;
        if (!deliver) continue;
        finalise(frame);
        optimalQueue_.push_back({frame.frameIndex, frame.outputMetadata, frame.quality()});
    }
}

void GeoTrackerEngine::trimWindow() {
    const double cutOff =
        std::trunc(frameQueue_.back().frameIndex - settings_.windowSize * settings_.frameRate);
    for (; frameQueue_.front().frameIndex < cutOff; frameQueue_.pop_front(), --framesPastOutput_) {
        const Frame& frame = frameQueue_.front();
        if (frame.isKeyOfRun()) sfm_.removeKey(frame.frameIndex);
        if (!frame.beforeTimeBreak) prefilter_.discardBefore(timestampOf(frame.metadata));
    }

    const int oldest = frameQueue_.front().frameIndex;
    runStart_ = std::max(runStart_, oldest);
    std::erase_if(tiePointQueue_, [&](const TiePoint& tie) { return tie.frameIndex < oldest; });
    if (const int first = oldest - settings_.framesIn(kTracksBeforeWindow); first > 0) {
        trackSet_->purgeBefore(first);
    }
}

}  // namespace quarnel::vision
