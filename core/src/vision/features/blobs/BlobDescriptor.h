#pragma once

#include "core/src/vision/features/blobs/IntegralImage.h"
#include "quarnel/image/Feature.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision {

/// See `FeatureDetector::detectBlobs`.
struct DescriptorOptions {
    bool orientation;
    bool extended;
    bool halfScale;
    bool normalise;
};

/// Sets a blob's orientation and descriptor from its position and scale. False, with nothing set,
/// if a sample falls on a false pixel of the mask, which may be null.
bool calculateDescriptor(Feature& blob, const IntegralImage& grey, const Mask* mask,
                         const DescriptorOptions& options);

}  // namespace quarnel::vision
