#include "quarnel/vision/TexturedObject.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <ranges>

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/textured/View.h"

namespace quarnel::vision {

using namespace objects;

namespace {

constexpr double kInitialVelocityVariance = 0.1;
/// Of a point at the region's border.
constexpr double kLeastWeight = 0.5;
/// Even large objects may have few corners.
constexpr double kMostNeeded = 3;
/// Squared distances are told apart that differ by this many variances. Errors in two coordinates
/// do so once in some 8000 times.
constexpr double kCertain = 18;
/// How likely a wrong candidate, which may be up to 12 pixels off, agrees with another to a pixel.
constexpr double kAgreementChance = 1.0 / (12 * 12);
/// How many placements may be expected to fit as many points by chance.
constexpr double kMostAccidents = 1e-3;
constexpr int kViewSide = 16;
/// In pixels on the ground, after which the region is viewed anew.
constexpr double kViewReach = 1.5;
/// In pixels a frame.
constexpr double kStandstill = 0.3;
/// The points that must agree, at least: while the object is tracked, and to find it again, when
/// they must also be a share of its own.
constexpr std::size_t kFewestTracked = 2;
constexpr std::size_t kFewestFound = 4;
constexpr std::size_t kFoundDivisor = 4;
/// Of the region's shorter side, for neighbouring corners are found together by mistake.
constexpr double kLeastSpan = 0.5;
/// How much the region must look like what is remembered of it: where enough proven points put the
/// object, where others do, where single ones or the ground do, and where others find it again.
constexpr double kLeastLook = 0.4;
constexpr double kLeastLikeness = 0.6;
constexpr double kSureLikeness = 0.8;
constexpr double kFoundLikeness = 0.9;
/// How much of a new view the mean takes on.
constexpr double kViewRenewal = 0.1;
/// Of the usual likeness: a view below may show what hides the object.
constexpr double kClearView = 0.85;
/// Over which that is averaged.
constexpr int kMostViews = 20;
/// How much of a point's new place on the object is believed at once.
constexpr double kYield = 0.1;
/// The misses that a blob survives before it is confirmed.
constexpr double kProbationMisses = 10;

bool isSimilarScale(const Feature& feature, double scale) {
    const double ratio = feature.getScale() / scale;
    return ratio > 0.666 && ratio < 1.5;
}

/// 1 in the middle half of an extent, and 0 at its ends.
double centrality(double offset, unsigned int extent) {
    return std::min(1.0, 2 - 4 * std::abs(offset) / extent);
}

/// By how many variances a point at `position` fits its place on the object, which is missed by
/// `squaredError`, better than that on the ground.
double evidenceAgainstGround(const TexturePoint& point, const Vector& position,
                             double squaredError = 0) {
    return (squaredDistance(position, point.ground) - squaredError) / point.groundVariance;
}

/// Blobs are placed too roughly to tell.
bool hasLeftGround(const TexturePoint& point) {
    return point.feature.getType() == kCorner &&
           std::ranges::all_of(point.candidates, [&](const TexturePoint& candidate) {
               return evidenceAgainstGround(point, candidate.feature.getPosition()) > kCertain;
           });
}

/// Whether so many of `points` hardly agree by chance.
bool isNoAccident(const GeometryMatch& match, std::size_t points) {
    double accidents = points;
    for (std::size_t i = 1; i < match.pairs.size(); ++i) {
        accidents *= kAgreementChance * (points - i) / i;
    }
    return match.pairs.size() > 1 && accidents < kMostAccidents;
}

/// How far apart the points of a match lie on the object.
double spanOf(const GeometryMatch& match) {
    double span = 0;
    for (const GeometryMatch::Pair& pair : match.pairs) {
        span = std::max(span, squaredDistance(pair.point->offset, match.pairs[0].point->offset));
    }
    return std::sqrt(span);
}

bool isMatched(const TexturePoint& point) {
    return point.status == TexturePoint::MATCHED || point.status == TexturePoint::TRACKED_CORNER;
}

/// For a point that was just missed.
bool hasExpired(const TexturePoint& point) {
    if (point.feature.getType() == kCorner && !point.isProven) return true;
    if (point.matchCount < TexturedObject::NEW_FEATURE_MATCH_COUNT) {
        return point.missCount > kProbationMisses;
    }
    return point.missCount / point.matchCount > TexturedObject::EXPIRE_FEATURE_RATIO;
}

}  // namespace

bool TexturedObject::initialize(const Rectangle& region, unsigned int id) {
    TrackedObject::initialize(region, id);
    _status = TRACKED;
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
    _scale = 1;
    _frames = 1;
    _groundPath = {};
    _groundTurn = 0;
    _groundGrowth = 1;
    _view.clear();
    _meanView.clear();
    _viewCount = 0;
    _usualLikeness = 0;
    _look.reset();
    _lookTrust = 0.5;
    _sighting = {};
    _memories.clear();
    _glimpses = 0;
    _way.clear();
    _past.clear();
    _others.clear();
    _positionUncertainty = 0;
}

// ---- Settings ----

void TexturedObject::setMaximumFeatureMatchError(double pixels) {
    _settings.maximumFeatureMatchError = std::max(0.0, pixels);
}

void TexturedObject::setMinimumFeatureMatchScore(double score) {
    _settings.minimumFeatureMatchScore = std::max(0.0, score);
}

double TexturedObject::getMinimumFeatureMatchScore() const {
    return _initialized ? minimumScore(_status == HYPOTHESIS) : _settings.minimumFeatureMatchScore;
}

double TexturedObject::minimumScore(bool reacquiring) const {
    if (_settings.minimumFeatureMatchScore >= 0) return _settings.minimumFeatureMatchScore;
    return std::max(std::min(areaOf(_region) / MINIMUM_MATCH_COUNT_DIVISOR, kMostNeeded),
                    reacquiring ? MINIMUM_REACQUIRE_MATCH_COUNT : MINIMUM_MATCH_COUNT);
}

void TexturedObject::setContourCentroidWeight(double weight) {
    _settings.contourCentroidWeight = std::min(std::max(0.0, weight), 1.0);
}

// ---- Learning ----

bool TexturedObject::initialize(const std::list<Feature>& blobs, const std::list<Feature>& corners,
                                const Size& imageSize) {
    if (!_initialized || (blobs.empty() && corners.empty())) return false;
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

TexturePoint& TexturedObject::addPoint(const Feature& feature, const Vector& centre) {
    PointStruct& point = (feature.getType() == kBlob ? _blobPoints : _cornerPoints).emplace_back();
    point.feature = point.matchedFeature = feature;
    point.offset = feature.getPosition() - centre;
    point.ground = feature.getPosition();
    point.weight = std::max(kLeastWeight, centrality(point.offset.getX(), _region.getWidth()) *
                                              centrality(point.offset.getY(), _region.getHeight()));
    return point;
}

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
    _frames = truncateTo<int>(framesSkipped + 1.0);
    return _xFilter.updateState(_frames) && _yFilter.updateState(_frames);
}

/// Carries all that is known of the object into a new frame, before that is searched.
void TexturedObject::predict(const Ground& ground) {
    _groundMotion = ground.placement.centre - _position;
    const Placement path = ground.placement * Placement{_position * -1} * groundPath();
    _groundPath = path.centre;
    _groundTurn = path.angle;
    _groundGrowth = path.scale;
    for (Past& past : _past) past.age += _frames;
    // A lost object's last turn was measured while it vanished.
    if (!isTracked()) _turn = 0;
    const Placement camera{{}, ground.placement.angle, ground.placement.scale};
    const Placement change{{}, camera.angle + _turn, camera.scale};
    _angle += change.angle;
    _scale *= change.scale;
    _ownMotion = camera(_ownMotion);
    _viewGround = ground.placement(_viewGround - _position);
    for (auto* points : {&_blobPoints, &_cornerPoints}) {
        for (PointStruct& point : *points) {
            point.ground = ground.placement(point.ground - _position);
            point.groundVariance =
                std::max(point.groundVariance, 2 * ground.variance) + ground.drift;
            point.offset = change(point.offset);
        }
    }
}

auto TexturedObject::determineNewPosition(const Placement& ground, const Image& frame,
                                          const std::shared_ptr<const Image>& colours)
    -> StatusEnum {
    if (!_initialized) return NOT_INITIALIZED;
    const Vector before = _position;
    _positionUncertainty = findGeometryMatch(ground, frame, colours);
    if (_status != HYPOTHESIS) agePoints();

    if (!isTracked()) {
        ++_searchingCount;
        return _status;
    }
    if (squaredDistance(_position, _viewGround) > kViewReach * kViewReach) rememberView(frame);
    if (_searchingCount != 0) {
        _searchingCount = 0;  // The jump to where it was found again is no motion.
    } else {
        const Vector motion = (_position - ground.centre) * (1.0 / _frames);
        _ownMotion = _ownMotion + (motion - _ownMotion) * (1.0 / (_displacements.size() + 1));
        recordDisplacement(_position - before);
    }
    return _status;
}

void TexturedObject::rememberView(const Image& frame) {
    // What has partly left the frame would be remembered without its other part.
    if (!_view.empty() && !planes::contains(frame, _region)) return;
    _view = viewOf(frame, {_position, _angle, _scale}, _region.getSize(), kViewSide);
    _viewGround = _position;
    if (_meanView.empty()) _meanView = _view;
    const double likeness = likenessAt({_position}, frame, _meanView);
    _usualLikeness += (likeness - _usualLikeness) / std::min(++_viewCount, kMostViews);
    if (likeness > kClearView * _usualLikeness) renew(_meanView, _view, kViewRenewal);
}

double TexturedObject::likenessAt(const Placement& placement, const Image& frame,
                                  const std::vector<double>& remembered) const {
    if (remembered.empty()) return 0;
    const Placement seen{placement.centre, _angle + placement.angle, _scale * placement.scale};
    return likenessTo(remembered, frame, seen, _region.getSize(), kViewSide);
}

/// What moves is followed by the points that have left the ground on which they were learnt. What
/// stands still goes with the ground, as long as it looks the same.
std::optional<GeometryMatch> TexturedObject::matchPoints(const std::vector<PointStruct*>& points,
                                                         const Placement& ground,
                                                         const Image& frame) const {
    const bool isProven = std::ranges::any_of(points, &PointStruct::isProven);
    std::vector<PointStruct*> own;
    std::ranges::copy_if(points, std::back_inserter(own), [&](const PointStruct* point) {
        return point->isProven || (isTracked() ? hasLeftGround(*point) : !isProven);
    });
    const Placement still{ground.centre, -_turn};
    const std::optional<Placement> placement =
        isProven ? placeByProven(own, frame) : placeByUnproven(own, still, frame);
    if (placement) return matchAt(*placement, points);

    if (isTracked() && _ownMotion.getLength() < kStandstill &&
        likenessAt(still, frame, _view) > kSureLikeness) {
        // Each point goes its own way, until enough of them agree.
        return matchAt(still, points, _region.getWidth() + _region.getHeight());
    }
    return std::nullopt;
}

std::optional<Placement> TexturedObject::placeByProven(const std::vector<PointStruct*>& points,
                                                       const Image& frame) const {
    const GeometryMatch match = findAgreement(points);
    const bool isNew = isTracked() && _viewCount < kFewestViews;
    if (isEnough(match) && match.score >= minimumScore(!isTracked()) &&
        ((isNew && isNoAccident(match, points.size())) ||
         likenessAt(match.placement, frame, _meanView) > kLeastLook)) {
        return match.placement;
    }
    return findLook(points, frame);
}

/// `still` is where the object is if it goes with the ground.
std::optional<Placement> TexturedObject::placeByUnproven(const std::vector<PointStruct*>& points,
                                                         const Placement& still,
                                                         const Image& frame) const {
    const GeometryMatch match = findAgreement(points);
    const double likeness = isEnough(match) ? likenessAt(match.placement, frame, _view) : 0;
    bool isThere = likeness > kFoundLikeness;
    if (isTracked()) {
        // What passes in front of an object that stands has points that agree, too.
        const bool isAlike = likeness > kLeastLikeness;
        isThere = ((isAlike || !stands()) && isNoAccident(match, points.size())) ||
                  (isAlike && likeness > likenessAt(still, frame, _view));
    }
    return isThere ? std::optional(match.placement) : std::nullopt;
}

bool TexturedObject::isPasser(const Placement& placement, const Image& frame) const {
    if (!stands() || _viewCount >= kFewestViews) return false;
    const Placement still{expectedPosition()};
    if ((placement.centre - still.centre).getLength() <= kViewReach) return false;
    const double needed = std::max(isTracked() ? kLeastLikeness : kSureLikeness,
                                   kClearView * likenessAt(still, frame, _view));
    return likenessAt(placement, frame, _view) < needed;
}

GeometryMatch TexturedObject::findAgreement(const std::vector<PointStruct*>& points) const {
    if (!_settings.useSimilarityTransform) return matchTranslation(points);
    const double leeway = 1 + 0.1 * _searchingCount;
    return matchSimilarity(points, {ROTATION_LIMIT * leeway, SCALE_LIMIT * leeway,
                                    _settings.maximumFeatureMatchError});
}

bool TexturedObject::isEnough(const GeometryMatch& match) const {
    // Some turn and scale suit any two points.
    const std::size_t spare = _settings.useSimilarityTransform ? 1 : 0;
    if (isTracked()) return match.pairs.size() >= kFewestTracked + spare;
    const std::size_t proven = std::ranges::count_if(_cornerPoints, &PointStruct::isProven) +
                               std::ranges::count_if(_blobPoints, &PointStruct::isProven);
    return match.pairs.size() >= std::max(kFewestFound, proven / kFoundDivisor) + spare &&
           spanOf(match) >= std::min(_region.getWidth(), _region.getHeight()) * kLeastSpan;
}

/// Of the places that single points speak for, the one where the object looks most as it does.
std::optional<Placement> TexturedObject::findLook(const std::vector<PointStruct*>& points,
                                                  const Image& frame) const {
    std::optional<Placement> best;
    double most = kSureLikeness;
    for (const PointStruct* point : points) {
        for (const PointStruct& candidate : point->candidates | std::views::take(MATCH_DEPTH)) {
            const Placement placement{candidate.feature.getPosition() - point->offset};
            const double likeness = likenessAt(placement, frame, _meanView);
            if (likeness <= most) continue;
            best = placement;
            most = likeness;
        }
    }
    return best;
}

double TexturedObject::findGeometryMatch(const Placement& ground, const Image& frame,
                                         const std::shared_ptr<const Image>& colours) {
    std::vector<PointStruct*> points;
    for (auto* list : {&_blobPoints, &_cornerPoints}) {
        for (PointStruct& point : *list) {
            if (point.status != PointStruct::UNMATCHED) points.push_back(&point);
        }
    }
    const std::optional<GeometryMatch> byPoints = matchPoints(points, ground, frame);
    std::optional<Placement> placement = recognise(byPoints, ground, frame, colours);
    if (placement && !isTracked() && isSomeoneElse(placement->centre, *colours)) {
        placement.reset();
    }
    GeometryMatch match;
    if (placement) {
        const bool isByPoints = byPoints && placement->centre == byPoints->placement.centre;
        match = isByPoints ? *byPoints : matchAt(*placement, points);
    }
    for (PointStruct* point : points) point->status = PointStruct::UNMATCHED;

    const std::size_t count = match.pairs.size();
    double uncertainty = count ? match.spread * POSITION_ERROR_MULTIPLIER / count : match.spread;
    if (!placement || match.score < _settings.minimumFeatureMatchScore ||
        (_status == HYPOTHESIS && count < 2)) {
        uncertainty *= UNTRACKED_POSITION_ERROR_MULTIPLIER;
        if (isTracked()) {
            startCoasting(expectedPosition());
            _status = SEARCHING;
        }
        moveTo(expectedPosition());
    } else {
        _status = TRACKED;
        updatePosition(match.placement.centre, uncertainty);
        _turn += match.placement.angle;
        _angle += match.placement.angle;
        _scale *= match.placement.scale;
        for (auto* list : {&_blobPoints, &_cornerPoints}) {
            for (PointStruct& point : *list) {
                point.offset = match.placement(point.offset) - match.placement.centre;
            }
        }
    }
    if (_status != HYPOTHESIS) adoptPairs(match);
    return uncertainty;
}

void TexturedObject::adoptPairs(const GeometryMatch& match) {
    if (!isTracked()) return;
    for (const auto& [point, candidate] : match.pairs) {
        const Vector seen = candidate->feature.getPosition();
        const double error = squaredDistance(seen, _position + point->offset);
        const double evidence = evidenceAgainstGround(*point, seen, error);
        if (evidence < 0) point->isProven = false;  // It may have slid off the object.
        if (evidence > kCertain) {
            point->isProven = true;
            point->ground = seen;
            point->groundVariance = 0;
            point->weight = 1;
            point->offset = point->offset * (1 - kYield) + (seen - _position) * kYield;
        }
        if (candidate->status == PointStruct::TRACKED_CORNER) {
            point->status = PointStruct::TRACKED_CORNER;
        } else {
            point->status = PointStruct::MATCHED;
        }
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
                point.feature = point.matchedFeature;
            } else {
                ++point.missCount;
                point.feature.setPosition(_position + point.offset);
            }
        }
        points->remove_if([](const auto& point) { return !isMatched(point) && hasExpired(point); });
    }
}

void TexturedObject::recordDisplacement(const Vector& displacement) {
    _displacements.push_back(displacement);
    if (_displacements.size() > HISTORY_LENGTH) _displacements.pop_front();
    _motionVector = std::accumulate(_displacements.begin(), _displacements.end(), Vector()) *
                    (1.0 / _displacements.size());
}

bool TexturedObject::stands() const {
    return _displacements.size() == HISTORY_LENGTH && _ownMotion.getLength() < kStandstill;
}

bool TexturedObject::isMoving() const {
    return isTracked() && _displacements.size() == HISTORY_LENGTH && !stands();
}

void TexturedObject::startCoasting(const Vector& position) {
    const Placement toGround = groundPath().inverse();
    const Vector start = toGround(position);
    const Vector motion = stands() ? Vector() : toGround(position + _ownMotion) - start;
    _xFilter.initialize(start.getX(), motion.getX(), 0, kInitialVelocityVariance);
    _yFilter.initialize(start.getY(), motion.getY(), 0, kInitialVelocityVariance);
}

Placement TexturedObject::groundPath() const {
    return {_groundPath, _groundTurn, _groundGrowth};
}

Vector TexturedObject::filteredPosition() const {
    return groundPath()({_xFilter.getPosition(), _yFilter.getPosition()});
}

void TexturedObject::updatePosition(const Vector& measured, double sigma) {
    const Vector onGround = groundPath().inverse()(measured);
    _xFilter.updatePositionMeasurement(onGround.getX(), sigma);
    _yFilter.updatePositionMeasurement(onGround.getY(), sigma);
    moveTo(isTracked() ? measured : filteredPosition());
}

Vector TexturedObject::expectedPosition() const {
    const auto nearImage = [](double position, unsigned int extent, unsigned int imageExtent) {
        return std::clamp(position, extent * -0.5, imageExtent + extent * 0.5);
    };
    const Vector position =
        isTracked() ? _position + _groundMotion + _ownMotion * _frames : filteredPosition();
    return {nearImage(position.getX(), _region.getWidth(), _imageSize.getWidth()),
            nearImage(position.getY(), _region.getHeight(), _imageSize.getHeight())};
}

void TexturedObject::adjustPosition(const Vector& position) {
    if (isTracked() && !_displacements.empty()) {
        _displacements.back() = _displacements.back() + (position - _position);
    }
    updatePosition(position, _positionUncertainty);
}

}  // namespace quarnel::vision
