/*
 * Offers blob and corner detection through overloads that differ in how the searched area is
 * given. Those without a region pass on the bounds of the image or of the pyramid's base level,
 * and those with a region hand over to a detector in the workspace, with a null mask where the
 * caller gave none. `initialize` creates that workspace and has to succeed before features can be
 * detected. The corner thresholds are calculated without it.
 */
#include "quarnel/vision/FeatureDetector.h"

#include "core/src/image/Planes.h"
#include "core/src/vision/features/blobs/BlobDetector.h"
#include "core/src/vision/features/corners/CornerDetector.h"
#include "core/src/vision/features/corners/GradientField.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {

// Keeps one detector of each kind, which successive calls on the same `FeatureDetector` share.
struct FeatureDetector::Workspace {
    BlobDetector blobs;
    CornerDetector corners;
};

FeatureDetector::FeatureDetector() = default;
// Defaulted here because `Workspace` is a complete type at this point, which deleting one through
// a `unique_ptr` requires.
FeatureDetector::~FeatureDetector() = default;

bool FeatureDetector::initialize() {
    return checks::guarded([&] {
        // A repeated call keeps the existing workspace and its detectors.
        if (!_workspace) _workspace = std::make_unique<Workspace>();
        return true;
    });
}

bool FeatureDetector::detectBlobs(std::list<Feature>& features, const Image& image,
                                  double threshold, bool orientation, bool extended, bool halfScale,
                                  bool normalise) {
    // The overload with a region takes `threshold` by reference. Here that is this method's own
    // copy, so the caller's value stays as it was whatever the detection writes to it.
    return detectBlobs(features, image, planes::bounds(image), threshold, 0, 0, orientation,
                       extended, halfScale, normalise);
}

bool FeatureDetector::detectBlobs(std::list<Feature>& features, const Image& image,
                                  const Rectangle& region, double& threshold, unsigned int minimum,
                                  unsigned int maximum, bool orientation, bool extended,
                                  bool halfScale, bool normalise) {
    // Without a workspace the result is false, and neither `features` nor `threshold` is touched.
    // The braces fill the settings by position, and the last four are all `bool`, so two of them
    // swapped would still compile.
    return _workspace && _workspace->blobs.detect(
                             features, image, region, nullptr, threshold,
                             {minimum, maximum, {orientation, extended, halfScale, normalise}});
}

bool FeatureDetector::detectBlobs(std::list<Feature>& features, const Image& image,
                                  const Rectangle& region, const Mask& mask, double& threshold,
                                  unsigned int minimum, unsigned int maximum, bool orientation,
                                  bool extended, bool halfScale, bool normalise) {
    // The mask goes by address, as null is what tells the detector that there is none.
    return _workspace && _workspace->blobs.detect(
                             features, image, region, &mask, threshold,
                             {minimum, maximum, {orientation, extended, halfScale, normalise}});
}

double FeatureDetector::calculateCornerThreshold(const Image& image, double percent) const {
    return calculateCornerThreshold(image, planes::bounds(image), percent);
}

double FeatureDetector::calculateCornerThreshold(const Image& image, const Rectangle& region,
                                                 double percent) const {
    // Reads no member, so a threshold can be calculated before `initialize`, and then be passed to
    // `detectCorners`.
    return gradientEnergyPercentile(image, region, nullptr, percent);
}

double FeatureDetector::calculateCornerThreshold(const Image& image, const Rectangle& region,
                                                 const Mask& mask, double percent) const {
    return gradientEnergyPercentile(image, region, &mask, percent);
}

bool FeatureDetector::detectCorners(std::list<Feature>& features, const Image& image,
                                    const Size& window, unsigned int count, double minimumDistance,
                                    double threshold, bool adaptive) {
    // The region comes before the window in the longer overload. `window` is a `Size` and is
    // passed on unchanged, not limited to the image here.
    return detectCorners(features, image, planes::bounds(image), window, count, minimumDistance,
                         threshold, adaptive);
}

bool FeatureDetector::detectCorners(std::list<Feature>& features, const Image& image,
                                    const Rectangle& region, const Size& window, unsigned int count,
                                    double minimumDistance, double threshold, bool adaptive) {
    return _workspace &&
           _workspace->corners.detect(features, image, region, nullptr,
                                      {window, count, minimumDistance, threshold, adaptive});
}

bool FeatureDetector::detectCorners(std::list<Feature>& features, const Image& image,
                                    const Rectangle& region, const Mask& mask, const Size& window,
                                    unsigned int count, double minimumDistance, double threshold,
                                    bool adaptive) {
    return _workspace &&
           _workspace->corners.detect(features, image, region, &mask,
                                      {window, count, minimumDistance, threshold, adaptive});
}

bool FeatureDetector::detectCorners(std::list<Feature>& features, const ImagePyramid& pyramid,
                                    const Size& window, unsigned int count, double minimumDistance,
                                    double threshold, bool adaptive, bool haarDescriptor) {
    const Image* base = nullptr;
    // `base` is set by `getImage`, so the order of the operands matters: it is dereferenced only
    // once the call has succeeded. The region is thus in the pixels of level 0.
    return pyramid.getImage(base, 0) &&
           detectCorners(features, pyramid, planes::bounds(*base), window, count, minimumDistance,
                         threshold, adaptive, haarDescriptor);
}

bool FeatureDetector::detectCorners(std::list<Feature>& features, const ImagePyramid& pyramid,
                                    const Rectangle& region, const Size& window, unsigned int count,
                                    double minimumDistance, double threshold, bool adaptive,
                                    bool haarDescriptor) {
    // A pyramid without levels holds nothing to search, so `features` stays as it was and the
    // detector is not called.
    if (pyramid.getNumberOfLevels() == 0) return true;
    return _workspace && _workspace->corners.detect(
                             features, pyramid, region, nullptr,
                             {window, count, minimumDistance, threshold, adaptive}, haarDescriptor);
}

bool FeatureDetector::detectCorners(std::list<Feature>& features, const ImagePyramid& pyramid,
                                    const Rectangle& region, const Mask& mask, const Size& window,
                                    unsigned int count, double minimumDistance, double threshold,
                                    bool adaptive, bool haarDescriptor) {
    // The number of levels is tested before the call, so the detector does not get an empty
    // pyramid together with a mask.
    return _workspace && pyramid.getNumberOfLevels() > 0 &&
           _workspace->corners.detect(features, pyramid, region, &mask,
                                      {window, count, minimumDistance, threshold, adaptive},
                                      haarDescriptor);
}

}  // namespace quarnel::vision
