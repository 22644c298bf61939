#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision {

/// Marks the pixels of each frame that depart from the frames before. For one thread at a time.
class QUARNEL_API MotionSegmenter {
public:
    MotionSegmenter();
    virtual ~MotionSegmenter();

    /// A pixel moves when its squared difference from its mean over the last `historyLength` (2 or
    /// more) frames exceeds `threshold` variances. A variance counts as 9 at least.
    ///
    /// With `movingCamera`, frames are first aligned by whole pixels, on a canvas of nine frames.
    /// Ground that has just come into view does not move.
    bool initialize(const Image& first, bool movingCamera, unsigned int historyLength,
                    double threshold);
    bool isInitialized() const { return _state != nullptr; }
    void reset();

    /// Adds a frame of the first one's size. The mask is true where it moves.
    bool update(Mask& mask, const Image& frame);
    bool update(const Image& frame);

private:
    struct State;
    std::unique_ptr<State> _state;
};

}  // namespace quarnel::vision
