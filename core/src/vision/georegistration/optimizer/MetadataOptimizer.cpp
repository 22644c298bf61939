/*
 * Checks and prepares what callers hand in, and passes it to a tracker that it creates in
 * `initialize`. Settings are copied into the tracker there, so changes made later count only after
 * a `reset` and a new `initialize`. Images are turned upright and, if asked for, sampled for an
 * overlay, which ends in a mask for the tracker. Until `initialize` has succeeded, images,
 * metadata, tie points and requests for results give FAILURE.
 */
#include "quarnel/vision/MetadataOptimizer.h"

#include "core/src/vision/georegistration/optimizer/GeoTracker.h"
#include "quarnel/vision/OverlayDetector.h"

namespace quarnel::vision {

using Status = MetadataOptimizer::StatusEnum;

MetadataOptimizer::MetadataOptimizer() {
    reset();
}

// Defined here because deleting the tracker and the detector needs their complete types.
MetadataOptimizer::~MetadataOptimizer() = default;

// Ends the current tracker and allows `initialize` to be called again. Window, delay, frame rate
// and the four deviations return to their defaults.
void MetadataOptimizer::reset() {
    _overlayDetector.reset();
    _geoTracker.reset();
    _initialized = false;
    _windowSize = WINDOW_SIZE;
    _outputDelay = OUTPUT_DELAY;
    _frameRate = FRAME_RATE;
    _cameraErrors.setAzimuthStandardDeviation(2);
    _cameraErrors.setElevationStandardDeviation(2);
    _cameraErrors.setRollStandardDeviation(10);
    _cameraErrors.setScaleFactorStandardDeviation(0.1);
}

void MetadataOptimizer::setCameraErrors(const gis::CameraErrors& errors, bool estimateAngleBias) {
    _cameraErrors = errors;
    _cameraErrorsFlag = estimateAngleBias;
}

// The result is the flag that was set with the errors, not a sign of success.
bool MetadataOptimizer::getCameraErrors(gis::CameraErrors& errors) const {
    errors = _cameraErrors;
    return _cameraErrorsFlag;
}

Status MetadataOptimizer::initialize(const Size& frameSize, gis::FourCorners* footprint,
                                     bool lowLagOnly, bool detectOverlay, const Mask* mask) {
    if (_initialized) return FAILURE;
    if (!footprint) return MISSING_ELEVATION;

    // Counting from 0 makes the very first image an overlay sample.
    _imageCount = _overlaySamples = 0;
    _overlayDetector = detectOverlay ? std::make_unique<OverlayDetector>() : nullptr;
    if (_overlayDetector && !_overlayDetector->initialize()) return OVERLAY_DETECTION_FAILURE;

    // Heights of 480 and 576 count, 720 does not. Only such images are examined for interlacing.
    const bool standardDefinition = frameSize.getHeight() > 400 && frameSize.getHeight() < 600;
    _geoTracker = std::make_unique<GeoTracker>();
    const Status status =
        _geoTracker->initialize({frameSize, standardDefinition, _windowSize, _outputDelay,
                                 _frameRate, _cameraErrors, _cameraErrorsFlag, lowLagOnly},
                                footprint);
    // Comes after the tracker's `initialize`, which stores the frame size that the mask is
    // compared with.
    if (mask && !_geoTracker->setMask(*mask)) return INVALID_IMAGE;
    // Set last, so that each early return above leaves the object open to another attempt.
    _initialized = status == SUCCESS;
    return status;
}

Status MetadataOptimizer::addImage(const Image& image, std::uint64_t timestamp, std::string& status,
                                   bool wait) {
    if (!_initialized) return FAILURE;
    if (image.getSize() != _geoTracker->getFrameSize()) return INVALID_IMAGE;
    // Calls itself once at most, as the copy has the wanted origin. The detector and the tracker
    // thus see upright images only.
    if (image.getOrigin() != Image::TOP_LEFT) {
        Image upright;
        if (!image.moveOrigin(upright, Image::TOP_LEFT)) return FAILURE;
        return addImage(upright, timestamp, status, wait);
    }
    // With a spacing of 10 and 5 samples, images 0, 10, 20, 30 and 40 would be used. If sampling
    // fails, this image is not tracked and the detector goes, so the failure is reported once and
    // later images are tracked without it.
    if (_overlayDetector && _imageCount % OVERLAY_DETECTION_SPACING == 0 && !sampleOverlay(image)) {
        _overlayDetector.reset();
        return OVERLAY_DETECTION_FAILURE;
    }
    ++_imageCount;
    return _geoTracker->addImage(image, timestamp, status, wait);
}

bool MetadataOptimizer::sampleOverlay(const Image& image) {
    if (!_overlayDetector->addImage(image)) return false;
    // Until there are enough samples, success means only that this one was taken.
    if (++_overlaySamples < OVERLAY_DETECTION_FRAMES) return true;

    Mask mask;
    if (!_overlayDetector->detect(mask)) return false;
    // Its absence tells `addImage` that sampling is over.
    _overlayDetector.reset();
    // The tracker admits pixels that are not 0, so the detected mask is reversed before it is
    // handed over. It takes the place of a mask given to `initialize`.
    mask.reverse();
    return _geoTracker->setMask(mask);
}

Status MetadataOptimizer::addMetadata(const gis::CameraMetadata& metadata) {
    // The flag is tested first because there may be no tracker to call before `initialize`.
    return _initialized ? _geoTracker->addMetadata(metadata) : FAILURE;
}

Status MetadataOptimizer::addTiePoints(const std::vector<gis::GeoCoordinate>& groundPoints,
                                       const std::vector<Point<double>>& imagePoints,
                                       std::uint64_t timestamp) {
    return _initialized ? _geoTracker->addTiePoints(groundPoints, imagePoints, timestamp) : FAILURE;
}

Status MetadataOptimizer::getLowLagMetadata(gis::CameraMetadata& metadata) {
    return _initialized ? _geoTracker->getLowLagMetadata(metadata) : FAILURE;
}

Status MetadataOptimizer::getOptimalMetadata(gis::CameraMetadata& metadata, bool& registered) {
    return _initialized ? _geoTracker->getOptimalMetadata(metadata, registered) : FAILURE;
}

Status MetadataOptimizer::optimize(gis::CameraMetadata& result, std::uint64_t timestamp,
                                   const Image& image) {
    std::string text;
    const Status status = addImage(image, timestamp, text, false);
    // PENDING is passed on like a failure, and `result` is then left alone. The status text is
    // dropped.
    return status == SUCCESS ? getLowLagMetadata(result) : status;
}

Status MetadataOptimizer::optimize(gis::CameraMetadata& result, std::uint64_t timestamp,
                                   const Image& image, const gis::CameraMetadata& metadata) {
    // The record goes in before the image, since the tracker skips images as long as it has no
    // record.
    const Status status = addMetadata(metadata);
    return status == SUCCESS ? optimize(result, timestamp, image) : status;
}

Status MetadataOptimizer::flush(std::vector<std::string>* news) {
    return _initialized ? _geoTracker->flush(news) : FAILURE;
}

bool MetadataOptimizer::getMask(Mask& mask) const {
    // False as long as no mask has been set, whether by the caller or by the overlay detection.
    return _geoTracker && _geoTracker->getMask(mask);
}

}  // namespace quarnel::vision
