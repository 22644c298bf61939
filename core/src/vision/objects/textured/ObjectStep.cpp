// How the object tracker finds one object in the current frame.

#include <algorithm>

#include "core/src/vision/objects/textured/Contour.h"
#include "core/src/vision/objects/textured/GeometryMatch.h"
#include "quarnel/vision/ObjectTracker.h"

namespace quarnel::vision {

using namespace objects;

namespace {

/// Both are squared distances in pixels.
constexpr double kUnlimitedGate = 1e7;
constexpr double kCornerCrowding = 22.5;
/// A hypothesis needs blobs that were matched this often each, and this often together.
constexpr double kProvenMatches = 5;
constexpr double kProvenMatchesInAll = 10;
/// The outline's average area follows about 30 frames.
constexpr double kAreaGain = 1.0 / 30;

bool looksAlike(const Feature& remembered, const Feature& blob) {
    const double ratio = remembered.getScale() / blob.getScale();
    return remembered.getContrastSign() == blob.getContrastSign() && ratio > 0.8 && ratio < 1.25;
}

void addCandidate(TexturePoint& point, const Feature& feature, TexturePoint::StatusEnum kind,
                  double error, double likeness) {
    const auto place = std::ranges::upper_bound(point.candidates, error, {}, &TexturePoint::error);
    TexturePoint& candidate = *point.candidates.emplace(place);
    candidate.feature = feature;
    candidate.status = kind;
    candidate.error = error;
    candidate.weight = point.weight * likeness;
}

void markByCandidates(TexturePoint& point) {
    if (point.candidates.empty()) {
        point.status = TexturePoint::UNMATCHED;
        return;
    }
    if (point.status != TexturePoint::SUSPECT) point.status = TexturePoint::MATCHED;
    point.matchedFeature = point.candidates.front().feature;
}

/// Removes the corners that have left the object or run into an earlier one, and gives the rest.
std::list<Feature> weedCorners(std::list<TexturePoint>& corners, const Rectangle& region) {
    constexpr double kMargin = ObjectTracker::STRAY_CORNERS_ROI_EXTENSION;
    const Rectangle window(toPixel(region.getX() - kMargin * region.getWidth()),
                           toPixel(region.getY() - kMargin * region.getHeight()),
                           Size(toPixel((1 + 2 * kMargin) * region.getWidth()),
                                toPixel((1 + 2 * kMargin) * region.getHeight())));
    std::list<Feature> kept;
    for (auto corner = corners.begin(); corner != corners.end();) {
        const Vector position = corner->feature.getPosition();
        const auto crowds = [&](const Feature& other) {
            return squaredDistance(other.getPosition(), position) < kCornerCrowding;
        };
        if (window.contains(Point<int>(toPixel(position.getX()), toPixel(position.getY()))) &&
            std::ranges::none_of(kept, crowds)) {
            kept.push_back(corner++->feature);
        } else {
            corner = corners.erase(corner);
        }
    }
    return kept;
}

}  // namespace

void ObjectTracker::track(TexturedObject& object) {
    const Vector previousPosition = object._position;
    if (object._textureInitialized) locate(object);
    followHypothesis(object);
    const Vector located = object._position;

    Edges edges;
    if (!_differenceMode || _hasDifference) {
        _edgeDetector.detect(edges, _differenceMode ? _difference : currentFrame(), object._region,
                             /*minorEdges=*/false);
    }
    const Vector motion = object.isTracked() ? object._motionVector : Vector();
    if (const auto contour = getContour(edges, object._region, motion)) {
        const bool isValid = correctByContour(object, *contour, previousPosition);
        const double fraction = isValid ? FEATURE_FRACTION_WITHIN_CONTOUR : 0.5;
        setPointStatuses(object, *contour, fraction);
        learn(object, *contour, fraction, located);
    } else if (!object._textureInitialized) {
        learnManualCornersAlone(object);
        object.adjustPosition(located);
    }
}

void ObjectTracker::locate(TexturedObject& object) {
    matchBlobs(object);
    trackCorners(object);
    object.determineNewPosition();
}

void ObjectTracker::matchBlobs(TexturedObject& object) const {
    const double reach = std::min(object._region.getWidth(), object._region.getHeight()) / 3.0;
    const double gate = object.isTracked() ? reach * reach : kUnlimitedGate;
    for (TexturePoint& point : object._blobPoints) {
        point.candidates.clear();
        const Vector expected = object._position + object._motionVector + point.offset;
        for (const Feature& blob : _blobs) {
            const double distance = squaredDistance(blob.getPosition(), expected);
            if (distance > gate || !looksAlike(point.feature, blob)) continue;
            const double error = point.feature.getDescriptorDifference(blob);
            if (!(error <= _maximumDescriptorDifference)) continue;
            const double likeness = object._status == TexturedObject::HYPOTHESIS
                                        ? 1.5 - error / _maximumDescriptorDifference
                                        : std::clamp(100 / distance, 0.05, 1.0);
            addCandidate(point, blob, TexturePoint::MATCHED, error, likeness);
        }
        markByCandidates(point);
    }
}

void ObjectTracker::trackCorners(TexturedObject& object) {
    std::list<Feature> features = weedCorners(object._cornerPoints, object._region);
    std::list<double> distances;
    _featureTracker.setMaximumResidue(_maximumTrackerResidue);
    _featureTracker.track(features, distances);
    distances.resize(features.size(), -1);

    auto feature = features.begin();
    auto distance = distances.begin();
    for (TexturePoint& point : object._cornerPoints) {
        point.candidates.clear();
        // A negative distance means that the feature was lost on the way back.
        if (feature->isTracked() && *distance >= 0 && *distance <= CORNER_FB_ERROR) {
            const double residue = feature->getResidue();
            addCandidate(
                point, *feature, TexturePoint::TRACKED_CORNER, residue,
                std::min(CORNER_FEATURE_WEIGHT,
                         _maximumTrackerResidue / (CORNER_RESIDUE_WEIGHT_DIVISOR * residue)));
        }
        markByCandidates(point);
        ++feature;
        ++distance;
    }
    object._cornerPoints.remove_if([](const auto& point) { return point.candidates.empty(); });
}

void ObjectTracker::followHypothesis(TexturedObject& object) {
    const unsigned int patience = object.getNumberOcclusionDetectionFrames();
    if (!object._hypothesis) {
        if (object._status == TexturedObject::SEARCHING && patience != 0) forkHypothesis(object);
        return;
    }
    locate(*object._hypothesis);
    if (object._hypothesis->isTracked()) {
        const std::unique_ptr<TexturedObject> found(object._hypothesis.release());
        object = *found;
    } else if (object.isTracked() && object._hypothesis->_searchingCount >= patience) {
        object._hypothesis.reset();
    }
}

void ObjectTracker::forkHypothesis(TexturedObject& object) {
    double matches = 0;
    for (const TexturePoint& point : object._blobPoints) {
        if (point.matchCount >= kProvenMatches) matches += point.matchCount;
    }
    if (object._blobPoints.size() < 2 || matches < kProvenMatchesInAll) return;
    object._hypothesis.reset(new TexturedObject(object));
    object._hypothesis->_status = TexturedObject::HYPOTHESIS;
    object._hypothesis->_cornerPoints.clear();
}

/// Draws the object towards the outline's centroid. True if the outline has about its usual area.
bool ObjectTracker::correctByContour(TexturedObject& object, const Contour& contour,
                                     const Vector& previousPosition) {
    double& usualArea = object._averageContourArea;
    const bool isValid = std::max(contour.area / usualArea, usualArea / contour.area) <
                         VALID_CONTOUR_AREA_ALLOWED_RATIO;
    if (object.isTracked() && contour.area > MINIMUM_VALID_CONTOUR_AREA) {
        usualArea += kAreaGain * (contour.area - usualArea);
    }

    const double setting = object.getContourCentroidWeight();
    const double pull =
        std::min(1.0, (isValid ? 1 : INVALID_CONTOUR_WEIGHT) * CONTOUR_CENTROID_WEIGHT *
                          (object.isTracked() ? 1 : UNTRACKED_CONTOUR_WEIGHT) *
                          (setting >= 1 ? 5 : 2 * setting));
    const Vector base = object.isTracked() || isValid ? object._position : previousPosition;
    object.adjustPosition(contour.centroid * pull + base * (1 - pull));
    return isValid;
}

}  // namespace quarnel::vision
