/*
 * Keeps a model of the ground's height for the geodesy and footprint calculations. With a terrain
 * folder the heights come from DTED, and the list of places merely marks that the terrain was
 * checked. Without one, each record given to lookAt may add a place, and the height anywhere is a
 * weighted mean over these. Records go through completed first, so that altitudes count from the
 * geoid.
 */
#include "Ground.h"

#include <quarnel/gis/DigitalTerrainElevationData.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <numbers>

#include "Footprint.h"
#include "Require.h"

using namespace quarnel;
using gis::CameraMetadata;
using gis::GeoCoordinate;
using gis::Geodesy;

namespace {

constexpr double kCachedDegrees = 0.2;

// The centre comes first because lookAt stops at the first known point, so a corner only stands in
// for it.
constexpr auto kGroundPoints = {&CameraMetadata::getImageCenter, &CameraMetadata::getImageUpperLeft,
                                &CameraMetadata::getImageUpperRight,
                                &CameraMetadata::getImageLowerRight,
                                &CameraMetadata::getImageLowerLeft};

/// Is at sea level while there are no places, and then as high as those nearby. Their average evens
/// out the errors of single ones.
class SeenGround : public gis::DigitalElevationModel {
public:
    explicit SeenGround(const std::deque<GeoCoordinate>& places) : _places(places) {
        _initialized = true;
    }

    // The copy refers to the same list, so it too follows places added later.
    SeenGround* clone() const override { return new SeenGround(*this); }
    bool initialize(const std::string&, double) override { return true; }
    bool getElevation(double& elevation, double latitude, double longitude, bool) override {
        constexpr double kReach = 30 / 111e3;  // 30 m, in degrees of latitude
        const double shrinkage = std::cos(latitude * std::numbers::pi / 180);
        double sum = 0, weights = 0;
        for (const GeoCoordinate& place : _places) {
            const double north = place.getLatitude() - latitude;
            // The remainder takes the short way round at the 180th meridian: from 179.9 to -179.9
            // is 0.2 degrees, not 359.8.
            const double east = std::remainder(place.getLongitude() - longitude, 360) * shrinkage;
            // Falls with the fourth power of the distance, softened by kReach so that a place
            // right here does not divide by zero. Compared with that one, a place 30 m off weighs
            // a quarter and one 90 m off a hundredth.
            const double weight = std::pow(std::hypot(kReach, north, east), -4);
            sum += weight * place.getAltitude();
            weights += weight;
        }
        elevation = _places.empty() ? 0 : sum / weights;
        return true;
    }
    bool getElevations(std::vector<short>&, unsigned int&, double&, double&, GeoCoordinate&,
                       const GeoCoordinate&, bool) override {
        return false;
    }

private:
    const std::deque<GeoCoordinate>& _places;
};

/// Goes by the distances of the ground points, which are shorter than at sea level if the ground is
/// higher. Not a number without any, or if there is but a centre about straight below.
double findHeight(const CameraMetadata& camera) {
    constexpr double kLeastDistance = 0.05;  // of the altitude
    CameraMetadata atSeaLevel;
    gis::FourCorners footprint;
    footprint.initialize(nullptr);
    footprint.update(camera);
    footprint.get(atSeaLevel);

    GeoCoordinate below;
    camera.getCameraLocation(below);
    const double altitude = below.getAltitude();
    below.setAltitude(0);
    double stated = 0, expected = 0;
    for (const auto get : kGroundPoints) {
        GeoCoordinate point, lower;
        // A point missing on either side is left out of both sums, so that they stay comparable.
        if (!(camera.*get)(point) || !isKnown(point) || !(atSeaLevel.*get)(lower)) continue;
        point.setAltitude(0);
        stated += Geodesy::getEllipsoidDistance(below, point);
        expected += Geodesy::getEllipsoidDistance(below, lower);
    }
    // By similar triangles: from 1500 m up, distances that add up to 720 m instead of 800 m put
    // the ground at 1500 * (1 - 0.9) = 150 m. The least distance keeps the divisor away from zero,
    // and lookAt drops the NAN.
    return expected > kLeastDistance * altitude ? altitude * (1 - stated / expected) : NAN;
}

}  // namespace

Ground::Ground(const std::string& geoidFolder, const std::string& terrainFolder)
    : _terrainFolder(terrainFolder) {
    if (terrainFolder.empty()) {
        // Holds a reference to _places, which is declared before _model and so outlives it.
        _model = std::make_unique<SeenGround>(_places);
    } else {
        _model = std::make_unique<gis::DigitalTerrainElevationData>();
        require(_model->initialize(terrainFolder, kCachedDegrees), terrainFolder, "holds no DTED");
    }
    _geodesy.initialize(geoidFolder, _model.get());
    require(_geodesy.usingGeoid(), geoidFolder, "holds no EGM2008 grid; name one with --geoid");
    _footprint.initialize(&_geodesy);
}

void Ground::lookAt(const CameraMetadata& camera) {
    constexpr double kLeastHeight = 1;  // 0 often stands for one that is not known
    constexpr std::size_t kMostPlaces = 1000;
    GeoCoordinate place;
    const auto find = [&](auto get) { return (camera.*get)(place) && isKnown(place); };
    // The search leaves the point it stopped at in `place`, which the rest of the method uses.
    const bool hasPlace = std::ranges::any_of(kGroundPoints, find);
    double height = 0;
    if (!_terrainFolder.empty()) {
        if (isHeightKnown()) return;  // The terrain is checked once.
        if (!hasPlace && !find(&CameraMetadata::getCameraLocation)) return;
        require(_model->getElevation(height, place.getLatitude(), place.getLongitude(), false),
                _terrainFolder, "has no terrain where the flight begins");
    } else {
        if (!hasPlace) return;
        const bool isStated = std::abs(place.getAltitude()) >= kLeastHeight;
        height = isStated ? _geodesy.getHeight(place, camera.getFrameCenterVerticalDatum(),
                                               Geodesy::GEOID)
                          : findHeight(camera);
        if (!std::isfinite(height)) return;
    }
    place.setAltitude(height);
    _places.push_back(place);
    // Forgets the oldest place, which bounds the loop in getElevation.
    if (_places.size() > kMostPlaces) _places.pop_front();
}

CameraMetadata Ground::completed(CameraMetadata camera, const Size& size) const {
    _footprint.repairMetadata(camera, double(size.getWidth()) / size.getHeight(), true);
    if (GeoCoordinate location; camera.getCameraLocation(location) && isKnown(location)) {
        // Altitude and datum have to change together, or a later conversion would start from the
        // wrong surface.
        location.setAltitude(
            _geodesy.getHeight(location, camera.getSensorVerticalDatum(), Geodesy::GEOID));
        camera.setCameraLocation(location);
        camera.setSensorVerticalDatum(Geodesy::GEOID);
    }
    return camera;
}
