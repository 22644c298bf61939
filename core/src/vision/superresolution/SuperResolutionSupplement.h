#pragma once

#include <atomic>
#include <vector>

#include "libs/imagecore/tic_image.h"
#include "quarnel/vision/SuperResolution.h"

namespace quarnel::vision {

/// The arguments of `SuperResolution::enhance`, once they have passed validation.
struct SuperResolutionRequest {
    Image* output;
    std::vector<const Image*> frames;
    unsigned int referenceIndex;
    Rectangle region;
    /// A copy of the mask in which 0 marks a usable pixel; empty for none.
    tic_grey_image excluded;
    bool interlaced;
    bool enhanceColors;
    SuperResolutionListener* listener;
};

/// The pipeline of `SuperResolution`, its settings and its last result. One call runs at a time.
class SuperResolutionSupplement {
public:
    /// Any thread may change these at any time.
    struct Controls {
        std::atomic<bool> cancelled = false;
        std::atomic<double> smoothness = 1;
        std::atomic<double> deblurRadius = 1.25;
        std::atomic<bool> limitsRadius = true;  ///< Until the caller sets one.
        std::atomic<unsigned int> maximumThreads = 4;
    } controls;

    /// Reports progress, but not the start or the end. Throws nothing.
    SuperResolution::ResultEnum runPipeline(const SuperResolutionRequest& request);
    bool getResult(Image& output, bool deblur, bool enhanceColors) const;

private:
    SuperResolution::ResultEnum runSteps(const SuperResolutionRequest& request);
    tic_colour_image doDeblur() const;
    bool deliver(Image& output, tic_colour_image picture, bool enhanceColors) const;

    /// Before deblurring; empty unless the last run got that far.
    tic_colour_image _superResolved;
    Image::OriginEnum _origin = Image::TOP_LEFT;
};

}  // namespace quarnel::vision
