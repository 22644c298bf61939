/*
 * Finds blobs in a region of an image and describes them, strongest first. A call sizes the scale
 * space, builds integral images of the grey levels and of the masked-out pixels, computes the
 * response maps, and then searches these up to three times with a falling threshold. The maps and
 * images are members that the next call reuses, so calls on one object must not overlap.
 */
#include "core/src/vision/features/blobs/BlobDetector.h"

#include "libs/checks/Guarded.h"
#include "quarnel/vision/FeatureDetector.h"

namespace quarnel::vision {
namespace {

constexpr int kPasses = 3;
/// How far above the minimum the adaptation may aim when there is no maximum.
constexpr double kDefaultRange = 20;

}  // namespace

bool BlobDetector::detect(std::list<Feature>& features, const Image& image, const Rectangle& region,
                          const Mask* mask, double& threshold, const Request& request) {
    return checks::guarded([&] {
        const Rectangle clipped = region.intersection(planes::bounds(image));
        if (!fitScaleSpace(clipped.getSize()) || !setImage(image, clipped, mask)) return false;
        _scaleSpace.calculateHessianResponseMaps(clipped, _grey, mask ? &_excluded : nullptr);

        double adapted = threshold;
        std::list<Feature> found = detectBlobFeatures(adapted, mask, request);
        if (found.size() < request.minimum) return false;
        // The outputs are written only once enough blobs are found. Without a minimum, a full list
        // may still have raised `adapted`, but the caller's threshold stays.
        if (request.minimum != 0) threshold = adapted;
        features = std::move(found);
        return true;
    });
}

bool BlobDetector::fitScaleSpace(const Size& regionSize) {
    if (_regionSize == regionSize) return true;
    // Forgotten before the attempt, because initialize() clears its octaves first: if it throws,
    // the old size must not pass for ready.
    _regionSize.reset();
    if (_scaleSpace.initialize(regionSize)) _regionSize = regionSize;
    return _regionSize.has_value();
}

bool BlobDetector::setImage(const Image& image, const Rectangle& region, const Mask* mask) {
    if (mask) {
        const bool isGrey = mask->getImage().getColorSpace() == Image::GREYSCALE;
        if (!isGrey || mask->getSize() != image.getSize()) return false;
        // Counts excluded pixels, so a box sum above 0 means that the box touches at least one.
        _excluded.build(mask->getImage(), region, [](unsigned char byte) { return byte < 128; });
    }
    const bool convert = image.getColorSpace() != Image::GREYSCALE;
    if (convert && !image.toGreyscale(_converted, FeatureDetector::GRAYSCALE_COEFFICIENTS)) {
        return false;
    }
    _grey.build(convert ? _converted : image, region, [](unsigned char byte) { return byte; });
    return true;
}

std::list<Feature> BlobDetector::detectBlobFeatures(double& threshold, const Mask* mask,
                                                    const Request& request) {
    const double upper = request.maximum != 0 ? request.maximum : request.minimum + kDefaultRange;
    const double target = (request.minimum + upper) / 2;
    // Not reset between passes, so ids are unique within a call but may start above 0 and have
    // gaps.
    _nextId = 0;
    for (int pass = 1;; ++pass) {
        const auto lowerThreshold = [&](std::size_t found) {
            if (found >= request.minimum || pass == kPasses) return false;
            // The added ones keep the factor above 0 when nothing is found. With a minimum of 10
            // and no maximum the target is 20, so 4 finds scale the threshold by 5/21.
            threshold *= (found + 1) / (target + 1);
            return true;
        };
        const auto candidates = _scaleSpace.findMaxima(threshold);
        // describe() can only drop candidates, so with too few of them the descriptors are not
        // worth computing.
        if (lowerThreshold(candidates.size())) continue;
        std::list<Feature> blobs = describe(candidates, mask, request);
        if (lowerThreshold(blobs.size())) continue;
        // Candidates come in falling order of value, so the last blob is the weakest one kept.
        if (!blobs.empty() && blobs.size() == request.maximum) threshold = blobs.back().getValue();
        return blobs;
    }
}

std::list<Feature> BlobDetector::describe(
    const std::vector<ScaleSpace::CandidateStruct>& candidates, const Mask* mask,
    const Request& request) {
    std::list<Feature> blobs;
    for (const ScaleSpace::CandidateStruct& candidate : candidates) {
        std::optional<Feature> blob = _scaleSpace.refine(candidate, _grey);
        if (!blob) continue;
        blob->setID(_nextId++);
        if (!calculateDescriptor(*blob, _grey, mask, request.descriptor)) continue;
        blobs.push_back(std::move(*blob));
        // A maximum of 0 never matches, as the list holds at least one blob by now, and so means
        // no limit.
        if (blobs.size() == request.maximum) break;
    }
    return blobs;
}

}  // namespace quarnel::vision
