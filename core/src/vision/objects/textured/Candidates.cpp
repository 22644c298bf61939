// How the object tracker finds out where an object's points, and the ground, may be now.

#include <algorithm>

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/textured/View.h"
#include "quarnel/vision/ObjectTracker.h"

namespace quarnel::vision {

using namespace objects;

namespace {

/// Both are squared distances in pixels.
constexpr double kUnlimitedGate = 1e7;
constexpr double kCornerCrowding = 22.5;

/// How far the descriptors of a corner may differ where it was tracked to, and elsewhere.
constexpr double kTrackedDifference = 0.8;
constexpr double kRecognisedDifference = 0.75;
/// By which a candidate may be worse than the best.
constexpr double kAmbiguity = 0.15;
/// In pixels, as are all of these.
constexpr double kSamePlace = 0.5;
constexpr unsigned int kCornerWindow = 7;
constexpr unsigned int kGroundWindow = 15;

constexpr unsigned int kMostCornersSeen = 2000;
constexpr double kSeenSeparation = 3;
constexpr std::size_t kMostGroundCorners = 40;
constexpr std::size_t kFewestGroundCorners = 4;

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

/// Removes the corners that have left the object or run into an earlier one.
void weedCorners(std::list<TexturePoint>& corners, const Rectangle& region) {
    constexpr double kMargin = ObjectTracker::STRAY_CORNERS_ROI_EXTENSION;
    const Rectangle window(toPixel(region.getX() - kMargin * region.getWidth()),
                           toPixel(region.getY() - kMargin * region.getHeight()),
                           Size(toPixel((1 + 2 * kMargin) * region.getWidth()),
                                toPixel((1 + 2 * kMargin) * region.getHeight())));
    std::list<Vector> kept;
    for (auto corner = corners.begin(); corner != corners.end();) {
        const Vector position = corner->feature.getPosition();
        const auto crowds = [&](const Vector& other) {
            return squaredDistance(other, position) < kCornerCrowding;
        };
        if (window.contains(Point<int>(toPixel(position.getX()), toPixel(position.getY()))) &&
            std::ranges::none_of(kept, crowds)) {
            kept.push_back(position);
            ++corner;
        } else {
            corner = corners.erase(corner);
        }
    }
}

/// The box of ground that tells how the ground below an object moves.
Rectangle surroundingsOf(const Rectangle& region) {
    Rectangle surroundings = region;
    surroundings.grow(std::clamp(std::min(region.getWidth(), region.getHeight()) / 2, 24U, 60U));
    return surroundings;
}

}  // namespace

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

Placement ObjectTracker::followGround(const TexturedObject& object) {
    std::list<Feature> corners;
    _featureDetector.detectCorners(
        corners, previousFrame(),
        surroundingsOf(object._region).intersection(planes::bounds(previousFrame())),
        Size(CORNER_FEATURE_SIZE, CORNER_FEATURE_SIZE), 2.5 * kMostGroundCorners,
        FEATURE_SEPARATION, CORNER_FEATURE_THRESHOLD, /*adaptive=*/true);
    corners.remove_if(
        [&](const Feature& corner) { return object._region.contains(corner.getPosition()); });
    if (corners.size() > kMostGroundCorners) corners.resize(kMostGroundCorners);

    std::list<TexturePoint> ground;
    std::vector<TexturePoint*> points;
    for (const Feature& corner : corners) {
        TexturePoint& point = ground.emplace_back();
        point.feature = corner;
        point.offset = corner.getPosition() - object._position;
        point.matchCount = point.weight = 1;
        points.push_back(&point);
    }
    searchCorners(ground, object._groundMotion, kGroundWindow, 0);
    const GeometryMatch match = matchTranslation(points);
    if (match.pairs.size() >= kFewestGroundCorners) return match.placement;
    return {object._position + object._groundMotion};
}

void ObjectTracker::trackCorners(TexturedObject& object) {
    std::list<TexturePoint>& corners = object._cornerPoints;
    for (TexturePoint& corner : corners) corner.candidates.clear();
    if (object.isTracked()) {
        weedCorners(corners, object._region);
        searchCorners(corners, object._groundMotion + object._ownMotion, kCornerWindow,
                      object._angle);
        searchCorners(corners, object._groundMotion, kCornerWindow, object._angle);
    } else {
        recogniseCorners(object);
    }
    for (TexturePoint& corner : corners) {
        corner.candidates.remove_if([&](const TexturePoint& candidate) {
            return candidate.error > corner.candidates.front().error + kAmbiguity;
        });
        markByCandidates(corner);
    }
}

void ObjectTracker::searchCorners(std::list<TexturePoint>& corners, const Vector& start,
                                  unsigned int window, double angle) {
    std::list<Feature> found;
    for (const TexturePoint& corner : corners) {
        found.push_back(corner.feature);
        found.back().setSize(Size(window, window));
    }
    std::list<double> distances;
    _featureTracker.setMaximumResidue(_maximumTrackerResidue);
    _featureTracker.track(found, distances, start);
    distances.resize(found.size(), -1);

    auto distance = distances.begin();
    auto corner = corners.begin();
    for (Feature& feature : found) {
        TexturePoint& point = *corner++;
        const double wayBack = *distance++;
        const auto isThere = [&](const TexturePoint& other) {
            return squaredDistance(other.feature.getPosition(), feature.getPosition()) <
                   kSamePlace * kSamePlace;
        };
        // A negative distance means that the feature was lost on the way back.
        if (!feature.isTracked() || wayBack < 0 || wayBack > CORNER_FB_ERROR ||
            std::ranges::any_of(point.candidates, isThere)) {
            continue;
        }
        feature.setSize(point.feature.getSize());
        const std::vector<double>& look = point.feature.getDescriptor();
        const double difference = look.empty() ? 0 : settle(feature, look, currentFrame(), angle);
        if (difference > kTrackedDifference) continue;
        addCandidate(point, feature, TexturePoint::TRACKED_CORNER, difference,
                     std::min(CORNER_FEATURE_WEIGHT,
                              _maximumTrackerResidue /
                                  (CORNER_RESIDUE_WEIGHT_DIVISOR * feature.getResidue())));
    }
}

void ObjectTracker::recogniseCorners(TexturedObject& object) {
    if (object._cornerPoints.empty()) return;
    std::list<Feature> seen;
    _featureDetector.detectCorners(seen, currentFrame(), getROI(object),
                                   Size(CORNER_FEATURE_SIZE, CORNER_FEATURE_SIZE), kMostCornersSeen,
                                   kSeenSeparation, CORNER_FEATURE_THRESHOLD, /*adaptive=*/false);
    for (Feature& feature : seen) describe(feature, currentFrame(), object._angle);

    for (TexturePoint& corner : object._cornerPoints) {
        for (const Feature& feature : seen) {
            const double difference = corner.feature.getDescriptorDistance(feature);
            if (difference >= 0 && difference <= kRecognisedDifference) {
                Feature found = feature;
                found.setDescriptor(corner.feature.getDescriptor());
                addCandidate(corner, found, TexturePoint::TRACKED_CORNER, difference, 1);
            }
        }
    }
}

}  // namespace quarnel::vision
