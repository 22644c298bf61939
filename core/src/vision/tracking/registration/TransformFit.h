#pragma once

#include <functional>
#include <optional>

#include "core/src/vision/tracking/registration/Matching.h"
#include "quarnel/vision/ImageRegistrar.h"

namespace quarnel::vision {

/// What a transform must keep to.
struct Constraints {
    /// The defaults for a region.
    explicit Constraints(const Size& size);

    // For similarities. The translation is that of the middle of the matches.
    double maximumRotation = 0.8;
    double maximumScaleChange = 0.5;
    double maximumTranslation;
    // For every element but the last: of any transform if the caller has set them, and otherwise of
    // affine and projective ones about the middle of the matches.
    Homography lower;
    Homography upper;
    bool elementsSet = false;
};

/// What two images have of them registered.
struct Regions {
    Rectangle reference;
    Rectangle current;
    std::vector<Match> matches;  ///< All there are, also close together.
};

struct Fit {
    Homography transform;  ///< From current to reference positions.
    double medianError = 0;
    std::vector<double> errors;  ///< Of all matches, ascending.
};

/// Of the transforms that the smallest subsets of the matches determine, the first with the least
/// mean error. Nothing if none keeps to the constraints, or once `shouldStop` is true.
///
/// With `regions`, it is then fitted to all of their matches that agree with it. Where those are
/// too few or too close together to tell it all over the region, there is none.
std::optional<Fit> fitTransform(const std::vector<Match>& matches,
                                ImageRegistrar::TransformTypeEnum type,
                                const Constraints& constraints,
                                const std::optional<Regions>& regions,
                                const std::function<bool()>& shouldStop);

}  // namespace quarnel::vision
