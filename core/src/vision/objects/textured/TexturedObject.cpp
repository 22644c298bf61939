#include "quarnel/vision/TexturedObject.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "core/src/vision/objects/textured/GeometryMatch.h"

namespace quarnel::vision {

using namespace objects;

namespace {

constexpr double kInitialVelocityVariance = 0.1;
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

bool isMatched(const TexturePoint& point) {
    return point.status == TexturePoint::MATCHED || point.status == TexturePoint::TRACKED_CORNER;
}

/// For a point that was just missed.
bool hasExpired(const TexturePoint& point) {
    if (point.feature.getType() == kCorner) return true;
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
    return std::max(areaOf(_region) / MINIMUM_MATCH_COUNT_DIVISOR,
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
    point.weight = centrality(point.offset.getX(), _region.getWidth()) *
                   centrality(point.offset.getY(), _region.getHeight());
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
    const int steps = truncateTo<int>(framesSkipped + 1.0);
    return _xFilter.updateState(steps) && _yFilter.updateState(steps);
}

auto TexturedObject::determineNewPosition() -> StatusEnum {
    if (!_initialized) return NOT_INITIALIZED;
    const Vector before = _position;
    const double leeway = 1 + 0.1 * _searchingCount;
    _positionUncertainty = findGeometryMatch(ROTATION_LIMIT * leeway, SCALE_LIMIT * leeway,
                                             minimumScore(!isTracked()));
    if (_status != HYPOTHESIS) agePoints();

    if (!isTracked()) {
        ++_searchingCount;
    } else if (_searchingCount != 0) {
        _searchingCount = 0;  // The jump to where it was found again is no motion.
    } else {
        recordDisplacement(_position - before);
    }
    return _status;
}

double TexturedObject::findGeometryMatch(double rotationLimit, double scaleLimit,
                                         double minimumScore) {
    std::vector<PointStruct*> points;
    for (auto* list : {&_blobPoints, &_cornerPoints}) {
        for (PointStruct& point : *list) {
            if (point.status != PointStruct::UNMATCHED) points.push_back(&point);
        }
    }
    const GeometryMatch match = _settings.useSimilarityTransform
                                    ? matchSimilarity(points, {rotationLimit, scaleLimit,
                                                               _settings.maximumFeatureMatchError})
                                    : matchTranslation(points);
    for (PointStruct* point : points) point->status = PointStruct::UNMATCHED;

    const std::size_t count = match.pairs.size();
    double uncertainty = count ? match.spread * POSITION_ERROR_MULTIPLIER / count : match.spread;
    if (match.score < minimumScore || (_status == HYPOTHESIS && count < 2)) {
        uncertainty *= UNTRACKED_POSITION_ERROR_MULTIPLIER;
        if (isTracked()) _status = SEARCHING;
        updatePosition();
    } else {
        _status = TRACKED;
        if (count > 0) updatePosition(match.placement.centre, uncertainty);
        if (count >= 2 && _settings.useSimilarityTransform) {
            for (PointStruct& blob : _blobPoints) {
                blob.offset = match.placement(blob.offset) - _position;
            }
        }
    }
    if (_status != HYPOTHESIS) adoptPairs(match);
    return uncertainty;
}

void TexturedObject::adoptPairs(const GeometryMatch& match) {
    for (const auto& [point, candidate] : match.pairs) {
        if (isTracked() || point->feature.getType() == kCorner) {
            point->offset = candidate->feature.getPosition() - _position;
        }
        if (candidate->status == PointStruct::TRACKED_CORNER) {
            point->status = PointStruct::TRACKED_CORNER;
        } else {
            point->status = isTracked() ? PointStruct::MATCHED : PointStruct::SUSPECT;
        }
        point->matchedFeature = candidate->feature;
    }
}

void TexturedObject::agePoints() {
    for (auto* points : {&_blobPoints, &_cornerPoints}) {
        for (PointStruct& point : *points) {
            if (!isMatched(point)) {
                ++point.missCount;
                continue;
            }
            point.matchCount += isTracked() ? 1 : UNTRACKED_MATCH_INCREMEMT;
            if (isTracked()) point.missCount = 0;
            point.feature = point.matchedFeature;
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

void TexturedObject::updatePosition(const Vector& measured, double sigma) {
    _xFilter.updatePositionMeasurement(measured.getX(), sigma);
    _yFilter.updatePositionMeasurement(measured.getY(), sigma);
    moveTo(isTracked() ? measured : Vector(_xFilter.getPosition(), _yFilter.getPosition()));
}

void TexturedObject::updatePosition() {
    const auto nearImage = [](double position, unsigned int extent, unsigned int imageExtent) {
        return std::clamp(position, extent * -0.5, imageExtent + extent * 0.5);
    };
    moveTo({nearImage(_xFilter.getPosition(), _region.getWidth(), _imageSize.getWidth()),
            nearImage(_yFilter.getPosition(), _region.getHeight(), _imageSize.getHeight())});
}

void TexturedObject::adjustPosition(const Vector& position) {
    if (isTracked() && !_displacements.empty()) {
        _displacements.back() = _displacements.back() + (position - _position);
    }
    updatePosition(position, _positionUncertainty);
}

}  // namespace quarnel::vision
