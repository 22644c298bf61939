// The life cycle and the settings of SerialMosaicker.

#include "core/src/vision/mosaic/serial/CanvasOperations.h"
#include "core/src/vision/mosaic/serial/State.h"

namespace quarnel::vision {
namespace {

/// A function, since a static mosaicker may be constructed before the constant is.
Color defaultBackground() {
    // A fourth value of zero goes with the three equal ones. Both the constant and each new
    // mosaicker take the colour from here, so the two cannot drift apart.
    return {64, 64, 64, 0};
}

// Both ends count, so 0 and 1 pass. NaN fails both comparisons and is refused.
bool isTolerance(double value) {
    return value >= 0 && value <= 1;
}

// A refused value leaves the setting as it was, and the return value tells the caller so. The
// condition is evaluated before the call, so work done inside it is over before the setting
// changes.
template <class T>
bool setIf(bool allowed, T& setting, const T& value) {
    if (allowed) setting = value;
    return allowed;
}

}  // namespace

const Color SerialMosaicker::DEFAULT_BACKGROUND_COLOR = defaultBackground();

SerialMosaicker::SerialMosaicker()
    : _backgroundColor(defaultBackground()), _state(std::make_unique<State>()) {}

SerialMosaicker::~SerialMosaicker() = default;

// This tolerance is checked before start() runs, because start() clears the initialised flag. A
// bad value therefore leaves a mosaicker that was already in use as it was.
SerialMosaicker::ResultEnum SerialMosaicker::initialize(const Size& canvasSize, bool useMetadata,
                                                        double recenteringTolerance, double scale,
                                                        double distortionTolerance) {
    if (!isTolerance(recenteringTolerance)) return INVALID_PARAMETER;
    const ResultEnum result = start(canvasSize, scale, distortionTolerance);
    if (result != SUCCESS) return result;

    _featureMethod = true;
    _useMetadata = useMetadata;
    _recenteringTolerance = recenteringTolerance;
    _initialized = true;
    return SUCCESS;
}

SerialMosaicker::ResultEnum SerialMosaicker::initialize(const Size& canvasSize,
                                                        MotionModelEnum model, double scale,
                                                        double distortionTolerance) {
    const ResultEnum result = start(canvasSize, scale, distortionTolerance);
    if (result != SUCCESS) return result;
    // Only the direct method asks for weights, and only when there is a canvas to draw on.
    if (_rendering && !_state->canvas.allocateWeights()) return ALLOCATION_FAILURE;

    _featureMethod = false;
    _initialized = true;
    // Both flags must be set before this call, since setMotionModel() refuses an object that is
    // uninitialised or uses the feature method.
    return setMotionModel(model) ? SUCCESS : PROCESSING_FAILURE;
}

/// What both methods begin with. Unless it refuses a parameter, it leaves the object uninitialised.
SerialMosaicker::ResultEnum SerialMosaicker::start(const Size& canvasSize, double scale,
                                                   double distortionTolerance) {
    // Written as a negation so that a NaN scale is refused too. A scale of 0 is accepted.
    if (!(scale >= 0) || !isTolerance(distortionTolerance)) return INVALID_PARAMETER;
    _initialized = false;
    _distortionTolerance = distortionTolerance;
    // A default Size means that the caller wants registration without a picture.
    _rendering = canvasSize != Size();
    // A period of 0 left by an earlier setRenderPeriod(0) would contradict a new canvas, so it
    // becomes 1. A period of 5 stays 5.
    if (_rendering && _renderPeriod == 0) _renderPeriod = 1;
    if (!serial::initializeCanvasOperations()) return NOT_AVAILABLE;
    if (!_state->canvas.allocate(canvasSize, scale)) return ALLOCATION_FAILURE;
    reset();
    return SUCCESS;
}

// With the direct method already in use this only changes the model. Otherwise the two steps that
// can fail come first, so a failure leaves the feature method in force. The mosaic built so far is
// not reset.
bool SerialMosaicker::switchToDirectMethod(MotionModelEnum model) {
    if (!_initialized) return false;
    if (!_featureMethod) return setMotionModel(model);
    if (_rendering && !_state->canvas.allocateWeights()) return false;
    if (!_state->registrar.initializeDirectMethod(model)) return false;
    _featureMethod = false;
    _motionModel = model;
    return true;
}

// Forgets the frames and the mosaic but keeps the settings and the initialised flag. start() calls
// it while that flag is still false, so it must not depend on it.
void SerialMosaicker::reset() {
    _state->started = false;
    _state->renderCounter = 0;
    _state->frameToMosaic.setToIdentity();
    _state->firstToMosaic.setToIdentity();
    _state->isOnGround = false;
    _state->registrar.reset();
    _state->ground.forgetFrames();
    _state->ground.forgetCanvas();
    _state->canvas.reset();
}

// A period of 0 is accepted even without a canvas and turns rendering off. After that a period of
// 3 is refused until initialize() is called with a canvas size.
bool SerialMosaicker::setRenderPeriod(unsigned int period) {
    if (!setIf(_initialized && (period == 0 || _rendering), _renderPeriod, period)) return false;
    _rendering = period != 0;
    return true;
}

bool SerialMosaicker::setBackgroundColor(const Color& color) {
    return setIf(_initialized && _rendering, _backgroundColor, color);
}

// Metadata can be switched off under either method, but switched on only under the feature method.
bool SerialMosaicker::useMetadata(bool enabled) {
    return setIf(_initialized && (!enabled || _featureMethod), _useMetadata, enabled);
}

bool SerialMosaicker::setMetadataRemapPeriod(unsigned int period) {
    if (!_initialized || (period != 0 && !(_featureMethod && _useMetadata))) return false;
    // The remembered frames are dropped only on a real change, so setting the same period again
    // costs nothing.
    if (period != _metadataRemapPeriod) _state->ground.forgetFrames();
    _metadataRemapPeriod = period;
    return true;
}

bool SerialMosaicker::setDistortionTolerance(double tolerance) {
    return setIf(_initialized && isTolerance(tolerance), _distortionTolerance, tolerance);
}

bool SerialMosaicker::setRecenteringTolerance(double tolerance) {
    // Zero is accepted under either method. Any other tolerance needs the feature method without
    // metadata.
    const bool applies = tolerance == 0 || (_featureMethod && !_useMetadata);
    return setIf(_initialized && isTolerance(tolerance) && applies, _recenteringTolerance,
                 tolerance);
}

bool SerialMosaicker::setFeatureCount(unsigned int count) {
    return setIf(_initialized && _featureMethod, _featureCount, count);
}

bool SerialMosaicker::setFeatureThreshold(double threshold) {
    return setIf(_initialized && _featureMethod && threshold >= 0, _featureThreshold, threshold);
}

bool SerialMosaicker::setMotionModel(MotionModelEnum model) {
    // The registrar is asked last, so it is not touched when the object is in the wrong state. The
    // model is recorded only once the registrar has taken it.
    return setIf(_initialized && !_featureMethod && _state->registrar.initializeDirectMethod(model),
                 _motionModel, model);
}

}  // namespace quarnel::vision
