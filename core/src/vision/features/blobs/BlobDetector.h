#pragma once

#include <list>
#include <optional>

#include "core/src/vision/features/blobs/BlobDescriptor.h"
#include "core/src/vision/features/blobs/ScaleSpace.h"

namespace quarnel::vision {

/// The blob half of `FeatureDetector`, with the memory that it keeps from frame to frame.
class BlobDetector {
public:
    struct Request {
        unsigned int minimum;
        unsigned int maximum;
        DescriptorOptions descriptor;
    };

    /// `mask` may be null.
    bool detect(std::list<Feature>& features, const Image& image, const Rectangle& region,
                const Mask* mask, double& threshold, const Request& request);

private:
    bool fitScaleSpace(const Size& regionSize);
    bool setImage(const Image& image, const Rectangle& region, const Mask* mask);
    std::list<Feature> detectBlobFeatures(double& threshold, const Mask* mask,
                                          const Request& request);
    std::list<Feature> describe(const std::vector<ScaleSpace::CandidateStruct>& candidates,
                                const Mask* mask, const Request& request);

    Image _converted;
    IntegralImage _grey;
    IntegralImage _excluded;
    ScaleSpace _scaleSpace;
    /// What the scale space is made for; nothing after a failure to make it.
    std::optional<Size> _regionSize = Size();
    unsigned int _nextId = 0;
};

}  // namespace quarnel::vision
