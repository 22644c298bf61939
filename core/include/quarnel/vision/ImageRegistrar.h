#pragma once

#include <list>
#include <memory>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Feature.h"
#include "quarnel/image/Homography.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision {

/// Finds the transform from a current image to a reference image by matching blobs. For one
/// thread at a time, except for `abort`.
///
/// Every smallest subset of the best matches gives a transform, and the one with the least mean
/// error wins. Errors are in pixels. A displacement is how far the reference's features are
/// expected to have moved. Both images need one colour space and origin, and a mask has the size
/// of its image.
///
/// Images are registered only where most matches agree with the transform to a 50th of the region's
/// height, and two more than determine it, or all where fewer may be fitted. The transform is then
/// fitted to every match near it, also beyond the most; where those leave it uncertain by 1% of
/// that height anywhere in the region, there is none.
class QUARNEL_API ImageRegistrar {
public:
    /// The values are the numbers of matches that determine each transform.
    enum TransformTypeEnum : unsigned int { SIMILARITY = 2, AFFINE = 3, PROJECTIVE = 4 };

    ImageRegistrar();
    ~ImageRegistrar();

    /// Restores all defaults, and forgets the reference and any abort.
    bool initialize();
    bool isInitialized() const;
    bool isReferenceSet() const;

    /// The most matches that are fitted: 25. The time grows with its power of the transform type.
    void setNumberOfMatchingFeatures(unsigned int count);
    /// In the reference image. Unless set, a 25th of the region's height.
    void setMinimumDistanceBetweenMatches(unsigned int pixels);
    /// Around a feature's expected position; 0 for no limit. Unless set, a quarter of the region's
    /// height.
    void setSearchRadius(unsigned int pixels);
    /// Needed for turns of more than about 15 degrees. Off by default.
    void setUseFeatureOrientation(bool enabled);
    /// For `FeatureDetector::detectBlobs`: 0.0002, adapted to give 100 to 300 blobs.
    void setFeatureThreshold(double threshold, bool adapt);
    /// Limits for `SIMILARITY`: 0.8 radians, a scale within 0.5 of 1, half the region's width. The
    /// translation is that of the middle of the matches. After either `setConstraints` no limit
    /// follows the region's size any longer.
    void setConstraints(double maximumRotation, double maximumScaleChange,
                        double maximumTranslation);
    /// Limits for each element of any transform.
    void setConstraints(const Homography& upper, const Homography& lower);

    bool setReference(const Image& image, const Rectangle& region, const Mask& mask);
    bool setReference(const Image& image, const Rectangle& region);
    bool setReference(const Image& image);

    /// Replaces both lists by the matches, element for element. `displacement` is read and written.
    bool registerFeatures(Homography& transform, double& medianError, Point<double>& displacement,
                          std::list<Feature>& reference, std::list<Feature>& current,
                          TransformTypeEnum type);
    bool registerFeatures(Homography& transform, std::list<Feature>& reference,
                          std::list<Feature>& current, TransformTypeEnum type);

    /// On success `current` becomes the reference. `displacement` is read and written.
    bool registerImages(Homography& transform, double& medianError, Point<double>& displacement,
                        const Image& reference, const Rectangle& referenceRegion,
                        const Mask& referenceMask, const Image& current,
                        const Rectangle& currentRegion, const Mask& currentMask,
                        TransformTypeEnum type);
    bool registerImages(Homography& transform, const Image& reference,
                        const Rectangle& referenceRegion, const Image& current,
                        const Rectangle& currentRegion, TransformTypeEnum type);
    bool registerImages(Homography& transform, const Image& reference, const Image& current,
                        TransformTypeEnum type);

    /// Registers against the stored reference, expecting the last displacement again; a failure is
    /// retried with twice the search radius. On success `image` becomes the reference.
    bool registerImage(Homography& transform, double& medianError, Point<double>& displacement,
                       const Image& image, const Rectangle& region, const Mask& mask,
                       TransformTypeEnum type);
    bool registerImage(Homography& transform, const Image& image, const Rectangle& region,
                       TransformTypeEnum type);
    bool registerImage(Homography& transform, const Image& image, TransformTypeEnum type);

    /// Makes a running registration fail; from any thread. If it was already matching or fitting,
    /// `registerImage` fails from then on until `initialize`.
    void abort();

private:
    struct State;
    const std::unique_ptr<State> _state;
};

}  // namespace quarnel::vision
