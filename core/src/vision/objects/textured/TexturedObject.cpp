/*
 * Tracks an image region by feature points, blobs and corners, each kept with its offset from the
 * object's centre. In a frame, predict first carries points and angle along with the ground and
 * the last turn. Once the points have candidates, determineNewPosition lets them vote on a
 * placement, moves the object there and then ages the points. The status steers most of this: it
 * sets how many points must agree, whether a measured or a filtered position is taken, and whether
 * points are aged. The region's initialize must come before the one that learns features, which
 * fails without it.
 */
#include "quarnel/vision/TexturedObject.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "core/src/vision/objects/textured/GeometryMatch.h"

namespace quarnel::vision {

using namespace objects;

namespace {

constexpr double kInitialVelocityVariance = 0.1;
/// The highest score that an object's size asks for: the points on it do not grow in number with
/// its area.
constexpr double kMostAskedByArea = 1.5;
/// Of a point at the region's border.
constexpr double kLeastWeight = 0.5;
/// In pixels: a point that has moved farther on the ground is no part of it.
constexpr double kToldApart = 1;
// The share of a new frame in the smoothed own motion: from rest, 5 pixels beyond the ground give
// 1, and the same again gives 1.8.
constexpr double kMotionGain = 0.2;
/// The points that must agree, at least: while the object is tracked, and to find it again.
constexpr std::size_t kFewestTracked = 2;
constexpr std::size_t kFewestFound = 4;
/// To find it again by points that may be the ground's. Two agree by chance.
constexpr std::size_t kFewestUnproven = 3;
/// How much of a point's new place on the object is believed at once.
constexpr double kYield = 0.1;
/// The misses that a blob survives before it is confirmed.
constexpr double kProbationMisses = 10;

// The bounds are nearly reciprocal, so it hardly matters which scale is the larger: 4 against 5
// gives 0.8, 5 against 4 gives 1.25, and both pass.
bool isSimilarScale(const Feature& feature, double scale) {
    const double ratio = feature.getScale() / scale;
    return ratio > 0.666 && ratio < 1.5;
}

/// 1 in the middle half of an extent, and 0 at its ends.
double centrality(double offset, unsigned int extent) {
    // For an extent of 100, an offset of 25 gives 1, 37.5 gives 0.5 and 50 gives 0. Beyond the
    // region it turns negative, so callers need a lower bound.
    return std::min(1.0, 2 - 4 * std::abs(offset) / extent);
}

bool isApart(const Vector& a, const Vector& b) {
    return squaredDistance(a, b) > kToldApart * kToldApart;
}

/// Blobs are placed too roughly to tell.
bool hasLeftGround(const TexturePoint& point) {
    return point.feature.getType() == kCorner &&
           isApart(point.candidates.front().feature.getPosition(), point.ground);
}

bool isMatched(const TexturePoint& point) {
    return point.status == TexturePoint::MATCHED || point.status == TexturePoint::TRACKED_CORNER;
}

/// For a point that was just missed.
bool hasExpired(const TexturePoint& point) {
    // A corner that never moved apart from the ground may well belong to it, so its first miss is
    // enough.
    if (point.feature.getType() == kCorner && !point.isProven) return true;
    // A young point goes once its misses in a row exceed 10. Later the misses are weighed against
    // all its matches, so a point that was seen often survives a longer gap.
    if (point.matchCount < TexturedObject::NEW_FEATURE_MATCH_COUNT) {
        return point.missCount > kProbationMisses;
    }
    return point.missCount / point.matchCount > TexturedObject::EXPIRE_FEATURE_RATIO;
}

}  // namespace

bool TexturedObject::initialize(const Rectangle& region, unsigned int id) {
    TrackedObject::initialize(region, id);
    _status = TRACKED;
    // Settings made before this call are lost, so they have to be set after it.
    _settings = {};
    _averageContourArea = AVERAGE_CONTOUR_AREA;
    return true;
}

void TexturedObject::reset() {
    TrackedObject::reset();
    _status = NOT_INITIALIZED;
    _searchingCount = 0;
    _hypothesis.reset();
    _textureInitialized = false;
    _blobPoints.clear();
    _cornerPoints.clear();
    _xFilter.reset();
    _yFilter.reset();
    _displacements.clear();
    _groundMotion = _ownMotion = {};
    _turn = _angle = 0;
    _positionUncertainty = 0;
}

// ---- Settings ----

void TexturedObject::setMaximumFeatureMatchError(double pixels) {
    _settings.maximumFeatureMatchError = std::max(0.0, pixels);
}

// A negative score is stored as 0, and minimumScore takes whatever is not negative as set. The
// score derived from the area therefore can't be brought back through here.
void TexturedObject::setMinimumFeatureMatchScore(double score) {
    _settings.minimumFeatureMatchScore = std::max(0.0, score);
}

double TexturedObject::getMinimumFeatureMatchScore() const {
    // Without a region there is no area to derive a score from, so the bare setting is returned.
    return _initialized ? minimumScore(_status == HYPOTHESIS) : _settings.minimumFeatureMatchScore;
}

// A score that was set wins over everything. Otherwise finding the object again asks for a fixed
// score, and tracking it for one that grows with the region's area up to 1.5.
double TexturedObject::minimumScore(bool reacquiring) const {
    if (_settings.minimumFeatureMatchScore >= 0) return _settings.minimumFeatureMatchScore;
    if (reacquiring) return MINIMUM_REACQUIRE_MATCH_COUNT;
    return std::clamp(areaOf(_region) / MINIMUM_MATCH_COUNT_DIVISOR, MINIMUM_MATCH_COUNT,
                      kMostAskedByArea);
}

void TexturedObject::setContourCentroidWeight(double weight) {
    _settings.contourCentroidWeight = std::min(std::max(0.0, weight), 1.0);
}

// ---- Learning ----

bool TexturedObject::initialize(const std::list<Feature>& blobs, const std::list<Feature>& corners,
                                const Size& imageSize) {
    if (!_initialized || (blobs.empty() && corners.empty())) return false;
    // Blobs added earlier in this loop count too, so of several similar ones close together only
    // the first is kept. The match count makes the points confirmed from the start: their misses
    // are judged by ratio, not by the probation limit.
    for (const Feature& blob : blobs) {
        if (!isTooClose(blob)) addPoint(blob, _position).matchCount = NEW_FEATURE_MATCH_COUNT;
    }
    for (const Feature& corner : corners) {
        addPoint(corner, _position).matchCount = NEW_FEATURE_MATCH_COUNT;
    }
    _xFilter.initialize(_position.getX(), 0, 0, kInitialVelocityVariance);
    _yFilter.initialize(_position.getY(), 0, 0, kInitialVelocityVariance);
    _imageSize = imageSize;
    _motionVector = {};
    _displacements.clear();
    _searchingCount = 0;
    _textureInitialized = true;
    return true;
}

// The offset is what ties the point to the object, while `ground` is where it would be if it stood
// still. Both start from the same sighting and part only when the object moves.
TexturePoint& TexturedObject::addPoint(const Feature& feature, const Vector& centre) {
    PointStruct& point = (feature.getType() == kBlob ? _blobPoints : _cornerPoints).emplace_back();
    point.feature = point.matchedFeature = feature;
    point.offset = feature.getPosition() - centre;
    point.ground = feature.getPosition();
    // In a region of 100 by 100, a point 30 off in both directions gets 0.8 * 0.8 = 0.64, and one
    // in the middle gets 1.
    point.weight = std::max(kLeastWeight, centrality(point.offset.getX(), _region.getWidth()) *
                                              centrality(point.offset.getY(), _region.getHeight()));
    return point;
}

// Compares places in the frame, where isTooCloseRelative compares offsets. Both place and scale
// must agree: a blob of scale 4 is too close to one of scale 5 less than 12 pixels away, but not
// to one of scale 8.
bool TexturedObject::isTooClose(const Feature& feature) const {
    const bool isBlob = feature.getType() == kBlob;
    const double radius = isBlob ? 3 * feature.getScale() : feature.getWidth();
    return std::ranges::any_of(isBlob ? _blobPoints : _cornerPoints, [&](const PointStruct& point) {
        return squaredDistance(point.feature.getPosition(), feature.getPosition()) <
                   radius * radius &&
               isSimilarScale(point.feature, feature.getScale());
    });
}

bool TexturedObject::isTooCloseRelative(const Vector& offset, double radius, unsigned int type,
                                        double scale) const {
    // A scale of 0 or less leaves out the comparison of scales, so distance alone decides.
    return std::ranges::any_of(type == kBlob ? _blobPoints : _cornerPoints,
                               [&](const PointStruct& point) {
                                   return squaredDistance(point.offset, offset) < radius * radius &&
                                          (scale <= 0 || isSimilarScale(point.feature, scale));
                               });
}

std::set<unsigned int> TexturedObject::getMatchedBlobIDs() const {
    std::set<unsigned int> ids;
    for (const PointStruct& point : _blobPoints) {
        if (point.matchCount > 0 && point.status != PointStruct::UNMATCHED) {
            ids.insert(point.feature.getID());
        }
    }
    return ids;
}

// ---- Moving ----

bool TexturedObject::updateState(unsigned int framesSkipped) {
    // The sum is formed as a double, so that the largest count of skipped frames does not wrap
    // around to 0.
    const int steps = truncateTo<int>(framesSkipped + 1.0);
    return _xFilter.updateState(steps) && _yFilter.updateState(steps);
}

/// Carries all that is known of the object into a new frame, before that is searched.
void TexturedObject::predict(const Placement& ground) {
    // `ground` takes places relative to the old centre, so its own centre is where the object
    // would be now had it stood still. _position must still be that of the last frame here and in
    // the loop below.
    _groundMotion = ground.centre - _position;
    _angle += _turn;
    const Placement turn{{}, _turn};
    for (auto* points : {&_blobPoints, &_cornerPoints}) {
        for (PointStruct& point : *points) {
            point.ground = ground(point.ground - _position);
            // The turn has no centre of its own, so offsets are only rotated and stay relative to
            // the object.
            point.offset = turn(point.offset);
        }
    }
}

// Needs predict to have run for this frame. While the object is lost, its motion is left as it was
// and _searchingCount grows, which widens the limits in matchPoints.
auto TexturedObject::determineNewPosition(const Placement& ground) -> StatusEnum {
    if (!_initialized) return NOT_INITIALIZED;
    const Vector before = _position;
    _positionUncertainty = findGeometryMatch();
    // Comes after the match because missed points are placed by the new _position, and because the
    // match sets the statuses that tell hits from misses.
    if (_status != HYPOTHESIS) agePoints();

    if (!isTracked()) {
        ++_searchingCount;
        return _status;
    }
    _ownMotion = _ownMotion * (1 - kMotionGain) + (_position - ground.centre) * kMotionGain;
    if (_searchingCount != 0) {
        _searchingCount = 0;  // The jump to where it was found again is no motion.
    } else {
        recordDisplacement(_position - before);
    }
    return _status;
}

/// What moves is followed by the points that have left the ground on which they were learnt. Until
/// there are any, and where they fail, all have a vote.
GeometryMatch TexturedObject::matchPoints(const std::vector<PointStruct*>& points) const {
    // The longer the search, the more turn and change of scale are allowed: after 10 frames the
    // limits have doubled.
    const double leeway = 1 + 0.1 * _searchingCount;
    const auto vote = [&](const std::vector<PointStruct*>& voters) {
        return _settings.useSimilarityTransform
                   ? matchSimilarity(voters, {ROTATION_LIMIT * leeway, SCALE_LIMIT * leeway,
                                              _settings.maximumFeatureMatchError})
                   : matchTranslation(voters);
    };
    if (std::ranges::any_of(points, &PointStruct::isProven)) {
        std::vector<PointStruct*> own;
        // Only points with a status other than UNMATCHED may be passed in: hasLeftGround reads the
        // first candidate, so there must be one.
        std::ranges::copy_if(points, std::back_inserter(own), [&](const PointStruct* point) {
            return point->isProven || (isTracked() && hasLeftGround(*point));
        });
        const GeometryMatch match = vote(own);
        // Only the object's own points chose the placement, but it is then tried on all points, so
        // that those without a vote can be paired too.
        if (isEnough(match)) return matchAt(match.placement, points);
    }
    GeometryMatch match = vote(points);
    // Applies to SEARCHING alone; a hypothesis has its own minimum of two pairs in
    // findGeometryMatch.
    const bool isChance = _status == SEARCHING && match.pairs.size() < kFewestUnproven;
    return isChance ? GeometryMatch() : match;
}

// Judges the vote of the object's own points only. With translation it takes 2 pairs while tracked
// and 4 to find the object again, with similarity 3 and 5.
bool TexturedObject::isEnough(const GeometryMatch& match) const {
    // Some turn and scale suit any two points.
    const std::size_t needless = _settings.useSimilarityTransform ? 1 : 0;
    return match.score >= minimumScore(!isTracked()) &&
           match.pairs.size() >= (isTracked() ? kFewestTracked : kFewestFound) + needless;
}

double TexturedObject::findGeometryMatch() {
    // Points into the lists, which stays valid because expired points are removed only later, in
    // agePoints.
    std::vector<PointStruct*> points;
    for (auto* list : {&_blobPoints, &_cornerPoints}) {
        for (PointStruct& point : *list) {
            if (point.status != PointStruct::UNMATCHED) points.push_back(&point);
        }
    }
    const GeometryMatch match = matchPoints(points);
    // Clears every status once the vote is over. adoptPairs sets it again for the paired points,
    // and what is left UNMATCHED counts as a miss in agePoints.
    for (PointStruct* point : points) point->status = PointStruct::UNMATCHED;

    const std::size_t count = match.pairs.size();
    // More pairs make the position more certain. Without any there is nothing to divide by, and
    // the spread is taken as it is.
    double uncertainty = count ? match.spread * POSITION_ERROR_MULTIPLIER / count : match.spread;
    if (match.score < minimumScore(!isTracked()) || (_status == HYPOTHESIS && count < 2)) {
        uncertainty *= UNTRACKED_POSITION_ERROR_MULTIPLIER;
        // A hypothesis that fails stays a hypothesis; only an object that was tracked begins to
        // search.
        if (isTracked()) _status = SEARCHING;
        updatePosition();
    } else {
        // Must precede updatePosition, which moves to the measured place itself only while the
        // object is tracked.
        _status = TRACKED;
        // A minimum score of 0 can let an empty match pass. Its centre was not measured, so the
        // position stays.
        if (count > 0) updatePosition(match.placement.centre, uncertainty);
        // predict has already turned the object by _turn, so the match finds only the rest: with 2
        // predicted and 0.5 found, the turn per frame becomes 2.5.
        _turn += match.placement.angle;
        _angle += match.placement.angle;
        for (auto* list : {&_blobPoints, &_cornerPoints}) {
            for (PointStruct& point : *list) {
                // Taking the centre off again leaves the turn and scale in the offset without the
                // shift.
                point.offset = match.placement(point.offset) - match.placement.centre;
            }
        }
    }
    // Runs after the position and the offsets were updated, since it compares sightings with both.
    if (_status != HYPOTHESIS) adoptPairs(match);
    return uncertainty;
}

void TexturedObject::adoptPairs(const GeometryMatch& match) {
    if (!isTracked()) return;
    for (const auto& [point, candidate] : match.pairs) {
        const Vector seen = candidate->feature.getPosition();
        if (isApart(seen, point->ground)) {
            // Having moved apart from the ground, the point gets full weight wherever it lies in
            // the region. Its offset follows slowly, so one bad sighting does little harm: from 20
            // and a sighting at 22 it becomes 20.2.
            point->isProven = true;
            point->weight = 1;
            point->offset = point->offset * (1 - kYield) + (seen - _position) * kYield;
        }
        point->status = candidate->status;
        point->matchedFeature = candidate->feature;
    }
}

void TexturedObject::agePoints() {
    if (!isTracked()) return;  // They all help to find it again.
    for (auto* points : {&_blobPoints, &_cornerPoints}) {
        for (PointStruct& point : *points) {
            if (isMatched(point)) {
                ++point.matchCount;
                point.missCount = 0;
                // The point is remembered as it was last seen, and so follows gradual changes of
                // its look.
                point.feature = point.matchedFeature;
            } else {
                ++point.missCount;
                // A missed point is kept where the object's position says it should be.
                point.feature.setPosition(_position + point.offset);
            }
        }
        // The test for a match must come first, as hasExpired would drop an unproven corner even
        // if it was just seen.
        points->remove_if([](const auto& point) { return !isMatched(point) && hasExpired(point); });
    }
}

// The motion is the mean over at most HISTORY_LENGTH frames: displacements of 2 and 4 give 3.
// Adding before dividing keeps the count above 0.
void TexturedObject::recordDisplacement(const Vector& displacement) {
    _displacements.push_back(displacement);
    if (_displacements.size() > HISTORY_LENGTH) _displacements.pop_front();
    _motionVector = std::accumulate(_displacements.begin(), _displacements.end(), Vector()) *
                    (1.0 / _displacements.size());
}

// The filters are fed even while the measured place is used directly, so that they can carry the
// object on once it is lost.
void TexturedObject::updatePosition(const Vector& measured, double sigma) {
    _xFilter.updatePositionMeasurement(measured.getX(), sigma);
    _yFilter.updatePositionMeasurement(measured.getY(), sigma);
    moveTo(isTracked() ? measured : Vector(_xFilter.getPosition(), _yFilter.getPosition()));
}

// For frames without a measurement. The filters' prediction may run out of the image, but the
// region's centre stays within half its extent of the border: for a width of 40 in an image of
// 640, between -20 and 660.
void TexturedObject::updatePosition() {
    const auto nearImage = [](double position, unsigned int extent, unsigned int imageExtent) {
        return std::clamp(position, extent * -0.5, imageExtent + extent * 0.5);
    };
    moveTo({nearImage(_xFilter.getPosition(), _region.getWidth(), _imageSize.getWidth()),
            nearImage(_yFilter.getPosition(), _region.getHeight(), _imageSize.getHeight())});
}

void TexturedObject::adjustPosition(const Vector& position) {
    if (isTracked() && !_displacements.empty()) {
        // Has to happen before the position changes, as the correction is the difference to the
        // old one. _motionVector takes it in at the next recordDisplacement.
        _displacements.back() = _displacements.back() + (position - _position);
    }
    updatePosition(position, _positionUncertainty);
}

}  // namespace quarnel::vision
