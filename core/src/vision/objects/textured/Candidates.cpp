// How the object tracker finds out where an object's points, and the ground, may be now.

#include <algorithm>

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/textured/View.h"
#include "quarnel/vision/ObjectTracker.h"

namespace quarnel::vision {

using namespace objects;

namespace {

/// A squared distance in pixels.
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
/// How far an object may move in a frame before its motion is known.
constexpr unsigned int kFirstReach = 12;
/// Between the places where the ground is sought after a jerk.
constexpr int kJerk = 8;

constexpr unsigned int kMostCornersSeen = 2000;
/// For each corner that is wanted, so many of the strongest pixels may hold one.
constexpr unsigned int kPixelsPerCorner = 10;
constexpr double kSeenSeparation = 3;
constexpr std::size_t kMostGroundCorners = 40;
constexpr std::size_t kFewestGroundCorners = 4;
/// In pixels, for corners that agree may be up to one apart.
constexpr double kClearlyApart = 1.5;
/// In square pixels: corners are placed to a seventh of a pixel. Compressed video repeats still
/// ground, which then seems to have no errors.
constexpr double kLeastGroundVariance = 0.02;
/// The same, where the ground's motion is a guess.
constexpr double kGuessedGroundVariance = 0.25;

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

/// Those who go along with an object may show more corners than the ground does. What the object
/// moves against, as it did before, is the ground.
GeometryMatch withoutCompany(GeometryMatch best, const std::vector<TexturePoint*>& points,
                             const Vector& ownMotion) {
    if (ownMotion.getLength() < kClearlyApart / 2) return best;
    std::vector<TexturePoint*> others;
    std::ranges::copy_if(points, std::back_inserter(others), [&](const TexturePoint* point) {
        return std::ranges::find(best.pairs, point, &GeometryMatch::Pair::point) ==
               best.pairs.end();
    });
    GeometryMatch other = matchTranslation(others);
    if (other.pairs.size() < std::max(kFewestGroundCorners, best.pairs.size() / 4)) return best;
    const Vector apart = best.placement.centre - other.placement.centre;
    const bool isCompany = apart.getLength() > kClearlyApart &&
                           (apart - ownMotion).getLength() < apart.getLength() / 2;
    return isCompany ? other : best;
}

}  // namespace

std::list<Feature> ObjectTracker::detectCorners(const Image& frame, const Rectangle& region,
                                                unsigned int count, double separation,
                                                bool adaptive) {
    // Corners near the region's edge rest on pixels beyond it.
    constexpr int kMargin = CORNER_FEATURE_SIZE;
    const Rectangle seen =
        Rectangle(region.getX() - kMargin, region.getY() - kMargin,
                  {region.getWidth() + 2 * kMargin, region.getHeight() + 2 * kMargin})
            .intersection(planes::bounds(frame));
    Image part;
    std::list<Feature> corners;
    if (!frame.clip(part, seen)) return corners;
    const Rectangle inPart(region.getX() - seen.getX(), region.getY() - seen.getY(),
                           region.getSize());
    _featureDetector.detectCorners(corners, part, inPart,
                                   {CORNER_FEATURE_SIZE, CORNER_FEATURE_SIZE}, count, separation,
                                   CORNER_FEATURE_THRESHOLD, adaptive);
    // A corner's id is its rank. The dull ones are mostly the ground's, or come and go.
    corners.remove_if(
        [&](const Feature& corner) { return corner.getID() >= kPixelsPerCorner * count; });
    for (Feature& corner : corners) {
        corner.setPosition(corner.getPosition() + Vector(seen.getX(), seen.getY()));
    }
    return corners;
}

void ObjectTracker::matchBlobs(TexturedObject& object) const {
    const double reach = std::min(object._region.getWidth(), object._region.getHeight()) / 3.0;
    const Rectangle region = getROI(object);  // The blobs are those of all objects.
    for (TexturePoint& point : object._blobPoints) {
        point.candidates.clear();
        const Vector expected = object._position + object._motionVector + point.offset;
        for (const Feature& blob : _blobs) {
            const double distance = squaredDistance(blob.getPosition(), expected);
            const bool isInReach = object.isTracked() ? distance <= reach * reach
                                                      : region.contains(blob.getPosition());
            if (!isInReach || !looksAlike(point.feature, blob)) continue;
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

Ground ObjectTracker::followGround(const TexturedObject& object) {
    std::list<Feature> corners =
        detectCorners(previousFrame(), surroundingsOf(object._region), 2.5 * kMostGroundCorners,
                      FEATURE_SEPARATION, /*adaptive=*/true);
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
    GeometryMatch best;
    const auto tryFrom = [&](const Vector& start) {
        searchCorners(ground, start, kGroundWindow, 0);
        GeometryMatch match = matchTranslation(points);
        if (match.pairs.size() > best.pairs.size()) best = std::move(match);
    };
    tryFrom(object._groundMotion);
    if (best.pairs.size() < points.size() / 2) {
        for (int y = -kJerk; y <= kJerk; y += kJerk) {
            for (int x = -kJerk; x <= kJerk; x += kJerk) {
                tryFrom(object._groundMotion + Vector(x, y));
            }
        }
    }
    best = withoutCompany(std::move(best), points, object._ownMotion * object._frames);
    if (best.pairs.size() < kFewestGroundCorners) {
        return {{object._position + object._groundMotion}, kGuessedGroundVariance, 0};
    }
    const double error = best.spread / best.pairs.size();
    const double variance = std::max(error * error, kLeastGroundVariance);
    return {best.placement, variance, variance / best.pairs.size()};
}

void ObjectTracker::trackCorners(TexturedObject& object) {
    std::list<TexturePoint>& corners = object._cornerPoints;
    for (TexturePoint& corner : corners) corner.candidates.clear();
    if (object.isTracked()) {
        weedCorners(corners, object._region);
        searchCorners(corners, object.expectedPosition() - object._position, kCornerWindow,
                      object._angle);
        searchCorners(corners, object._groundMotion, kCornerWindow, object._angle);
    }
    if (!object.isTracked() || std::ranges::none_of(corners, &TexturePoint::isProven)) {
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
    Rectangle region = getROI(object);
    region.grow(kFirstReach);
    std::list<Feature> seen = detectCorners(currentFrame(), region, kMostCornersSeen,
                                            kSeenSeparation, /*adaptive=*/false);
    for (Feature& feature : seen) describe(feature, currentFrame(), object._angle);

    const bool isMotionKnown = object.isTracked() && object._displacements.size() > 2;
    for (TexturePoint& corner : object._cornerPoints) {
        if (isMotionKnown && !corner.candidates.empty()) continue;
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
