/*
 * Keeps the engine's state, that is settings, keys, landmarks and tie points, and offers the
 * lookups that adjustment and resection build on. Keys stay sorted by id, so they are found by
 * binary search, and their index doubles as the camera's number in the adjuster. Landmarks are
 * matched to a frame through the track ids they share with its points. Geodesy, track set and
 * noise settings have to be in place before the operations that use them.
 */
#include "core/src/vision/georegistration/structure/SFMEngine.h"

#include <algorithm>
#include <cmath>

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/vision/georegistration/structure/Checks.h"

namespace quarnel::vision {

// The borrowed geodesy and track set are forgotten too and must be set again before further use.
void SFMEngine::reset() {
    _settings = {};
    clearStructure();
}

// Settings and the arbitrary camera survive this.
void SFMEngine::clearStructure() {
    _keys.clear();
    _landmarks.clear();
    _tiePoints.clear();
}

void SFMEngine::setImageSize(int width, int height, double displayAspect) {
    _settings.imageWidth = width;
    _settings.imageHeight = height;
    _settings.displayAspect = displayAspect;
}

bool SFMEngine::setGeodesy(const gis::Geodesy* geodesy) {
    // A geodesy without an elevation model is refused, and the one set before stays in use.
    if (!sfm::isSensible(geodesy && geodesy->usingDEM())) return false;
    _settings.geodesy = geodesy;
    return _footprint.initialize(geodesy);
}

void SFMEngine::setPriorSigmas(double focalSigmaFraction, const tnl_vector_3& angleSigmasDegrees) {
    _settings.focalSigmaFraction = focalSigmaFraction;
    // Given in degrees and stored in radians: 2 degrees become about 0.035.
    _settings.angleSigmas = angleSigmasDegrees * gis::toRadians(1);
    _settings.usePriors = true;
}

void SFMEngine::setHeightPriorSigma(double sigma) {
    _settings.heightPriorSigma = sigma;
    _settings.useHeightPriors = true;
}

void SFMEngine::addKey(int id) {
    if (!sfm::isSensible(findKeyIndex(id) < 0)) return;
    // Inserting at the lower bound keeps the order: adding 5 to keys 3 and 9 puts it at index 1
    // and moves 9 to index 2. Indices and pointers obtained earlier are then out of date.
    _keys.insert(std::ranges::lower_bound(_keys, id, {}, &Key::id), {.id = id});
}

void SFMEngine::removeKey(int id) {
    if (!findKey(id)) return;
    std::erase_if(_keys, [id](const Key& key) { return key.id == id; });
    // A tie left behind would look up a key that no longer exists and get the index -1.
    std::erase_if(_tiePoints, [id](const TiePoint& tie) { return tie.keyId == id; });
}

void SFMEngine::setKeyFixedCamera(int id, const tmv_camera& camera, int parts) {
    if (Key* key = findKey(id)) {
        key->fixedCamera = camera;
        key->fixedPartFlags = parts;
    }
}

void SFMEngine::setKeyPriorCamera(int id, const tmv_camera& camera, int parts) {
    if (Key* key = findKey(id)) {
        key->priorCamera = camera;
        key->priorPartFlags = parts;
    }
}

void SFMEngine::setKeyCamera(int id, const tmv_camera& camera) {
    if (Key* key = findKey(id)) key->camera = camera;
}

void SFMEngine::addTiePoint(int keyId, const tnl_vector_2& imagePoint,
                            const tnl_vector_3& worldPoint) {
    if (findKey(keyId)) _tiePoints.push_back({keyId, imagePoint, worldPoint});
}

void SFMEngine::getKeyCameras(std::vector<int>& ids, std::vector<tmv_camera>& cameras) const {
    ids = getKeyIds();
    cameras.clear();
    for (const Key& key : _keys) cameras.push_back(key.camera);
}

void SFMEngine::setArbitraryCameraFixed(const tmv_camera& camera, int parts) {
    _arbCamera.fixedCamera = camera;
    _arbCamera.fixedPartFlags = parts;
}

void SFMEngine::setArbitraryCameraPrior(const tmv_camera& camera, int parts) {
    _arbCamera.priorCamera = camera;
    _arbCamera.priorPartFlags = parts;
}

// Called at the start of an operation, so that a failed one does not leave the figures of its
// predecessor.
void SFMEngine::resetStatistics() {
    _statistics = {};
    _adjustmentSummary = {};
}

int SFMEngine::findKeyIndex(int id) const {
    const auto key = std::ranges::lower_bound(_keys, id, {}, &Key::id);
    return key != _keys.end() && key->id == id ? static_cast<int>(key - _keys.begin()) : -1;
}

// Reports a key that is missing.
SFMEngine::Key* SFMEngine::findKey(int id) {
    const int index = findKeyIndex(id);
    // The pointer is good only until a key is added or removed.
    return sfm::isSensible(index >= 0) ? &_keys[index] : nullptr;
}

std::vector<int> SFMEngine::getKeyIds() const {
    std::vector<int> ids;
    for (const Key& key : _keys) ids.push_back(key.id);
    return ids;
}

double SFMEngine::sigmaAt(int level) const {
    // The noise doubles with each level: a sigma of 0.5 at level 0 is 4 at level 3.
    return std::ldexp(_settings.featureNoiseSigma, level);
}

// In one query, since the tracker may change the set between two.
std::vector<Tessel::TrackPoint> SFMEngine::getFramePoints(int id) const {
    std::vector<Tessel::TrackPoint> points;
    if (sfm::isSensible(_settings.trackSet)) {
        _settings.trackSet->getPoints(id, kMinTrackLength, points);
    }
    return points;
}

// Ids and positions run in parallel and keep the landmarks' ascending order of ids, which the
// matching needs for its binary search.
SFMEngine::Inliers SFMEngine::collectInlierLandmarks() const {
    Inliers inliers;
    for (const Landmark& landmark : _landmarks) {
        if (!landmark.isInlier) continue;
        inliers.ids.push_back(landmark.id);
        inliers.positions.push_back(landmark.position);
    }
    return inliers;
}

std::vector<SFMEngine::Match> SFMEngine::matchLandmarksToFramePoints(const Inliers& inliers,
                                                                     int id) const {
    std::vector<Match> matches;
    for (const Tessel::TrackPoint& point : getFramePoints(id)) {
        const auto found = std::ranges::lower_bound(inliers.ids, point.id);
        if (found == inliers.ids.end() || *found != point.id) continue;
        // The match stores an index into `inliers`, not into `_landmarks`: with inlier ids 4, 9
        // and 12, a point of track 9 gets index 1.
        matches.push_back({static_cast<int>(found - inliers.ids.begin()),
                           tnl_vector_2(point.x, point.y), sigmaAt(point.level)});
    }
    return matches;
}

}  // namespace quarnel::vision
