#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/base/Semaphore.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision {

class SuperResolutionEnhanceThread;
class SuperResolutionListener;
class SuperResolutionSupplement;
struct SuperResolutionRequest;

/// Makes a picture of a small region, at twice the resolution, from a short run of frames.
///
/// The brightness is reconstructed and deblurred; the colours are the enlarged median of the
/// registered frames. What does not fit from frame to frame is enlarged from the reference frame.
/// Once initialised, the object may be used from any thread.
class QUARNEL_API SuperResolution {
public:
    enum ResultEnum : int {
        SUCCESS = 0,
        STARTED = 1,  ///< A threaded run is under way; the listener gets its result.
        CANCELLED = 2,
        FAILED = 3,  ///< There is no output image, or it cannot take the result.
        THREAD_START_FAILED = 4,
        INVALID_IMAGES = 5,
        INVALID_REFERENCE_INDEX = 6,
        INVALID_REGION = 7,
        INVALID_MASK = 8,
        NOT_INITIALIZED = 9,
        TRACKING_FAILED = 10,          ///< Never returned.
        SUPER_RESOLUTION_FAILED = 11,  ///< The region was followed through too few frames.
        PROCESSING_ERROR = 12,
    };

    static constexpr unsigned int MAX_ROI_WIDTH = 256;
    static constexpr unsigned int MAX_ROI_HEIGHT = 256;
    /// The frames, or fields, through which the region must be followed.
    static constexpr unsigned int MINIMUM_NUMBER_OF_IMAGES = 5;
    /// The margin that a valid region keeps from the frame's edges. Following it takes more than
    /// twice as much.
    static constexpr unsigned int SEARCH_RANGE = 32;

    SuperResolution();
    /// Waits for a run to end; so not for a listener to call.
    ~SuperResolution();

    bool initialize();
    bool isInitialized() const { return _supplement != nullptr; }

    // Before `initialize` these give 0 or false. A change reaches a run at its next step.

    /// 4 at first; 0 counts as 1. The result does not depend on it.
    bool setMaximumNumberOfThreads(unsigned int count);
    unsigned int getMaximumNumberOfThreads() const;
    /// From 0.1 to 10, and 1 at first. More gives less noise and less detail.
    bool setSmoothness(double smoothness);
    double getSmoothness() const;
    /// The sigma of the blur to undo, in pixels of the result: from 0.5 to 2.5. Until one is set it
    /// is 1.25, of which less is undone where that much would make the edges ring.
    bool setDeblurRadius(double radius);
    double getDeblurRadius() const;
    /// Whether the output of the next runs goes through `ColorEnhancer`, as at first.
    bool setColorEnhancementEnabled(bool enabled);
    bool getColorEnhancementEnabled() const { return _colorEnhancement; }

    /// Makes `output` an `RGB24` picture of `region` of the reference frame, whose pixel (2 x, 2 y)
    /// is the region's (x, y). Waits first for an earlier run to end.
    ///
    /// The frames are `RGB24` and of one size. They, the output and the listener (which may be
    /// null) are borrowed until the run ends. Each field of `interlaced` frames counts as a frame.
    ResultEnum enhance(Image* output, const std::vector<const Image*>& frames,
                       unsigned int referenceIndex, Rectangle region, bool interlaced,
                       bool threaded, SuperResolutionListener* listener);
    /// Uses only the pixels that are 255 in `mask`, which is empty or has the frames' size.
    ResultEnum enhance(Image* output, const std::vector<const Image*>& frames,
                       unsigned int referenceIndex, Rectangle region, const Mask& mask,
                       bool interlaced, bool threaded, SuperResolutionListener* listener);

    /// Asks the current run to stop after its present step. Does not wait.
    void cancel();

    /// The last run's reconstruction again, deblurred with the present settings if `deblur`. False
    /// if there is none, or while a run is under way.
    bool getResult(Image& output, bool deblur, bool enhanceColors);

private:
    /// With the run lock held. `STARTED` means that a thread has taken the lock over.
    ResultEnum run(SuperResolutionRequest request, const Mask& mask, bool threaded);

    std::unique_ptr<SuperResolutionSupplement> _supplement;
    std::atomic<bool> _colorEnhancement = false;
    /// Held for a whole run, and for any use of `_threads`.
    Semaphore _runLock;
    /// Besides the latest, those that were still telling their listener when it began.
    std::vector<std::unique_ptr<SuperResolutionEnhanceThread>> _threads;
};

}  // namespace quarnel::vision
