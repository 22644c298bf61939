// How the object tracker finds one object in the current frame.

#include <algorithm>

#include "core/src/vision/objects/textured/Contour.h"
#include "core/src/vision/objects/textured/View.h"
#include "quarnel/vision/ObjectTracker.h"

namespace quarnel::vision {

using namespace objects;

namespace {

/// A hypothesis needs blobs that were matched this often each, and this often together.
constexpr double kProvenMatches = 5;
constexpr double kProvenMatchesInAll = 10;
/// The outline's average area follows about 30 frames.
constexpr double kAreaGain = 1.0 / 30;

}  // namespace

// The order matters: the points place the object, a hypothesis may replace it, the outline
// corrects it, and only then are new points learnt. An object without a texture skips the search
// and gets its first points from `learn`.
void ObjectTracker::track(TexturedObject& object) {
    const Vector previousPosition = object._position;
    if (object._textureInitialized) locate(object);
    followHypothesis(object);
    // Kept from before the outline's correction, because `learn` measures new offsets from here.
    const Vector located = object._position;

    Edges edges;
    // In difference mode without a difference yet, the edges stay empty.
    if (!_differenceMode || _hasDifference) {
        _edgeDetector.detect(edges, _differenceMode ? _difference : currentFrame(), object._region,
                             /*minorEdges=*/false);
    }
    const Vector motion = object.isTracked() ? object._motionVector : Vector();
    const auto contour = getContour(edges, object._region, motion);
    double fraction = 0.5;
    if (contour) {
        if (correctByContour(object, *contour, previousPosition)) {
            fraction = FEATURE_FRACTION_WITHIN_CONTOUR;
        }
        setPointStatuses(object, *contour, fraction);
    }
    // Haze or darkness may leave corners, but no outline.
    learn(object, contour.value_or(Contour()), fraction, located);
    // Comes after learning, so that corners added in this frame get their descriptors from it too.
    for (TexturePoint& corner : object._cornerPoints) {
        if (corner.feature.getDescriptor().empty()) {
            describe(corner.feature, currentFrame(), object._angle);
        }
    }
}

// Serves objects and hypotheses alike. Blobs and corners must be matched before the position is
// determined from them, and the same ground placement goes into the prediction and the decision.
void ObjectTracker::locate(TexturedObject& object) {
    const Placement ground = followGround(object);
    object.predict(ground);
    matchBlobs(object);
    trackCorners(object);
    object.determineNewPosition(ground);
}

void ObjectTracker::followHypothesis(TexturedObject& object) {
    const unsigned int patience = object.getNumberOcclusionDetectionFrames();
    if (!object._hypothesis) {
        // A patience of 0 turns hypotheses off.
        if (object._status == TexturedObject::SEARCHING && patience != 0) forkHypothesis(object);
        return;
    }
    locate(*object._hypothesis);
    if (object._hypothesis->isTracked()) {
        // Released first, because the assignment overwrites the object that owned the hypothesis,
        // while its source must outlive the copying.
        const std::unique_ptr<TexturedObject> found(object._hypothesis.release());
        object = *found;
    } else if (object.isTracked() && object._hypothesis->_searchingCount >= patience) {
        // Given up only once the object itself is tracked again and the hypothesis has searched
        // long enough. While the object is lost, it goes on.
        object._hypothesis.reset();
    }
}

void ObjectTracker::forkHypothesis(TexturedObject& object) {
    double matches = 0;
    for (const TexturePoint& point : object._blobPoints) {
        if (point.matchCount >= kProvenMatches) matches += point.matchCount;
    }
    // Blobs with 5 and 6 matches suffice; with 9 and 4 only the 9 count, which is too few.
    if (object._blobPoints.size() < 2 || matches < kProvenMatchesInAll) return;
    object._hypothesis.reset(new TexturedObject(object));
    object._hypothesis->_status = TexturedObject::HYPOTHESIS;
    object._hypothesis->_cornerPoints.clear();
}

/// Draws the object towards the outline's centroid. True if the outline has about its usual area.
bool ObjectTracker::correctByContour(TexturedObject& object, const Contour& contour,
                                     const Vector& previousPosition) {
    double& usualArea = object._averageContourArea;
    // Judged before the average takes in this outline, which would otherwise soften its own test.
    // Both quotients are needed to refuse outlines too large and too small.
    const bool isValid = std::max(contour.area / usualArea, usualArea / contour.area) <
                         VALID_CONTOUR_AREA_ALLOWED_RATIO;
    if (object.isTracked() && contour.area > MINIMUM_VALID_CONTOUR_AREA) {
        // With a usual area of 3000, an outline of 3300 raises it by 10.
        usualArea += kAreaGain * (contour.area - usualArea);
    }

    const double setting = object.getContourCentroidWeight();
    // A setting of 0 switches the pull off, 0.5 leaves the standard weight and 1 gives five times
    // that. The cap keeps the object from being drawn past the centroid.
    const double pull =
        std::min(1.0, (isValid ? 1 : INVALID_CONTOUR_WEIGHT) * CONTOUR_CENTROID_WEIGHT *
                          (object.isTracked() ? 1 : UNTRACKED_CONTOUR_WEIGHT) *
                          (setting >= 1 ? 5 : 2 * setting));
    if (pull == 0) return isValid;
    // If the object is not tracked and the outline is unusual too, the place found in this frame
    // is dropped for the one before.
    const Vector base = object.isTracked() || isValid ? object._position : previousPosition;
    // With a pull of 0.25, an object at 100 and a centroid at 120 give 105.
    object.adjustPosition(contour.centroid * pull + base * (1 - pull));
    return isValid;
}

}  // namespace quarnel::vision
