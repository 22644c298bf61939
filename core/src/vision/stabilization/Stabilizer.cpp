/*
 * Steadies a sequence of frames by estimating motion on a small working image 256 pixels wide and
 * drawing the output with a smoothed correction. Each frame goes from process to runSteps, which
 * prepares for its format, makes the working image, applies a new mask, tracks, and then renders
 * if an output is wanted. That order matters, because the scales, the mask and the path all depend
 * on what the step before has set up. What lasts between frames is kept in State, in working
 * pixels, and is restated in frame pixels only for drawing. A failed frame or a new format clears
 * the history, and the next path starts from there.
 */
#include "quarnel/vision/Stabilizer.h"

#include <algorithm>
#include <initializer_list>
#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/image/matrix/Truncate.h"
#include "core/src/vision/stabilization/FillCanvas.h"
#include "core/src/vision/stabilization/MotionEstimator.h"
#include "core/src/vision/stabilization/PathFilter.h"
#include "libs/checks/Guarded.h"
#include "libs/imagecore/ops/tic_convert.h"

namespace quarnel::vision {

using namespace stabilization;

namespace {

constexpr unsigned int kWorkingWidth = 256;
/// So many pixels a side, at most, make up a working pixel.
constexpr int kSamples = 3;

bool isAmong(unsigned int value, std::initializer_list<unsigned int> values) {
    return std::ranges::find(values, value) != values.end();
}

// Width and height are matched separately, so 640 x 576 counts as well, while 1280 x 720 does not.
bool isBroadcastSize(const Size& size) {
    return isAmong(size.getWidth(), {640, 704, 720, 1440, 1920}) &&
           isAmong(size.getHeight(), {480, 486, 576, 1080});
}

/// Some sizes of broadcasting have pixels that are not square. Their pictures are 4:3 or 16:9.
Size workingSizeOf(const Size& frame) {
    const unsigned int width = frame.getWidth();
    const unsigned int height = frame.getHeight();
    if (isAmong(width, {704, 720}) && isAmong(height, {480, 486, 576})) return {kWorkingWidth, 192};
    if ((width == 960 && height == 720) || (isAmong(width, {1280, 1440}) && height == 1080)) {
        return {kWorkingWidth, 144};
    }
    // Square pixels are assumed here: 640 x 480 gives 480 * 256 / 640 = 192 rows. A very flat
    // frame can come to less than one row, as 2000 x 7 does with 0.896, and makeWorkingImage
    // refuses an empty size.
    return {kWorkingWidth, truncateTo<unsigned int>(1.0 * height * kWorkingWidth / width)};
}

Rectangle truncated(double x, double y, double width, double height) {
    return {truncateTo<int>(x), truncateTo<int>(y),
            Size(truncateTo<unsigned int>(width), truncateTo<unsigned int>(height))};
}

// A mode without a model gives nullopt, which makes initialize fail and setMotionMode leave the
// estimator alone.
std::optional<KLTTracker::MotionModelEnum> modelOf(Stabilizer::MotionModeEnum mode) {
    if (mode == Stabilizer::TRANSLATION) return KLTTracker::TRANSLATION;
    if (mode == Stabilizer::RIGID) return KLTTracker::RIGID;
    return std::nullopt;
}

bool setWithin(double& setting, double value, double low, double high) {
    // Written as a negation so that NaN, for which both comparisons are false, is refused too. A
    // refused value leaves the setting as it was.
    if (!(value >= low && value <= high)) return false;
    setting = value;
    return true;
}

}  // namespace

struct Stabilizer::State {
    Size frameSize;
    Image::ColorSpaceEnum colorSpace = Image::RGB24;
    Image::OriginEnum origin = Image::TOP_LEFT;
    Size workingSize;

    bool mayBeInterlaced = false;  ///< By the frames' size alone.
    bool isInterlaced = false;     ///< Once a frame has shown it.
    tic_interlace_detector interlaceDetector;

    // False until the estimator has had a first frame since the history was cleared.
    bool started = false;
    MotionEstimator estimator;
    PathFilter path;
    Homography viewMotion;  ///< From the previous steadied view to the latest; working pixels.
    FillCanvas canvas;

    // Kept between frames for their memory only.
    Image source;
    Image grey;
    Image samples;
    Image working;

    // Working pixels per frame pixel, so 256 / 1920 = 0.133 for a frame 1920 wide. Needs a frame
    // size that is not empty, hence a frame that prepareFor has accepted.
    double scaleX() const { return 1.0 * workingSize.getWidth() / frameSize.getWidth(); }
    double scaleY() const { return 1.0 * workingSize.getHeight() / frameSize.getHeight(); }

    bool detectInterlacing(const Image& frame) {
        if (!frame.toGreyscale(grey)) return false;
        return interlaceDetector.add({static_cast<int>(grey.getWidth()),
                                      static_cast<int>(grey.getHeight()), grey.getBaseAddress(),
                                      static_cast<int>(grey.getStride())});
    }

    /// Null on failure. Each working pixel is a mean, or fine detail would flicker as the camera
    /// moves. Of a large frame it takes in only some pixels, which tell nearly as much.
    const Image* makeWorkingImage(const Image& frame) {
        if (planes::isEmpty(workingSize)) return nullptr;
        const Image* image = &frame;
        // At 1920 x 1080 the larger scale is 0.133, and 0.4 after the factor, so the frame is
        // first sampled down to 768 x 432. At 640 wide it is 1.2, and the frame is averaged
        // directly.
        if (std::max(scaleX(), scaleY()) * kSamples < 1) {
            // The first plane of a YUV frame is grey already.
            const auto colors = frame.isYUV() ? Image::GREYSCALE : frame.getColorSpace();
            const Size size(kSamples * workingSize.getWidth(), kSamples * workingSize.getHeight());
            if (!samples.setParameters(size, colors, origin)) return nullptr;
            cv::resize(planes::view(frame), planes::view(samples), planes::view(samples).size());
            image = &samples;
        }
        if (planes::isPackedColor(*image)) {
            if (!image->toGreyscale(grey)) return nullptr;
            image = &grey;
        }
        if (!working.setParameters(workingSize, Image::GREYSCALE, origin)) return nullptr;
        cv::Mat result = planes::view(working);
        // INTER_AREA averages the pixels only when it shrinks a picture, so frames narrower than
        // the working image are interpolated instead.
        cv::resize(planes::view(*image), result, result.size(), 0, 0,
                   scaleX() < 1 ? cv::INTER_AREA : cv::INTER_LINEAR);
        return &working;
    }

    /// Restates for the frame a transform of working pixels about the working image's centre.
    Homography inFramePixels(const Homography& transform) const {
        const double x = workingSize.getWidth() / 2.0;
        const double y = workingSize.getHeight() / 2.0;
        // Read from right to left: frame pixels become working pixels counted from the centre, the
        // transform acts, and the result goes back. With a scale of 256 / 1920, a shift by 1
        // working pixel becomes 7.5 frame pixels.
        return affine(1 / scaleX(), 0, x / scaleX(), 0, 1 / scaleY(), y / scaleY()) * transform *
               affine(scaleX(), 0, -x, 0, scaleY(), -y);
    }
};

Stabilizer::Stabilizer() : _state(std::make_unique<State>()) {}
Stabilizer::~Stabilizer() = default;

bool Stabilizer::initialize() {
    if (_initialized) return true;
    const auto model = modelOf(_motionMode);
    _initialized = model && _state->estimator.initialize(*model);
    return _initialized;
}

bool Stabilizer::initialize(StabilizationModeEnum stabilizationMode, MotionModeEnum motionMode,
                            EdgeModeEnum edgeMode) {
    _stabilizationMode = stabilizationMode;
    _motionMode = motionMode;
    // Setting even the same mode would drop the frame size, and with it the history at the next
    // frame.
    if (edgeMode != _edgeMode) setEdgeMode(edgeMode);
    return initialize();
}

// ---- Settings ----

void Stabilizer::setMotionMode(MotionModeEnum mode) {
    _motionMode = mode;
    // Before initialization it is enough to store the mode, since initialize reads it. Later the
    // model is swapped at once, and the steps gathered with the old one are dropped.
    if (const auto model = modelOf(mode); _initialized && model) {
        _state->estimator.setModel(*model);
        clearHistory();
    }
}

void Stabilizer::setEdgeMode(EdgeModeEnum mode) {
    _edgeMode = mode;
    // No frame that prepareFor accepts has an empty size, so the next one goes through the full
    // set-up, which shapes the canvas for FILL.
    _state->frameSize = Size();
}

void Stabilizer::setRegionOfInterest(const Rectangle& region) {
    _region = region;
    // A width of zero asks for the default region, which prepareFor then works out anew for each
    // frame.
    _regionFollowsFrame = region.getWidth() == 0;
    clearHistory();
}

void Stabilizer::setDeinterlace(bool enabled) {
    _deinterlace = enabled;
    // With this flag down and deinterlacing on, runSteps treats each frame without asking the
    // detector. With deinterlacing off, prepareFor may still switch it on by size.
    _state->mayBeInterlaced = false;
    clearHistory();
}

bool Stabilizer::setCropMargin(double margin) {
    return setWithin(_cropMargin, margin, 0, 0.25);
}

bool Stabilizer::setMaximumCorrection(double share) {
    return setWithin(_maximumCorrection, share, 0.05, 1);
}

bool Stabilizer::setStabilizationStrength(double strength) {
    return setWithin(_strength, strength, 0, 1);
}

bool Stabilizer::setSceneChangeThreshold(double threshold) {
    return setWithin(_sceneChangeThreshold, threshold, 0, 1);
}

bool Stabilizer::setMask(const Mask& mask) {
    // The mask is only stored here. Its size is compared with the frame's at the next frame, so a
    // wrong one shows up there as INVALID_MASK.
    _maskPending = true;
    return mask.copy(_mask);
}

bool Stabilizer::getMask(Mask& mask) const {
    return !planes::isEmpty(_mask.getSize()) && _mask.copy(mask);
}

// ---- Frames ----

void Stabilizer::clearHistory() {
    // The estimator is not reset. The next frame is merely pushed to it, so no step is estimated
    // across the gap.
    _state->started = false;
    _state->path = PathFilter();
    _state->viewMotion.setToIdentity();
    _state->canvas.forget();
    _state->isInterlaced = false;
    _state->interlaceDetector = {};
}

auto Stabilizer::stabilize(Image& output, const Image& input) -> ResultEnum {
    return process(&output, input);
}

auto Stabilizer::stabilize(Homography& correction, const Image& input) -> ResultEnum {
    const ResultEnum result = process(nullptr, input);
    if (result == SUCCESS) correction = motionToMatrix(_state->path.correction());
    return result;
}

auto Stabilizer::stabilize(Image& output, Homography& correction, const Image& input)
    -> ResultEnum {
    const ResultEnum result = process(&output, input);
    // After a failure this is the correction of a fresh path, since process has cleared the
    // history, and not that of an earlier frame.
    correction = motionToMatrix(_state->path.correction());
    return result;
}

auto Stabilizer::process(Image* output, const Image& input) -> ResultEnum {
    const ResultEnum result =
        checks::guarded([&] { return runSteps(output, input); }, TRACKING_FAILED);
    if (result != SUCCESS) {
        // The chain of steps is broken, so the next frame must start a new one. The caller still
        // gets a picture, the input as it came, unless both are the same image.
        clearHistory();
        if (output && output != &input) input.copy(*output);
    }
    return result;
}

auto Stabilizer::runSteps(Image* output, const Image& input) -> ResultEnum {
    if (!_initialized) return NOT_INITIALIZED;
    if (!prepareFor(input)) return INVALID_IMAGE;

    const Image* source = &input;
    // Once a frame has shown interlacing, detection stops and the answer holds until the history
    // is cleared.
    if (_state->mayBeInterlaced && !_state->isInterlaced) {
        _state->isInterlaced = _state->detectInterlacing(input);
    }
    if (_deinterlace && (_state->isInterlaced || !_state->mayBeInterlaced)) {
        if (!input.copy(_state->source) || !_state->source.deinterlace()) return DEINTERLACE_FAILED;
        source = &_state->source;
    } else if (output == &input) {
        // Working in place, render would overwrite the pixels it is still reading, so it reads
        // from a copy.
        if (!input.copy(_state->source)) return RENDERING_FAILED;
        source = &_state->source;
    }

    const Image* working = _state->makeWorkingImage(*source);
    if (!working) return CONVERSION_FAILED;
    if (const ResultEnum result = applyPendingMask(); result != SUCCESS) return result;
    if (!track(*working)) return TRACKING_FAILED;
    return !output || render(*output, *source) ? SUCCESS : RENDERING_FAILED;
}

bool Stabilizer::prepareFor(const Image& frame) {
    if (planes::isEmpty(frame)) return false;
    State& state = *_state;
    if (_regionFollowsFrame) {
        const double width = frame.getWidth();
        const double height = frame.getHeight();
        // The middle 70 percent each way: for 1920 x 1080 about 1344 x 756 pixels, starting near
        // (288, 162).
        _region = truncated(0.15 * width, 0.15 * height, 0.7 * width, 0.7 * height);
    }
    if (!_deinterlace) _deinterlace = state.mayBeInterlaced = isBroadcastSize(state.frameSize);
    if (frame.getSize() == state.frameSize && frame.getColorSpace() == state.colorSpace &&
        frame.getOrigin() == state.origin) {
        return true;
    }

    // Emptied first, so that if the canvas cannot be shaped, the next frame of this format tries
    // again instead of passing the test above.
    state.frameSize = Size();
    if (_edgeMode == FILL && !state.canvas.shapeFor(frame)) return false;
    state.frameSize = frame.getSize();
    state.colorSpace = frame.getColorSpace();
    state.origin = frame.getOrigin();
    // The tracker's copy of the mask has the working size.
    if (state.workingSize != workingSizeOf(state.frameSize)) _maskPending = true;
    state.workingSize = workingSizeOf(state.frameSize);
    clearHistory();
    return true;
}

auto Stabilizer::applyPendingMask() -> ResultEnum {
    if (!_maskPending) return SUCCESS;
    Mask scaled;
    // Without a mask, the empty one goes to the estimator in place of any it had.
    if (!planes::isEmpty(_mask.getSize())) {
        if (_mask.getSize() != _state->frameSize) return INVALID_MASK;
        if (!_mask.scale(scaled, _state->scaleX(), _state->scaleY())) return CONVERSION_FAILED;
        if (scaled.getSize() != _state->workingSize) return INVALID_MASK;
    }
    if (!_state->estimator.setMask(scaled)) return INVALID_MASK;
    // Reached only on success. A mask of the wrong size therefore fails frame after frame until
    // the mask or the frame size changes.
    _maskPending = false;
    return SUCCESS;
}

bool Stabilizer::track(const Image& working) {
    State& state = *_state;
    if (!state.estimator.push(working)) return false;
    // The first frame has nothing to be compared with, so the path stays as it was created and the
    // frame still counts as tracked.
    if (!state.started) {
        state.started = true;
        return true;
    }
    const Rectangle region =
        truncated(_region.getX() * state.scaleX(), _region.getY() * state.scaleY(),
                  _region.getWidth() * state.scaleX(), _region.getHeight() * state.scaleY());
    // With scene change detection off, the threshold is -1, which lies outside the 0 to 1 that the
    // setter accepts.
    const auto step =
        state.estimator.estimate(region, _detectSceneChange ? _sceneChangeThreshold : -1);
    if (!step) return false;

    // Must be read before advance, which moves the path on to the new correction.
    const Motion before = state.path.correction();
    state.path.advance(*step, {.strength = _strength,
                               .maximumCorrection = _maximumCorrection,
                               .width = kWorkingWidth,
                               .lock = _stabilizationMode == LOCK});
    // Read from right to left: from the previous view back to the previous frame, on to the latest
    // frame, and into its view.
    state.viewMotion = motionToMatrix(state.path.correction()) * undo(*step) * undo(before);
    return true;
}

bool Stabilizer::render(Image& output, const Image& source) {
    if (!planes::shapeLike(output, source)) return false;
    const Homography toView = _state->inFramePixels(motionToMatrix(_state->path.correction()));
    if (_edgeMode == FILL) {
        return _state->canvas.draw(output, source, toView,
                                   _state->inFramePixels(_state->viewMotion));
    }
    // The margin is cut from each side, so 0.1 leaves 0.8 of the width and a zoom of 1.25. The
    // setter's limit of 0.25 keeps the zoom at 2 or less.
    const double zoom = 1 / (1 - 2 * _cropMargin);
    // The shift keeps the centre in place. At 1920 wide and a zoom of 1.25 it is -240, so x = 960
    // goes to 1200 - 240 = 960, and x = 192 lands on the left edge.
    const Homography zoomIn = affine(zoom, 0, (1 - zoom) * source.getWidth() / 2,  //
                                     0, zoom, (1 - zoom) * source.getHeight() / 2);
    return source.insert(output, zoomIn * toView, true);
}

}  // namespace quarnel::vision
