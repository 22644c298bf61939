/*
 * Joins a stream of images with a stream of camera metadata, and gives both to the key-frame
 * engine frame by frame. An image is turned to grey, queued for the tracking thread and numbered.
 * Once tracked, it is paired through its timestamp with the record in force and handed to the
 * engine, whose results are popped separately. Frame numbers, timestamps and the order of the
 * tracker's queue must stay in step. A record has to come before the first image that is to count.
 * A failure of engine or tracker lasts, and after a flush neither images nor records are taken in.
 */
#include "core/src/vision/georegistration/optimizer/GeoTracker.h"

#include <algorithm>
#include <cmath>

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/vision/georegistration/optimizer/ExceptionAssertHandler.h"

namespace quarnel::vision {
namespace {

using enum MetadataOptimizer::StatusEnum;

constexpr double kQueuedBytes = 100 << 20;
constexpr double kQueuedSecondsBeyondDelay = 10;
/// The timestamps of a window at this rate are remembered, for tie points that come late.
constexpr double kHighestFrameRate = 120;
// A frame 720 wide gives a sigma of 2 for tie points in the image.
constexpr int kWidthPerTiePointSigma = 360;
constexpr double kLowLagKeyGap = 1;

GeoTrackerEngine::Settings engineSettingsFor(const GeoTracker::Settings& given) {
    GeoTrackerEngine::Settings settings;
    settings.frameWidth = given.frameSize.getWidth();
    settings.frameHeight = given.frameSize.getHeight();
    settings.frameRate = given.frameRate;
    settings.windowSize = given.windowSize;
    // `initialize` has checked both values before this division, so the window is above 0 here.
    settings.outputDelayFraction = given.outputDelay / given.windowSize;
    settings.tiePointImageSigma = settings.frameWidth / kWidthPerTiePointSigma;
    settings.checkGroundHeight = false;
    settings.optimalOutput = !given.lowLagOnly;
    if (given.lowLagOnly) settings.maxKeyGap = kLowLagKeyGap;
    settings.azimuthSigma = given.cameraErrors.getAzimuthStandardDeviation();
    settings.elevationSigma = given.cameraErrors.getElevationStandardDeviation();
    settings.rollSigma = given.cameraErrors.getRollStandardDeviation();
    settings.scaleFactorSigma = given.cameraErrors.getScaleFactorStandardDeviation();
    settings.estimateAngleBias = given.estimateAngleBias;
    return settings;
}

Tessel::TrackerParams trackerParamsFor(const GeoTracker::Settings& given) {
    return {.width = static_cast<int>(given.frameSize.getWidth()),
            .height = static_cast<int>(given.frameSize.getHeight()),
            .frameRate = static_cast<float>(given.frameRate),
            .verifyModel = Tessel::kLowParallax};
}

// The smaller of two limits, but at least one image. At a byte per pixel, 1920 x 1080 leaves
// memory for 50 images; a delay of 5 s at 30 frames per second would allow 450, so that 50 is the
// capacity.
std::size_t queueCapacityFor(const GeoTracker::Settings& given) {
    const double byMemory = kQueuedBytes / given.frameSize.getWidth() / given.frameSize.getHeight();
    const double byTime = (given.outputDelay + kQueuedSecondsBeyondDelay) * given.frameRate;
    return static_cast<std::size_t>(std::max(1.0, std::min(byMemory, byTime)));
}

// The altitude is tested too, since a NaN or an infinity there would pass the test of latitude and
// longitude.
bool isPlace(const gis::GeoCoordinate& point) {
    double latitude = 0, longitude = 0;
    return point.get(latitude, longitude) && gis::isOnEarth(latitude, longitude) &&
           std::isfinite(point.getAltitude());
}

/// A pose of which no pinhole camera can be made would end the engine's work for good.
bool hasUsablePose(const gis::CameraMetadata& metadata) {
    gis::GeoCoordinate location;
    double horizontal = 0, vertical = 0, azimuth = 0, elevation = 0, roll = 0;
    const auto isFieldOfView = [](double degrees) { return degrees > 0 && degrees < 180; };
    // Each getter gives false for a value it cannot supply, which ends the chain. A NaN field of
    // view fails both comparisons. One test of the sum does for the three angles, because a NaN or
    // an infinity in one of them carries over to it.
    return metadata.getCameraLocation(location) && isPlace(location) &&
           metadata.getFOVHorizontal(horizontal) && isFieldOfView(horizontal) &&
           metadata.getFOVVertical(vertical) && isFieldOfView(vertical) &&
           metadata.getCameraAzimuthAngle(azimuth) && metadata.getCameraElevationAngle(elevation) &&
           metadata.getCameraRollAngle(roll) && std::isfinite(azimuth + elevation + roll);
}

}  // namespace

// Works once; after a failure it may be called again. `corners` is kept as a plain pointer and
// used for later results, so it must outlive this object.
GeoTracker::Status GeoTracker::initialize(const Settings& settings, gis::FourCorners* corners) {
    if (_initialized) return FAILURE;
    if (!corners || !corners->usingDigitalElevationModel()) return MISSING_ELEVATION;
    _corners = corners;
    _frameSize = settings.frameSize;
    _mayBeInterlaced = settings.standardDefinition;
    // Written as a negation so that a NaN window is refused as well, and placed first so that the
    // division never meets 0. With a window of 10, a delay of 5 passes and one of 9.5 does not.
    if (!(settings.windowSize > 0) ||
        !gis::isWithin(settings.outputDelay / settings.windowSize, 0.1, 0.9)) {
        return INVALID_PARAMETERS;
    }

    // A window of 10 s at up to 120 frames per second gives 1200.
    _framesRemembered = settings.windowSize * std::max(kHighestFrameRate, settings.frameRate);
    // The tracker starts only if the engine has accepted its settings, and both work on the same
    // track set. If either throws, the assignment does not happen and `_initialized` stays false.
    runGuarded([&] {
        _initialized =
            _engine.initialize(engineSettingsFor(settings), corners, &_trackSet) &&
            _tracker.initialize(trackerParamsFor(settings), &_trackSet, queueCapacityFor(settings));
    });
    return _initialized ? SUCCESS : FAILURE;
}

bool GeoTracker::setMask(const Mask& mask) {
    // Before `initialize` the frame size is zero, and an empty mask would match it; hence the test
    // of the width.
    if (mask.getSize() != _frameSize || mask.getWidth() == 0 || !mask.copy(_mask)) return false;
    tic_grey_image admitted(mask.getWidth(), mask.getHeight());
    for (int y = 0; y < admitted.height(); ++y) {
        // Whatever is not 0 in the mask admits its pixel to tracking.
        for (int x = 0; x < admitted.width(); ++x) admitted(x, y) = mask.getValue(x, y) ? 255 : 0;
    }
    _tracker.setMask(std::move(admitted));
    return true;
}

GeoTracker::Status GeoTracker::stickyStatus() const {
    return _failed || _tracker.hasFailed() ? FAILURE : SUCCESS;
}

GeoTracker::Status GeoTracker::addImage(const Image& image, std::uint64_t timestamp,
                                        std::string& status, bool wait) {
    if (image.getSize() != _frameSize) return INVALID_IMAGE;
    // Without a record there is nothing to pair a frame with, and `findMetadataAt` needs at least
    // one. Such an image is skipped without a frame number, and gives SUCCESS unless something has
    // failed.
    if (_metadataByTime.empty() || _flushed || stickyStatus() != SUCCESS) return stickyStatus();
    if (!enqueue(image, timestamp)) return FAILURE;

    // `enqueue` has counted this image already, so the first one sees 1 here and does not wait.
    // The frame that comes back may be an earlier one than the image just queued. PENDING means
    // that the image was accepted but no frame is ready.
    const std::optional<int> frame = _tracker.take(wait && nextFrame() > 1);
    if (!frame) return PENDING;
    process(*frame);
    status = takeStatusText();
    return stickyStatus();
}

// `converted` is kept apart from `queued` because leaving the guarded work early counts as success
// there.
bool GeoTracker::enqueue(const Image& image, std::uint64_t timestamp) {
    bool converted = false;
    const bool queued = runGuarded([&] {
        tic_grey_image grey(image.getWidth(), image.getHeight());
        // `view` refers to the pixels of `grey`, so the conversion writes straight into it.
        Image view;
        converted = view.assignReference(grey.data(), _frameSize, Image::GREYSCALE, grey.stride(),
                                         image.getOrigin()) &&
                    image.toGreyscale(view);
        if (!converted) return;
        if (_mayBeInterlaced && _interlaceDetector.add(grey)) {
            tic_grey_image firstField;
            tic_deinterlace(grey, true, firstField);
            grey = std::move(firstField);
        }
        _tracker.push(std::move(grey));
    });
    if (!converted || !queued) return false;
    // Only an image that was pushed gets a number, or else the numbers would run ahead of the
    // tracker's. The number has to be read before `push_back`, which raises `nextFrame`. If a
    // timestamp comes twice, the later frame takes over the entry.
    _timestampToFrame[timestamp] = nextFrame();
    _timestamps.push_back(timestamp);
    return true;
}

void GeoTracker::process(int frame) {
    const std::uint64_t time = _timestamps[frame - _firstFrame];
    const gis::CameraMetadata& metadata = findMetadataAt(time);
    // This assignment cannot wipe out an earlier failure, since both callers stop before they get
    // here once `_failed` is set.
    _failed = !runGuarded([&] { _engine.addFrame(frame, time, metadata); });
    forgetOldTimestamps(frame);
}

// The newest record that is not later, or else the oldest. Those before it are dropped.
const gis::CameraMetadata& GeoTracker::findMetadataAt(std::uint64_t timestamp) {
    // With records at 100, 200 and 300, time 250 finds 300, steps back to 200 and drops 100. Time
    // 50 gets 100 and drops nothing. The map never becomes empty, as the record returned stays.
    // What is dropped is gone for later frames, so these should come in rising time.
    auto inForce = _metadataByTime.upper_bound(timestamp);
    if (inForce != _metadataByTime.begin()) --inForce;
    _metadataByTime.erase(_metadataByTime.begin(), inForce);
    return inForce->second;
}

void GeoTracker::forgetOldTimestamps(int frame) {
    // With 1200 frames remembered, frame 2401 is the first to push out frame 0. `_firstFrame` and
    // the front of the deque move together, which keeps `frame - _firstFrame` a valid index.
    for (; frame - _firstFrame > 2 * _framesRemembered; ++_firstFrame, _timestamps.pop_front()) {
        const auto entry = _timestampToFrame.find(_timestamps.front());
        // If frames 3 and 7 share a timestamp, the entry holds 7. It survives the end of frame 3
        // and goes with frame 7, so the lookup above finds it both times.
        if (entry->second == _firstFrame) _timestampToFrame.erase(entry);
    }
}

std::string GeoTracker::takeStatusText() {
    std::vector<std::string> texts;
    if (!_engine.getHealthReport(texts) || texts.empty()) return {};
    // The first text that starts with "Large" takes precedence over the newest one.
    const auto grave = std::ranges::find_if(texts, [](auto& t) { return t.starts_with("Large"); });
    return grave != texts.end() ? *grave : texts.back();
}

GeoTracker::Status GeoTracker::addMetadata(const gis::CameraMetadata& metadata) {
    std::uint64_t timestamp = 0;
    if (!metadata.getTimestamp(timestamp)) return MISSING_TIMESTAMP;
    if (!hasUsablePose(metadata)) return INCOMPLETE_METADATA;
    // A record with the same timestamp replaces the one before it. After a flush or a failure a
    // usable record still gives SUCCESS, but is not kept.
    if (!_flushed && stickyStatus() == SUCCESS) _metadataByTime[timestamp] = metadata;
    return SUCCESS;
}

GeoTracker::Status GeoTracker::addTiePoints(const std::vector<gis::GeoCoordinate>& ground,
                                            const std::vector<Point<double>>& image,
                                            std::uint64_t timestamp) {
    const auto isPixel = [](const Point<double>& p) { return std::isfinite(p.getX() + p.getY()); };
    if (ground.size() != image.size()) return FAILURE;
    if (ground.empty()) return SUCCESS;
    // The timestamp must be exactly that of an image which was queued and is not yet forgotten.
    const auto frame = _timestampToFrame.find(timestamp);
    if (frame == _timestampToFrame.end()) return MISSING_TIMESTAMP;
    // All points are checked before the first is handed over, so one bad point turns down the
    // whole set.
    if (!std::ranges::all_of(ground, isPlace) || !std::ranges::all_of(image, isPixel)) {
        return FAILURE;
    }

    const bool isDone = runGuarded([&] {
        for (std::size_t i = 0; i < ground.size(); ++i) {
            _engine.addTiePoint(frame->second, image[i].getX(), image[i].getY(),
                                ground[i].getLatitude(), ground[i].getLongitude(),
                                ground[i].getAltitude());
        }
    });
    return isDone ? SUCCESS : FAILURE;
}

GeoTracker::Status GeoTracker::getLowLagMetadata(gis::CameraMetadata& metadata) {
    int frame = 0, quality = 0;
    if (!_engine.popLowLagMetadata(frame, metadata, quality)) return NO_METADATA;
    // The outcome is ignored on purpose of the return value: a footprint that cannot be updated
    // still leaves the popped metadata and SUCCESS.
    runGuarded([&] {
        if (_corners->update(metadata)) _corners->get(metadata);
    });
    return SUCCESS;
}

GeoTracker::Status GeoTracker::getOptimalMetadata(gis::CameraMetadata& metadata, bool& registered) {
    int frame = 0, quality = 0;
    if (!_engine.popOptimalMetadata(frame, metadata, quality)) return NO_METADATA;
    // `quality` is a set of bits, of which one tells this. Without a result, `registered` keeps
    // its old value.
    registered = quality & GeoTrackerEngine::kRegistered;
    return SUCCESS;
}

GeoTracker::Status GeoTracker::flush(std::vector<std::string>* news) {
    // Set first, so that nothing new joins what is being drained.
    _flushed = true;
    _tracker.finish();
    // The test is whether there is a frame, not what its number is, so frame 0 counts. `_failed`
    // is looked at first, and no frame is taken after a failure. `news` gets one text per frame,
    // even an empty one.
    for (std::optional<int> frame; !_failed && (frame = _tracker.take(false));) {
        process(*frame);
        if (news) news->push_back(takeStatusText());
    }
    // The engine is flushed last, when it has been given the remaining frames.
    if (!_failed) _failed = !runGuarded([this] { _engine.flush(); });
    return stickyStatus();
}

}  // namespace quarnel::vision
