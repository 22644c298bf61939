// Landmarks from a known camera, and a camera from known landmarks.

#include <Eigen/Eigenvalues>
#include <algorithm>

#include "core/src/vision/georegistration/metadata/GeodesyUtils.h"
#include "core/src/vision/georegistration/structure/Checks.h"
#include "core/src/vision/georegistration/structure/SFMEngine.h"
#include "libs/multiview/estimation/ResectionRANSAC.h"
#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/numerics/tnl_median.h"
#include "quarnel/gis/DigitalElevationModel.h"

namespace quarnel::vision {
namespace {

constexpr std::size_t kMinMatches = 25;
constexpr double kDefaultFocalLength = 1000;

// Passes on the position and intrinsics that are known beforehand. Fixed intrinsics are kept,
// while those of a prior are only a start from which the focal length is refined. Rotation is not
// used here.
void setKnownParts(ResectionRANSAC& ransac, const tmv_camera& camera, int parts, bool isFixed) {
    if (parts == 0) return;
    const DecomposedP known = CameraUtils::DecomposeP(camera);
    if (parts & SFMEngine::kPosition) ransac.setLocation(known.C);
    if (parts & SFMEngine::kIntrinsics) {
        ransac.setIntrinsics(known.K);
        ransac.setRefineFocalLength(!isFixed);
    }
}

}  // namespace

// Terrain and positions are off as a whole. New landmarks that lay lower or higher than those
// around them would outvote these when frames are registered.
double SFMEngine::medianHeightOverTerrain() const {
    // Without landmarks there is nothing to align with, so the first ones are seeded on the
    // terrain itself.
    if (_landmarks.empty()) return 0;
    std::vector<double> heights;
    for (const Landmark& landmark : _landmarks) {
        const gis::GeoCoordinate place = _settings.geodesy->convertECEFtoGeodetic(
            toPoint(landmark.position), gis::Geodesy::GEOID);
        heights.push_back(place.getAltitude() -
                          _settings.geodesy->getDigitalElevationModel()->getElevation(place, true));
    }
    return tnl_median(heights);
}

// The median height of the landmarks over the terrain, as a share of the cameras' mean height over
// the landmarks. With landmarks 20 m over the terrain at a median altitude of 320 m and cameras at
// 1320 m, it is 20 / 1000 = 0.02.
double SFMEngine::shareOverTerrain() const {
    if (_keys.empty() || _landmarks.empty()) return 0;
    const auto heightOf = [this](const tnl_vector_3& point) {
        return _settings.geodesy->convertECEFtoGeodetic(toPoint(point), gis::Geodesy::GEOID)
            .getAltitude();
    };
    std::vector<double> heights;
    for (const Landmark& landmark : _landmarks) heights.push_back(heightOf(landmark.position));
    // Starts at minus the landmarks' median altitude; the loop then adds the mean altitude of the
    // cameras.
    double aboveThem = -tnl_median(heights);
    for (const Key& key : _keys) {
        aboveThem += heightOf(CameraUtils::CameraCentre(key.camera)) / _keys.size();
    }
    return medianHeightOverTerrain() / aboveThem;
}

// Tells whether the camera positions spread far enough in a second direction. Cameras on one
// straight line leave the rotation about that line open, however long the line is.
bool SFMEngine::holdsAttitude() const {
    constexpr double kLeastShare = 0.01;
    if (_keys.empty() || _landmarks.empty()) return false;
    Eigen::Matrix3Xd centres(3, _keys.size());
    for (std::size_t i = 0; i < _keys.size(); ++i) {
        centres.col(i) = CameraUtils::CameraCentre(_keys[i].camera);
    }
    const tnl_vector_3 middle = centres.rowwise().mean();
    double squaredDistance = 0;
    for (const Landmark& landmark : _landmarks) {
        squaredDistance += (landmark.position - middle).squaredNorm() / _landmarks.size();
    }
    centres.colwise() -= middle;
    const tnl_matrix_3x3 scatter = centres * centres.transpose();
    // Eigenvalues come in ascending order, so the middle one measures the spread across the main
    // direction, summed over the keys. With landmarks 1000 away the limit is 10000: four cameras
    // 60 to either side of the line give 14400 and pass, while 50 gives just 10000 and does not.
    return Eigen::SelfAdjointEigenSolver<tnl_matrix_3x3>(scatter).eigenvalues()[1] >
           kLeastShare * squaredDistance;
}

// Creates landmarks where the rays through a key's tracked points meet the terrain, shifted to the
// height of the existing landmarks. The key's camera must already be known; it is read but not
// changed.
void SFMEngine::seedLandmarksFromGround(int id) {
    resetStatistics();
    const int index = findKeyIndex(id);
    if (!sfm::isSensible(usingECEF()) || index < 0) return;

    gis::CameraMetadata metadata;
    GeodesyUtils(_settings.geodesy)
        .cameraToMetadata(_settings.imageWidth, _settings.imageHeight, _keys[index].camera,
                          metadata);
    // Lowers the camera instead of raising the terrain.
    const double raised = medianHeightOverTerrain();
    gis::GeoCoordinate location;
    metadata.getCameraLocation(location);
    // With landmarks 20 m over the terrain, a camera at 1320 m is lowered to 1300 m. Its rays then
    // meet the ground at, say, 300 m, and the points are stored at 320 m.
    location.setAltitude(location.getAltitude() - raised);
    metadata.setCameraLocation(location);
    std::vector<Tessel::TrackPoint> points = getFramePoints(id);
    if (points.empty() || !_footprint.update(metadata)) return;

    // Points that already have a landmark are skipped, or ids would occur twice. The search needs
    // `_landmarks` sorted by id.
    std::erase_if(points, [this](const Tessel::TrackPoint& point) {
        return std::ranges::binary_search(_landmarks, point.id, {}, &Landmark::id);
    });
    createLandmarksFromGround(points, raised);
}

void SFMEngine::createLandmarksFromGround(const std::vector<Tessel::TrackPoint>& candidates,
                                          double raised) {
    const Size size(_settings.imageWidth, _settings.imageHeight);
    for (const Tessel::TrackPoint& point : candidates) {
        gis::GeoCoordinate ground;
        // Rays that miss the terrain yield no landmark and lower the ratio.
        if (!_footprint.imageToGround(ground, size, Point<double>(point.x, point.y))) continue;
        ground.setAltitude(ground.getAltitude() + raised);
        const Point<double> position =
            _settings.geodesy->convertGeodeticToECEF(ground, _footprint.getVerticalDatum());
        _landmarks.push_back({point.id, toVector(position)});
        ++_statistics.count;
    }
    // Restores the order by id, on which the binary searches here and in the matching rely.
    std::ranges::sort(_landmarks, {}, &Landmark::id);
    _statistics.ratio = candidates.empty() ? 1 : double(_statistics.count) / candidates.size();
}

bool SFMEngine::resectKey(int id) {
    Key* key = findKey(id);
    return key && resect(*key);
}

// Resects a camera that is not among the keys; `id` only selects the frame whose points are used.
// If this fails, `camera` receives the one held from before.
bool SFMEngine::solveArbitraryCamera(int id, tmv_camera& camera) {
    if (!sfm::isSensible(_arbCamera.hasDistinctParts())) return false;
    _arbCamera.id = id;
    const bool solved = resect(_arbCamera);
    camera = _arbCamera.camera;
    return solved;
}

tnl_matrix_3x3 SFMEngine::defaultIntrinsics() const {
    const double width = _settings.imageWidth, height = _settings.imageHeight;
    // Scales for pixels that are not square. At 1920 x 1080 and an aspect of 16:9 both focal
    // lengths are 1000; at 720 x 480 and 4:3 the vertical one is about 889.
    const double fy = kDefaultFocalLength * height * _settings.displayAspect / width;
    return tnl_matrix_3x3{{kDefaultFocalLength, 0, width / 2}, {0, fy, height / 2}, {0, 0, 1}};
}

// Estimates the key's camera from landmarks that its frame observes. It relies on the inlier flags
// as they stand and does not screen again. The camera and the stored inliers change only if RANSAC
// succeeds.
bool SFMEngine::resect(Key& key) {
    if (!QUARNEL_CHECK_AS(_landmarks.size() != 0, "landmarks_.size() != 0") ||
        !QUARNEL_CHECK_AS(_settings.featureNoiseSigma > 0, "featureNoiseSigma_ > 0") ||
        !QUARNEL_CHECK_AS(_tiePoints.empty() || _settings.tiePointImageSigma > 0,
                          "tiePoints_.empty() || tiePointImageSigma_ > 0")) {
        return false;
    }
    resetStatistics();

    const Inliers landmarks = collectInlierLandmarks();
    Correspondences all;
    std::vector<double> sigmas;
    for (const Match& match : matchLandmarksToFramePoints(landmarks, key.id)) {
        all.image.push_back(match.pixel);
        all.world.push_back(landmarks.positions[match.landmark]);
        sigmas.push_back(match.sigma);
    }
    if (sigmas.size() < kMinMatches || !sfm::isHandled(!(key.fixedPartFlags & kRotation))) {
        return false;
    }

    ResectionRANSAC ransac;
    ransac.setCorrespondences(all.image, all.world, sigmas);
    ransac.setIntrinsics(defaultIntrinsics());
    ransac.setRefineFocalLength(true);
    // The order matters: defaults come first, then fixed parts, then priors, and a later call
    // replaces what an earlier one set.
    setKnownParts(ransac, key.fixedCamera, key.fixedPartFlags, true);
    setKnownParts(ransac, key.priorCamera, key.priorPartFlags, false);
    if (!ransac.run()) return false;

    key.camera = ransac.getCamera();
    std::vector<int> inliers;
    ransac.getInliers(inliers);
    _resectionInliers = {};
    for (const int i : inliers) {
        // RANSAC returns indices into the correspondences passed to it, not landmark ids.
        _resectionInliers.image.push_back(all.image[i]);
        _resectionInliers.world.push_back(all.world[i]);
    }
    _statistics = {ransac.getInlierCount(), ransac.getInlierFraction(), ransac.getResidual()};
    return true;
}

}  // namespace quarnel::vision
