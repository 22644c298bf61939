/*
 * Corrects the camera metadata of video frames by registering them against landmarks reconstructed
 * from the video. addFrame() smooths and checks a record, feeds the frame to tracking or booting,
 * queues a low-lag result and then finalises frames that lie a set delay behind, which can draw on
 * later records. Each queued frame keeps the run it was added in, with that run's structure,
 * levelling and corrections. Where registration fails, the last learnt correction is applied
 * instead. initialize() must succeed first, frame indices must rise, and flush() delivers what
 * still waits.
 */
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
// Also the time after a tie point for which level() leaves attitudes as registered.
constexpr double kLongestTiePointInterval = 10;
constexpr double kTracksBeforeWindow = 10;
constexpr double kBetweenComparisons = 0.25;
constexpr double kLongestLookAhead = 10;
constexpr double kLongestLookBack = 10;
/// So much later, records on both sides of a frame have smoothed its attitude.
constexpr double kUntilSmoothed = 0.5;
/// Times the standard deviation of the received azimuth. Terrain and positions that are off by a
/// tenth of the height call for half of it.
constexpr double kLargestLevelling = 2;

// Counts on either side of the geoid, so a centre at -0.4 is as suspicious as one at 0.4.
constexpr double kLeastGroundHeight = 1;

// Gives 0 if the metadata sets no time.
std::uint64_t timestampOf(const gis::CameraMetadata& md) {
    std::uint64_t time = 0;
    md.getTimestamp(time);
    return time;
}

}  // namespace

bool GeoTrackerEngine::Settings::isValid() const {
    // Each must be above 0, a test that NaN fails too.
    const double sigmas[] = {featureNoiseSigma, tiePointImageSigma, horizontalSigma,
                             verticalSigma,     scaleFactorSigma,   azimuthSigma,
                             elevationSigma,    rollSigma,          heightPriorSigma};
    return frameWidth > 0 && frameHeight > 0 && frameRate > 0 && maxKeyGap > minKeyGap &&
           gis::isWithin(outputDelayFraction, 0.1, 0.9) && gis::isWithin(minOverlap, 0.5, 0.9) &&
           windowSize >= kShortestWindow && (lowLagOutput || optimalOutput) &&
           std::ranges::all_of(sigmas, [](double sigma) { return sigma > 0; });
}

int GeoTrackerEngine::Settings::framesIn(double seconds) const {
    // Capped before the cast, since converting a double beyond the range of int is undefined.
    // Fractions are dropped: 10 s at 29.97 frames per second are 299 frames.
    return static_cast<int>(std::min<double>(seconds * frameRate, kNoFrame));
}

int GeoTrackerEngine::Frame::quality() const {
    // A registered frame without a known location still counts as predicted, and then no other
    // flag is set.
    if (!registered || !isLocated) return kPredicted;
    return kRegistered | keyFrame * kKeyFrame | hasTiePoints * kTiePoints |
           hasCovariance * kCovariance;
}

bool GeoTrackerEngine::initialize(const Settings& settings, gis::FourCorners* corners,
                                  Tessel::TrackSet* trackSet) {
    // A refused call returns before the reset below and leaves the engine as it was. Both objects
    // are kept by pointer, so they must outlive their use here.
    if (!settings.isValid() || !trackSet || !corners || !corners->isInitialized() ||
        !corners->usingDigitalElevationModel() || !corners->usingGeoid()) {
        return false;
    }
    *this = {};
    _settings = settings;
    _corners = corners;
    _trackSet = trackSet;
    _health = HealthRecord(settings.framesIn(kQuietTime));
    _prefilter.setClampRequests(true);

    startRun();
    return true;
}

void GeoTrackerEngine::addFrame(int frameIndex, std::uint64_t time,
                                const gis::CameraMetadata& record) {
    _health.setFrame(frameIndex);
    if (breaksTime(time)) restartPrefilter();
    const std::uint64_t recorded = timestampOf(record);
    // The order of the tests matters: times are unsigned, and the difference would wrap if the
    // record were newer than the frame. Times are in microseconds, so with a window of 10 s a
    // record 12,000,000 older is left out.
    const bool isCurrent = recorded <= time && (time - recorded) / 1e6 <= _settings.windowSize;
    Frame frame{frameIndex, record};
    if (record.isCameraPoseSet() && isCurrent) {
        _prefilter.push(record);
        _prefilter.moveOn(frame.metadata, time);
    }
    // From here on the metadata carries the frame's own time, not the record's. breaksTime(),
    // smooth() and trimWindow() read it back as such.
    frame.metadata.setTimestamp(time);
    frame.skipped = !isUsable(frame);
    // The state is read again after track(), so a frame that leaves it at kBooting is booted at
    // once. In the reverse order, a frame that ends booting would also be tracked.
    if (!frame.skipped && _state == kTracking) track(frame);
    if (!frame.skipped && _state == kBooting) boot(frame);
    if (_health.isReportDue()) _health.buildReport();
    if (_runStart == kNoFrame) _runStart = frameIndex;

    // Taken after tracking and booting, so that it is the run current by then. The frame is later
    // finalised against it even if _run has been replaced.
    frame.run = _run;
    if (_settings.lowLagOutput) {
        // Within so many seconds of its first record, an attitude would hardly be smoothed.
        _run->lowLag.next = std::max(_run->lowLag.next, _runStartTime + kUntilSmoothed);
        compareWithReceived(*_run, _run->lowLag, frameIndex / _settings.frameRate - kUntilSmoothed);
    }
    // The two outputs learn separate corrections, because they work on frames that lie a delay
    // apart.
    correct(frame, _run->lowLagCorrection, false);
    if (_settings.lowLagOutput) {
        _lowLagQueue.push_back({frameIndex, frame.outputMetadata, frame.quality()});
    }
    _frameQueue.push_back(std::move(frame));

    // With a fraction of 0.5, a window of 20 s and 30 frames per second the delay is 300 frames,
    // so frame 1000 lets the output advance up to frame 700.
    const int delay = _settings.framesIn(_settings.outputDelayFraction * _settings.windowSize);
    advanceOutput(frameIndex - delay, _settings.optimalOutput);
    _outputOutsideRun =
        _framesPastOutput == 0 || _frameQueue[_framesPastOutput - 1].frameIndex < _runStart;
    trimWindow();
}

void GeoTrackerEngine::addTiePoint(int frameIndex, double x, double y, double latitude,
                                   double longitude, double altitude) {
    // Before the first frame there is no run to be late for, so tie points may come ahead of the
    // video.
    if (!_frameQueue.empty() && frameIndex < _runStart) {
        _health.raise(HealthRecord::kLateTiePoints);
        return;
    }
    const Point<double> ground = _corners->getGeodesy()->convertGeodeticToECEF(
        {latitude, longitude, altitude}, gis::Geodesy::GEOID);
    _tiePointQueue.push_back({frameIndex, {x, y}, toVector(ground)});

    const double time = frameIndex / _settings.frameRate;
    if (time - _lastTieTime > kLongestTiePointInterval) {
        _health.raise(HealthRecord::kLargeTiePointInterval);
    }
    // Tie points may come out of order: after one at 12 s, one at 9 s leaves 12 here and raises
    // nothing above.
    _lastTieTime = std::max(_lastTieTime, time);
}

void GeoTrackerEngine::flush() {
    // The remaining frames are finalised with less video after them than the usual delay grants.
    advanceOutput(kNoFrame, true);
    restartBooting();
}

bool GeoTrackerEngine::popLowLagMetadata(int& frameIndex, gis::CameraMetadata& metadata,
                                         int& quality) {
    return pop(_lowLagQueue, frameIndex, metadata, quality);
}

bool GeoTrackerEngine::popOptimalMetadata(int& frameIndex, gis::CameraMetadata& metadata,
                                          int& quality) {
    return pop(_optimalQueue, frameIndex, metadata, quality);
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

bool GeoTrackerEngine::breaksTime(std::uint64_t now) const {
    if (_frameQueue.empty()) return false;
    const std::uint64_t before = timestampOf(_frameQueue.back().metadata);
    // The first test also keeps the unsigned difference from wrapping. Equal times are no break.
    return now < before || (now - before) / 1e6 > _settings.windowSize;
}

// The prefilter takes only rising times, and would hold its last sample for all later frames.
void GeoTrackerEngine::restartPrefilter() {
    for (Frame& frame : _frameQueue) {
        // Frames still waiting take their smoothed values now, before the samples are cleared. The
        // flag must come second, since smooth() ignores frames that have it, and so finalise()
        // cannot overwrite them later with samples from the new times.
        if (!frame.finalised) smooth(frame);
        frame.beforeTimeBreak = true;
    }
    _prefilter.clear();
}

void GeoTrackerEngine::smooth(Frame& frame) const {
    if (frame.beforeTimeBreak) return;
    // Read before getSample() writes to the same metadata.
    const std::uint64_t time = timestampOf(frame.metadata);
    frame.isLocated = _prefilter.knowsLocation(time);
    if (!_prefilter.isEmpty()) _prefilter.getSample(time, frame.metadata);
}

// Makes all the tests, so that the health record holds each reason.
bool GeoTrackerEngine::isUsable(const Frame& frame) {
    bool usable = true;
    // Returns the outcome, so that tests which need a pose can hang on the one that finds it,
    // while a failure does not stop the independent ones.
    const auto require = [&](bool holds, HealthRecord::Condition otherwise) {
        if (!holds) _health.raise(otherwise);
        usable &= holds;
        return holds;
    };

    const gis::CameraMetadata& md = frame.metadata;
    if (require(md.isCameraPoseSet(), HealthRecord::kMissingMetadata)) {
        const double depression =
            GeodesyUtils(_corners->getGeodesy())
                .getMinCornerDepression(_settings.frameWidth, _settings.frameHeight, md);
        require(depression >= _settings.minDepressionAngle, HealthRecord::kShallowDepression);
        require(!_settings.checkGroundHeight || !hasSuspiciousHeight(md),
                HealthRecord::kSuspiciousHeights);
    }
    std::vector<std::uint32_t> tracks;
    _trackSet->getIds(frame.frameIndex, SFMEngine::kMinTrackLength, tracks);
    require(!tracks.empty(), HealthRecord::kBrokenTracks);
    return usable;
}

bool GeoTrackerEngine::hasSuspiciousHeight(const gis::CameraMetadata& md) {
    gis::GeoCoordinate centre;
    // Without a centre on the ground there is no height to judge, which does not count against the
    // frame.
    if (!_corners->update(md) || !_corners->getLocation(centre, gis::FourCorners::CENTER)) {
        return false;
    }
    const double height = _corners->getGeodesy()->getHeight(centre, _corners->getVerticalDatum(),
                                                            gis::Geodesy::GEOID);
    return !centre.isAltitudeSet() || std::abs(height) < kLeastGroundHeight;
}

std::optional<DecomposedP> GeoTrackerEngine::cameraOf(const gis::CameraMetadata& md) const {
    tnl_matrix_3x3 K;
    tmv_camera pose;
    if (!md.isCameraPoseSet() ||
        !GeodesyUtils(_corners->getGeodesy())
             .metadataToCamera(_settings.frameWidth, _settings.frameHeight, md, K, pose)) {
        return std::nullopt;
    }
    // The pose is [R | t] with t = -R * C, which gives the centre C = -R^T * t.
    const tnl_matrix_3x3 R = pose.leftCols<3>();
    return DecomposedP{K, R, -R.transpose() * pose.col(3)};
}

// Between rare records, frames are placed by guess. A structure that mostly rests on such frames
// can be off by any angle.
bool GeoTrackerEngine::restsOnRecords(const Run& run) const {
    int known = 0, guessed = 0;
    for (const Frame& frame : _frameQueue) {
        if (frame.run.get() != &run) continue;
        // These frames hold their final answer. The prefilter may since have dropped the samples
        // it came from, so it is asked only about the others.
        const bool isSmoothed = frame.finalised || frame.beforeTimeBreak;
        const bool isLocated =
            isSmoothed ? frame.isLocated : _prefilter.knowsLocation(timestampOf(frame.metadata));
        ++(isLocated ? known : guessed);
    }
    // A tie is not enough: 5 known and 5 guessed frames fail without tie points.
    return run.usedTiePoints || known > guessed;
}

// Registers the frame if it can, and otherwise applies the last correction to its metadata.
void GeoTrackerEngine::correct(Frame& frame, Correction& correction, bool isFinal) {
    // These values stand if the metadata gives no camera.
    frame.outputMetadata = frame.metadata;
    frame.registered = frame.hasCovariance = false;
    const std::optional<DecomposedP> received = cameraOf(frame.metadata);
    if (!received) return;

    tmv_camera camera;
    // Only the final output asks for this; the low-lag one registers regardless.
    const bool isFounded = !isFinal || restsOnRecords(*frame.run);
    if (!isFounded) _health.raise(HealthRecord::kMissingMetadata);
    frame.registered = !frame.skipped && isFounded && registerCamera(frame, *received, camera);
    if (frame.registered) {
        DecomposedP solved = CameraUtils::DecomposeP(camera);
        Run& run = *frame.run;
        Levelling& levelling = isFinal ? run.optimal.levelling : run.lowLag.levelling;
        // The optimal output, if there is one, has seen more of the flight.
        if (isFinal == _settings.optimalOutput && run.seeksBias && run.sfm.holdsAttitude()) {
            run.receivedBias = levelling.averageBias();
        }
        // Levelling comes before learn(), so that predicted frames inherit the levelled attitude
        // and do not jump against registered ones.
        level(solved.R, run, levelling, frame.frameIndex / _settings.frameRate);
        camera = CameraUtils::ComposeP(solved.K, solved.R, solved.C);
        correction.learn(*received, solved);
    } else {
        camera = correction.predict(*received);
    }
    GeodesyUtils(_corners->getGeodesy())
        .cameraToMetadata(_settings.frameWidth, _settings.frameHeight, camera,
                          frame.outputMetadata);

    tnl_matrix_4x4 covariance;
    // The covariance call names no frame: it concerns the camera that registerCamera() solved
    // last, so no other may be solved in between. The angles are written only if all earlier terms
    // hold.
    frame.hasCovariance = frame.registered && isFinal && frame.run->usedTiePoints &&
                          frame.run->sfm.computeArbitraryCameraCovariance(
                              _settings.tiePointImageSigma, _settings.horizontalSigma,
                              _settings.verticalSigma, covariance) &&
                          GeodesyUtils::setAngleCovariance(covariance, frame.outputMetadata);
}

bool GeoTrackerEngine::registerCamera(const Frame& frame, const DecomposedP& received,
                                      tmv_camera& solved) {
    SFMEngine& sfm = frame.run->sfm;
    const tmv_camera P = CameraUtils::ComposeP(received.K, received.R, received.C);
    // The position stays as received and the intrinsics are only drawn towards the received ones,
    // so the landmarks mainly decide the rotation.
    sfm.setArbitraryCameraFixed(P, SFMEngine::kPosition);
    sfm.setArbitraryCameraPrior(P, SFMEngine::kIntrinsics);
    if (!sfm.hasLandmarks() || !sfm.solveArbitraryCamera(frame.frameIndex, solved)) {
        _health.raise(HealthRecord::kTooFewLandmarks);
        return false;
    }
    if (isResectionSound(sfm)) return true;
    _health.raise(HealthRecord::kResectionError);
    return false;
}

// Tie points hold the structure level for a while, and tell the bias of the received angles.
void GeoTrackerEngine::level(tnl_matrix_3x3& registered, Run& run, Levelling& levelling,
                             double time) const {
    // What the received attitude would be by the compared turns, rather than this frame's single
    // record.
    const tnl_matrix_3x3 received = registered * levelling.turnAt(time);
    // Delayed frames may lie before the newest tie point. The difference is then negative and
    // passes.
    if (run.usedTiePoints && time - _lastTieTime <= kLongestTiePointInterval) {
        run.receivedBias = received * registered.transpose();
        run.seeksBias = false;
    } else {
        // Undoes the bias defined above: with bias = received * registered^T, this product gives
        // registered again, so the attitude does not jump when tie points run out.
        registered = run.receivedBias.transpose() * received;
    }
}

// An adjustment turns the structure. What was compared ahead of the output would level it wrongly.
void GeoTrackerEngine::compareAgain() {
    // Starts afresh and sends the comparison back: with the newest frame at 60 s, frames from 50 s
    // on are compared again. The queue must not be empty.
    _run->lowLag = {.next = _frameQueue.back().frameIndex / _settings.frameRate - kLongestLookBack};
    if (_framesPastOutput == _frameQueue.size()) return;
    const double time = _frameQueue[_framesPastOutput].frameIndex / _settings.frameRate;
    Comparison& ahead = _run->optimal;
    // Turns before the next frame to be output are kept. If the comparison has not passed that
    // frame, there is nothing to discard.
    if (time < ahead.next) ahead.next = ahead.levelling.discardFrom(time);
}

// Goes ahead of the output, so that a frame is levelled by what comes after it too.
void GeoTrackerEngine::compareWithReceived(Run& run, Comparison& comparison, double until) {
    for (const Frame& frame : _frameQueue) {
        const double time = frame.frameIndex / _settings.frameRate;
        if (time > until) break;
        if (frame.run.get() != &run || frame.skipped || time < comparison.next) continue;
        // Moves on even if the comparison below fails, which bounds the number of registrations.
        // At 30 frames per second, 0.25 s are 7.5 frames, so every 8th usable frame is tried.
        comparison.next = time + kBetweenComparisons;

        // Works on a copy, as the queued frame must keep its own metadata until finalise() smooths
        // it with more records.
        Frame smoothed = frame;
        smooth(smoothed);
        if (!smoothed.isLocated) continue;
        const std::optional<DecomposedP> received = cameraOf(smoothed.metadata);
        if (tmv_camera camera; received && registerCamera(frame, *received, camera)) {
            comparison.levelling.add(time, CameraUtils::DecomposeP(camera).R, received->R);
        }
    }
}

// The received angles are late, or far from those that the landmarks give, as a wrong field of view
// or position makes them too. Tie points correct angles that are only off.
bool GeoTrackerEngine::disagreesWithVideo(const Frame& frame) const {
    Levelling& levelling = frame.run->optimal.levelling;
    // The trace of a rotation by an angle a is 1 + 2 cos(a). With a sigma of 5 degrees the limit
    // is 10, whose cosine is 0.985; a turn of 12 degrees has the trace 2.956 and the cosine 0.978,
    // and so disagrees.
    const double cosine =
        (levelling.turnAt(frame.frameIndex / _settings.frameRate).trace() - 1) / 2;
    const double most = kLargestLevelling * _settings.azimuthSigma;
    return levelling.getLag() != 0 ||
           (!frame.run->usedTiePoints && cosine < std::cos(gis::toRadians(most)));
}

void GeoTrackerEngine::finalise(Frame& frame) {
    // Marked at once, so that a second call changes nothing and restsOnRecords() uses the location
    // that smooth() stores next.
    if (std::exchange(frame.finalised, true)) return;
    smooth(frame);
    const double delay = _settings.outputDelayFraction * _settings.windowSize;
    // Comparing comes before correct(), which levels by its result. With half of a 30 s window as
    // delay, the look ahead is cut from 15 s to 10 s.
    compareWithReceived(
        *frame.run, frame.run->optimal,
        frame.frameIndex / _settings.frameRate + std::min(delay, kLongestLookAhead));
    correct(frame, frame.run->optimalCorrection, true);
    if (disagreesWithVideo(frame)) _health.raise(HealthRecord::kAngleDiscrepancy);
    // The corners must follow the corrected camera, so they are computed from the output metadata.
    if (_corners->update(frame.outputMetadata)) _corners->get(frame.outputMetadata);
    _health.raise(HealthRecord::kNormal);
}

void GeoTrackerEngine::advanceOutput(int lastIndex, bool deliver) {
    for (; _framesPastOutput < _frameQueue.size(); ++_framesPastOutput) {
        Frame& frame = _frameQueue[_framesPastOutput];
        if (frame.frameIndex > lastIndex) break;
        // Undelivered frames are still counted as past the output, because trimWindow() lowers the
        // count for each frame it drops.
        if (!deliver) continue;
        finalise(frame);
        _optimalQueue.push_back({frame.frameIndex, frame.outputMetadata, frame.quality()});
    }
}

void GeoTrackerEngine::trimWindow() {
    const double cutOff =
        std::trunc(_frameQueue.back().frameIndex - _settings.windowSize * _settings.frameRate);
    // The newest frame is never below cutOff, so the queue keeps at least one. The delay is at
    // most 0.9 of the window, so dropped frames have passed the output and the count stays at 0 or
    // above.
    for (; _frameQueue.front().frameIndex < cutOff; _frameQueue.pop_front(), --_framesPastOutput) {
        const Frame& frame = _frameQueue.front();
        if (frame.keyFrame && frame.run == _run) _run->sfm.removeKey(frame.frameIndex);
        // Times from before a break may exceed the current ones and would discard samples still in
        // use.
        if (!frame.beforeTimeBreak) _prefilter.discardBefore(timestampOf(frame.metadata));
    }

    const int oldest = _frameQueue.front().frameIndex;
    // From now on addTiePoint() refuses tie points for dropped frames, and those already queued go
    // too.
    _runStart = std::max(_runStart, oldest);
    std::erase_if(_tiePointQueue, [&](const TiePoint& tie) { return tie.frameIndex < oldest; });
    // Tracks outlast their frames: with the oldest frame at 700 and 30 frames per second, those
    // before 400 are purged.
    if (const int first = oldest - _settings.framesIn(kTracksBeforeWindow); first > 0) {
        _trackSet->purgeBefore(first);
    }
}

}  // namespace quarnel::vision
