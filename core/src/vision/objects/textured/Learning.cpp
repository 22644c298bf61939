// How the object tracker finds new points on an object.

#include <algorithm>

#include "core/src/vision/objects/textured/Contour.h"
#include "core/src/vision/objects/textured/GeometryMatch.h"
#include "quarnel/vision/ObjectTracker.h"

namespace quarnel::vision {

using namespace objects;

namespace {

constexpr unsigned int kCornerSide = ObjectTracker::CORNER_FEATURE_SIZE;
constexpr unsigned int kFirstManualID = 1000;
/// In an object's region, most of which may be the ground's.
constexpr unsigned int kMostCorners = 4 * ObjectTracker::MAXIMUM_CORNER_FEATURES;

/// A cross of patches over the middle third of an object, which hold it where no detector fires.
std::list<Feature> manualCorners(TexturedObject& object, const Size& frame) {
    std::list<Feature> corners;
    const auto add = [&](const Vector& offset) {
        const Vector position = object.getPosition() + offset;
        // The IDs count up with the list, from 1000 for the patch in the centre.
        corners.emplace_back(position.getX(), position.getY(), Size(kCornerSide, kCornerSide),
                             kFirstManualID + corners.size());
    };
    const auto addArm = [&](const Vector& direction, unsigned int length) {
        // The first patch lies one side away from the centre, beside the patch there. An arm no
        // longer than a side gets none.
        for (unsigned int step = kCornerSide; step < length; step += kCornerSide) {
            add(direction * step);
        }
    };
    // The frame limits the arms of a region that is absurdly large.
    const unsigned int across = std::min(object.getRegion().getWidth() / 6, frame.getWidth());
    // A sixth to either side makes up the middle third: a region 240 pixels high has arms that end
    // before 40 pixels.
    const unsigned int down = std::min(object.getRegion().getHeight() / 6, frame.getHeight());
    // Added whatever the size of the region, so the list is never empty.
    add({});
    addArm({1, 0}, across);
    addArm({-1, 0}, across);
    addArm({0, 1}, down);
    addArm({0, -1}, down);
    return corners;
}

}  // namespace

// Marks matched points outside the outline as suspect, which lowers their weight in `weightOf`
// once they are no longer new. Unmatched points keep their status, and nothing here lifts a
// suspicion.
void ObjectTracker::setPointStatuses(TexturedObject& object, const Contour& contour,
                                     double fraction) {
    for (auto* points : {&object._blobPoints, &object._cornerPoints}) {
        for (TexturePoint& point : *points) {
            if (point.status != TexturePoint::UNMATCHED &&
                !contour.contains(point.matchedFeature, fraction)) {
                point.status = TexturePoint::SUSPECT;
            }
        }
    }
}

/// `centre` is where the object's points put it, before the outline had its say.
void ObjectTracker::learn(TexturedObject& object, const Contour& contour, double fraction,
                          const Vector& centre) {
    // Corners are sought in the whole region, even while the object is not tracked. Blobs must lie
    // within the outline of a tracked object, or none are learnt.
    std::list<Feature> corners;
    _featureDetector.detectCorners(corners, currentFrame(), object._region,
                                   Size(kCornerSide, kCornerSide), kMostCorners, FEATURE_SEPARATION,
                                   CORNER_FEATURE_THRESHOLD, /*adaptive=*/false);
    std::list<Feature> blobs;
    if (object.isTracked()) blobs = contour.filter(_blobs, fraction);
    if (!object._textureInitialized) return learnFirstTexture(object, blobs, corners);

    const auto addSome = [&](const std::list<Feature>& features, unsigned int type) {
        // The ground's corners are many, but soon forgotten.
        auto room = type == kCorner ? MAXIMUM_CORNER_FEATURES
                                    : std::max(1U, truncateTo<unsigned int>(areaOf(object._region) /
                                                                            NEW_FEATURES_DIVISOR));
        for (const Feature& feature : features) {
            // Offsets are taken from where the points put the object, not from where the outline
            // has drawn it. If the points say x = 100 and the outline has moved the object to 102,
            // a feature at 105 has the offset 5, not 3, and so agrees with the points already
            // there.
            if (object.isTooCloseRelative(feature.getPosition() - centre, FEATURE_SEPARATION, type,
                                          type == kBlob ? feature.getScale() : -1)) {
                continue;
            }
            object.addPoint(feature, centre);
            // Only points that were added use up the room, not the features skipped as too close.
            if (--room == 0) break;
        }
    };
    // A blob that already stands for a point must not become a second one, as matching lets a blob
    // serve one point only.
    const std::set<unsigned int> matched = object.getMatchedBlobIDs();
    blobs.remove_if([&](const Feature& blob) { return matched.contains(blob.getID()); });
    addSome(blobs, kBlob);
    addSome(corners, kCorner);
    if (object.isTracked())
        addManualCorners(object,
                         contour.filter(manualCorners(object, currentFrame().getSize()), fraction));
}

void ObjectTracker::learnFirstTexture(TexturedObject& object, const std::list<Feature>& blobs,
                                      const std::list<Feature>& corners) const {
    // Without enough detected features for a texture, the cross of patches has to do.
    if (!object.initialize(blobs, corners, currentFrame().getSize())) {
        return learnManualCornersAlone(object);
    }
    addManualCorners(object, manualCorners(object, currentFrame().getSize()));
    // A point that is the only one of its kind gets a weight of its own.
    if (object._cornerPoints.size() == 1) {
        object._cornerPoints.front().weight = SINGLE_FEATURE_WEIGHT;
    } else if (blobs.size() == 1) {
        object._blobPoints.front().weight = SINGLE_FEATURE_WEIGHT;
    }
    if (corners.empty()) {
        // With no detected corner, the first patch is spared the time as a new point: `weightOf`
        // compares with this count and would otherwise give it the fixed weight of new ones.
        object._cornerPoints.front().matchCount = TexturedObject::NEW_FEATURE_MATCH_COUNT;
    }
}

// The cross takes the place of detected corners here, and no blobs are passed.
void ObjectTracker::learnManualCornersAlone(TexturedObject& object) const {
    const std::list<Feature> corners = manualCorners(object, currentFrame().getSize());
    object.initialize({}, corners, currentFrame().getSize());
    if (corners.size() == 1) object._cornerPoints.back().weight = SINGLE_FEATURE_WEIGHT;
}

void ObjectTracker::addManualCorners(TexturedObject& object, const std::list<Feature>& corners) {
    for (const Feature& corner : corners) {
        // The patches were laid out around the object's present position, so that is their centre
        // here, not the one given to `learn`.
        if (!object.isTooClose(corner)) object.addPoint(corner, object._position);
    }
}

}  // namespace quarnel::vision
