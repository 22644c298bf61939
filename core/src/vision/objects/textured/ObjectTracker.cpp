// What the object tracker does once for each frame.

#include "quarnel/vision/ObjectTracker.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "core/src/vision/objects/Plane.h"
#include "core/src/vision/objects/textured/FrameDifference.h"
#include "libs/checks/Guarded.h"
#include "libs/parallel/OnThisThread.h"

namespace quarnel::vision {

using namespace objects;

namespace {

// Each frame is handled in two stages. Work shared by all objects comes first: the frame is
// converted, the features are followed, and the optional difference picture and the blobs are made
// for a region around the objects. Only then is each ready object updated and tracked on its own.
// Two buffers take turns as current and previous frame, and `_current` changes sides only once the
// new frame has been taken in. Nothing is tracked until `initialize` has succeeded.
constexpr unsigned int kFewestBlobsKept = 5;
constexpr unsigned int kMostBlobsKept = 1000;

/// The thresholds of edges are for squared gradients of grey levels. From black to white there are
/// 255 of these, and 219 steps of a video's luma.
constexpr double kLumaPerGrey = 219.0 / 255;

bool isReady(const TexturedObject* object) {
    return object && object->isInitialized();
}

// An empty `region` means that nothing was added yet, so the first rectangle is taken as it is and
// not joined with a default one.
void extend(std::optional<Rectangle>& region, const Rectangle& other) {
    region = region ? region->union_(other) : other;
}

}  // namespace

bool ObjectTracker::initialize(const Image& firstFrame, bool differenceMode,
                               bool registrationMode) {
    // Since this clears `_initialized`, a failure below leaves a tracker that refuses to track.
    reset();
    _differenceMode = differenceMode;
    _registrationMode = registrationMode;
    // The order matters: the first frame must be converted before the feature tracker starts from
    // it.
    if ((registrationMode && !_registrar.initialize()) || !_featureDetector.initialize() ||
        !firstFrame.convert(_frames[_current], Image::YUV420) ||
        !_featureTracker.initialize(currentFrame(), FEATURE_TRACKER_MAXIMUM_ITERATIONS,
                                    FEATURE_TRACKER_MINIMUM_DISPLACEMENT, CORNER_TRACKER_RESIDUE,
                                    FEATURE_TRACKER_LEVELS)) {
        return false;
    }
    // The difference is a grey picture.
    const double share = differenceMode ? 1 : kLumaPerGrey * kLumaPerGrey;
    // Squared gradients need the squared ratio: (219 / 255)² is about 0.74, so luma thresholds are
    // about a quarter lower.
    _edgeDetector.setThresholds(share * EDGE_LOW_THRESHOLD, share * EDGE_HIGH_THRESHOLD);
    _edgeDetector.setSigma(EDGE_DETECTOR_SIGMA);
    _edgeDetector.setMinimumEdgeLength(MINIMUM_EDGE_LENGTH);
    _blobThreshold = INITIAL_BLOB_THRESHOLD;
    _blobThresholdAdapted = false;
    _maximumDescriptorDifference = BLOB_DESCRIPTOR_DIFFERENCE;
    _maximumTrackerResidue = CORNER_TRACKER_RESIDUE;
    _initialized = true;
    return true;
}

void ObjectTracker::reset() {
    _initialized = false;
    _blobs.clear();
    _featureTracker.reset();
}

bool ObjectTracker::track(TexturedObject& object, const Image& frame, unsigned int framesSkipped) {
    return checks::guarded([&] { return track(std::list{&object}, frame, framesSkipped); });
}

bool ObjectTracker::track(const std::list<TexturedObject*>& objects, const Image& frame,
                          unsigned int framesSkipped) {
    // One count in the list serves all objects, because the last count read stays in force.
    return checks::guarded([&] { return track(objects, frame, std::list{framesSkipped}); });
}

bool ObjectTracker::track(const std::list<TexturedObject*>& objects, const Image& frame,
                          std::list<unsigned int> framesSkipped) {
    return _initialized && !objects.empty() && checks::guarded([&] {
               if (!update(objects, frame)) return false;
               unsigned int skipped = 0;
               for (TexturedObject* object : objects) {
                   // A count is used up even for an object that is then passed over, which keeps
                   // both lists in step. For three objects, counts {2, 0} give 2, 0 and 0; an
                   // empty list gives 0 to all.
                   if (!framesSkipped.empty()) {
                       skipped = framesSkipped.front();
                       framesSkipped.pop_front();
                   }
                   if (!isReady(object)) continue;
                   object->updateState(skipped);
                   if (object->_hypothesis) object->_hypothesis->updateState(skipped);
                   track(*object);
               }
               // One null or uninitialised entry makes the result false, although the others were
               // tracked.
               return std::ranges::all_of(objects, isReady);
           });
}

bool ObjectTracker::update(const std::list<TexturedObject*>& objects, const Image& frame) {
    std::optional<Rectangle> ofObjects;
    std::optional<Rectangle> withHypotheses;
    for (const TexturedObject* object : objects) {
        if (!isReady(object)) continue;
        // This must come before the buffers change sides, as `getROI` clips to the size of the
        // frame that is still current.
        extend(ofObjects, getROI(*object));
        extend(withHypotheses, *ofObjects);
        // Hypotheses widen only the region for blobs, not the one for features and the difference.
        if (object->_hypothesis) extend(withHypotheses, getROI(*object->_hypothesis));
    }
    const Rectangle region = ofObjects.value_or(Rectangle());

    Image& converted = _frames[1 - _current];
    if (!frame.convert(converted, Image::YUV420)) return false;
    bool updated = false;
    parallel::onThisThread([&] { updated = _featureTracker.update(converted, region); });
    if (!updated) return false;
    // Had anything failed before this, the old frame would still be the current one. From here on,
    // `1 - _current` is the previous frame, which `updateDifference` relies on.
    _current = 1 - _current;
    if (_differenceMode) updateDifference(region);
    detectBlobs(frame, withHypotheses.value_or(Rectangle()));
    return true;
}

Rectangle ObjectTracker::getROI(const TexturedObject& object) const {
    const Rectangle& region = object._region;
    const double width = region.getWidth();
    const double height = region.getHeight();
    const double growth = std::max(
        ROI_SEARCH_EXTENSION_COEFFICIENT * (object._searchingCount + 1.0), ROI_EXTENSION_MINIMUM);
    // A tracked object is sought as far as it last moved, any other in shares of its own size that
    // grow with `_searchingCount`.
    const Vector reach = object.isTracked() ? object._motionVector : Vector(width, height) * growth;

    // The margin goes on both sides, whatever the sign of the motion. With start 10, length 40,
    // margin 20 and limit 100, the span is 0 to 70.
    const auto span = [&](double start, double length, double wanted, double limit) {
        const double least = std::min(width, height) * ROI_EXTENSION_MINIMUM;
        const int margin = toPixel(std::max(std::abs(wanted), least));
        return std::pair<int, int>(std::clamp(start - margin, 0.0, limit),
                                   std::clamp(start + length + margin, 0.0, limit));
    };
    const auto [left, right] = span(region.getX(), width, reach.getX(), currentFrame().getWidth());
    const auto [top, bottom] =
        span(region.getY(), height, reach.getY(), currentFrame().getHeight());
    return {left, top, Size(right - left, bottom - top)};
}

void ObjectTracker::updateDifference(const Rectangle& region) {
    Homography toPrevious;
    // Without a reference, or if registration fails, the frames are subtracted unshifted and this
    // frame becomes the reference.
    if (_registrationMode &&
        !(_registrar.isReferenceSet() &&
          _registrar.registerImage(toPrevious, currentFrame(), ImageRegistrar::SIMILARITY))) {
        toPrevious.setToIdentity();
        _registrar.setReference(currentFrame());
    }
    _hasDifference =
        subtractImages(_difference, currentFrame(), _frames[1 - _current], region, toPrevious);
}

void ObjectTracker::detectBlobs(const Image& frame, const Rectangle& region) {
    const auto area = truncateTo<unsigned int>(areaOf(region));
    // Adding 1 keeps the quotient from asking for no blobs in a tiny or empty region.
    const unsigned int minimum =
        std::min(area / MINIMUM_BLOB_FEATURES_DIVISOR + 1, MAXIMUM_INITIAL_BLOB_FEATURES);
    // A quotient of 2 is raised to 5, and one of 3000 is cut to 1000.
    const unsigned int maximum =
        std::clamp(area / MAXIMUM_BLOB_FEATURES_DIVISOR, kFewestBlobsKept, kMostBlobsKept);
    double threshold = _blobThreshold;
    _blobs.clear();
    _featureDetector.detectBlobs(_blobs, frame, region, threshold, minimum, maximum,
                                 /*orientation=*/false, /*extended=*/false, /*halfScale=*/true,
                                 /*normalise=*/true);
    // Only the first detection after `initialize` passes its threshold on. Later ones start from
    // that value, and what they make of their copy is dropped.
    if (!_blobThresholdAdapted) _blobThreshold = threshold;
    _blobThresholdAdapted = true;
}

}  // namespace quarnel::vision
