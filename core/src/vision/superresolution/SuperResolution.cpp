/*
 * Checks requests to enhance a region from several frames, and runs them one at a time on the
 * caller's thread or on one of their own. The run lock covers a whole run: enhance takes it and
 * releases it again, unless a thread was started, which then does so itself. The supplement holds
 * the pipeline, its settings and the last result, so getResult can deliver that result again with
 * other options without a new run. initialize must come first, as the other calls refuse or do
 * nothing until then.
 */
#include "quarnel/vision/SuperResolution.h"

#include <algorithm>
#include <utility>

#include "core/src/image/Planes.h"
#include "core/src/vision/superresolution/SuperResolutionSupplement.h"
#include "libs/checks/Guarded.h"
#include "quarnel/base/Thread.h"
#include "quarnel/vision/SuperResolutionListener.h"

namespace quarnel::vision {

/// Runs one request. It is started with the run lock held, and releases it.
class SuperResolutionEnhanceThread : public Thread {
public:
    SuperResolutionEnhanceThread(SuperResolutionRequest request,
                                 SuperResolutionSupplement& pipeline, Semaphore& runLock)
        : _request(std::move(request)), _pipeline(pipeline), _runLock(runLock) {}
    // Waits here and not in the base class, since run uses the members, which are gone by the time
    // a base destructor runs.
    ~SuperResolutionEnhanceThread() override { waitUntilInactive(); }

private:
    void run() override {
        const SuperResolution::ResultEnum result = _pipeline.runPipeline(_request);
        // Released before the listener is told, so that it can start another run or fetch the
        // result from within finished.
        _runLock.unlock();
        try {
            if (_request.listener) _request.listener->finished(result);
        } catch (...) {
            // Nobody is left to tell, and it would end the host's process.
        }
    }

    const SuperResolutionRequest _request;
    SuperResolutionSupplement& _pipeline;
    Semaphore& _runLock;
};

namespace {

using enum SuperResolution::ResultEnum;

constexpr unsigned int kMargin = SuperResolution::SEARCH_RANGE;

bool areValidFrames(const std::vector<const Image*>& frames) {
    return !frames.empty() && std::ranges::all_of(frames, [&](const Image* frame) {
        return frame && frame->getColorSpace() == Image::RGB24 && frame->getBaseAddress() &&
               frame->getWidth() >= 2 * kMargin && frame->getHeight() >= 2 * kMargin &&
               frame->getSize() == frames.front()->getSize();
    });
}

bool isValidRegion(const Rectangle& region, const Image& frame) {
    // The region must keep kMargin pixels away from each edge of the frame, besides being within
    // the size limits.
    Rectangle inner = planes::bounds(frame);
    return !planes::isEmpty(region.getSize()) &&
           region.getWidth() <= SuperResolution::MAX_ROI_WIDTH &&
           region.getHeight() <= SuperResolution::MAX_ROI_HEIGHT &&
           planes::contains(frame, region) && inner.shrink(kMargin) && inner.contains(region);
}

// The order matters: front() and the size comparisons rely on areValidFrames having found a list
// that is not empty and holds no null. A mask of default size means no mask.
SuperResolution::ResultEnum validate(const SuperResolutionRequest& request, const Mask& mask) {
    if (!request.output) return FAILED;
    if (!areValidFrames(request.frames)) return INVALID_IMAGES;
    if (request.referenceIndex >= request.frames.size()) return INVALID_REFERENCE_INDEX;
    const Image& frame = *request.frames.front();
    if (!isValidRegion(request.region, frame)) return INVALID_REGION;
    return mask.getSize() == Size() || mask.getSize() == frame.getSize() ? SUCCESS : INVALID_MASK;
}

// Turns the mask round, so 255 becomes 0 and 0 becomes 255, the value that marks a pixel to leave
// out. Without a mask the image has no pixels and the loops do nothing.
tic_grey_image inverted(const Mask& mask) {
    tic_grey_image excluded(mask.getWidth(), mask.getHeight());
    for (int y = 0; y < excluded.height(); ++y) {
        const unsigned char* row = planes::row(mask.getImage(), y);
        for (int x = 0; x < excluded.width(); ++x) excluded(x, y) = 255 - row[x];
    }
    return excluded;
}

}  // namespace

SuperResolutionListener::~SuperResolutionListener() = default;

SuperResolution::SuperResolution() = default;

SuperResolution::~SuperResolution() {
    // A listener may start another run as its own ends, and needs the lock for that.
    for (bool waited = true; waited;) {
        _runLock.lock();
        // The threads are taken out under the lock but destroyed at the end of the loop body,
        // after its release. Their destructors wait, and a listener may meanwhile add a thread, so
        // the loop goes on until it finds none.
        const auto ending = std::exchange(_threads, {});
        _runLock.unlock();
        waited = !ending.empty();
    }
}

bool SuperResolution::initialize() {
    return isInitialized() || checks::guarded([&] {
               _supplement = std::make_unique<SuperResolutionSupplement>();
               // Needs the supplement made just before, as the setter refuses without it.
               return setColorEnhancementEnabled(true);
           });
}

bool SuperResolution::setMaximumNumberOfThreads(unsigned int count) {
    if (!isInitialized()) return false;
    // Zero is raised to 1. The controls are atomic, so they can be changed while a run on another
    // thread reads them.
    _supplement->controls.maximumThreads = std::max(count, 1U);
    return true;
}

unsigned int SuperResolution::getMaximumNumberOfThreads() const {
    return isInitialized() ? _supplement->controls.maximumThreads.load() : 0;
}

bool SuperResolution::setSmoothness(double smoothness) {
    // The negated range test also refuses NaN.
    if (!isInitialized() || !(smoothness >= 0.1 && smoothness <= 10)) return false;
    _supplement->controls.smoothness = smoothness;
    return true;
}

double SuperResolution::getSmoothness() const {
    return isInitialized() ? _supplement->controls.smoothness.load() : 0;
}

bool SuperResolution::setDeblurRadius(double radius) {
    if (!isInitialized() || !(radius >= 0.5 && radius <= 2.5)) return false;
    _supplement->controls.deblurRadius = radius;
    // A radius set by hand also changes the method: doDeblur then takes DeblurToTheEdges instead
    // of DeblurWithoutRinging.
    _supplement->controls.limitsRadius = false;
    return true;
}

double SuperResolution::getDeblurRadius() const {
    return isInitialized() ? _supplement->controls.deblurRadius.load() : 0;
}

bool SuperResolution::setColorEnhancementEnabled(bool enabled) {
    if (!isInitialized()) return false;
    _colorEnhancement = enabled;
    return true;
}

void SuperResolution::cancel() {
    // Only raises a flag, which the run notices at its next checkpoint. Each accepted run lowers
    // it at its start, so a call between runs has no effect.
    if (isInitialized()) _supplement->controls.cancelled = true;
}

SuperResolution::ResultEnum SuperResolution::enhance(Image* output,
                                                     const std::vector<const Image*>& frames,
                                                     unsigned int referenceIndex, Rectangle region,
                                                     bool interlaced, bool threaded,
                                                     SuperResolutionListener* listener) {
    return enhance(output, frames, referenceIndex, region, Mask(), interlaced, threaded, listener);
}

SuperResolution::ResultEnum SuperResolution::enhance(Image* output,
                                                     const std::vector<const Image*>& frames,
                                                     unsigned int referenceIndex, Rectangle region,
                                                     const Mask& mask, bool interlaced,
                                                     bool threaded,
                                                     SuperResolutionListener* listener) {
    if (!isInitialized()) return NOT_INITIALIZED;
    _runLock.lock();
    ResultEnum result;
    try {
        result = run(
            {output, frames, referenceIndex, region, {}, interlaced, _colorEnhancement, listener},
            mask, threaded);
    } catch (...) {
        result = PROCESSING_ERROR;
    }
    // After STARTED the lock belongs to the new thread, which unlocks it from there. In all other
    // cases, a failed start included, it must be released here.
    if (result != STARTED) _runLock.unlock();
    return result;
}

SuperResolution::ResultEnum SuperResolution::run(SuperResolutionRequest request, const Mask& mask,
                                                 bool threaded) {
    // A refused request returns before its listener has heard anything.
    if (const ResultEnum verdict = validate(request, mask); verdict != SUCCESS) return verdict;
    request.excluded = inverted(mask);
    if (request.listener) {
        request.listener->started();
        request.listener->progress(0);
    }
    _supplement->controls.cancelled = false;

    if (threaded) {
        // Waiting for an active one would never end if its listener is the caller.
        std::erase_if(_threads, [](const auto& thread) { return !thread->isActive(); });
        _threads.push_back(std::make_unique<SuperResolutionEnhanceThread>(std::move(request),
                                                                          *_supplement, _runLock));
        return _threads.back()->start() ? STARTED : THREAD_START_FAILED;
    }
    const ResultEnum result = _supplement->runPipeline(request);
    // What the listener throws here reaches the catch in enhance and turns the result into
    // PROCESSING_ERROR.
    if (request.listener) request.listener->finished(result);
    return result;
}

bool SuperResolution::getResult(Image& output, bool deblur, bool enhanceColors) {
    // Does not wait for a run in progress, but fails at once.
    if (!isInitialized() || !_runLock.tryLock()) return false;
    const bool done =
        checks::guarded([&] { return _supplement->getResult(output, deblur, enhanceColors); });
    _runLock.unlock();
    return done;
}

}  // namespace quarnel::vision
