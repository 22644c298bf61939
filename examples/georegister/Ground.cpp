#include "Ground.h"

#include <quarnel/gis/DigitalTerrainElevationData.h>

#include <cmath>
#include <numbers>

#include "Footprint.h"
#include "Require.h"

using namespace quarnel;
using gis::GeoCoordinate;
using gis::Geodesy;

namespace {

constexpr double kCachedDegrees = 0.2;

class LevelGround : public gis::DigitalElevationModel {
public:
    explicit LevelGround(double height) : _height(height) { _initialized = true; }

    LevelGround* clone() const override { return new LevelGround(*this); }
    bool initialize(const std::string&, double) override { return true; }
    bool getElevation(double& elevation, double, double, bool) override {
        elevation = _height;
        return true;
    }
    bool getElevations(std::vector<short>&, unsigned int&, double&, double&, GeoCoordinate&,
                       const GeoCoordinate&, bool) override {
        return false;
    }

private:
    double _height;
};

/// Whether the angles look far away from the frame centre. Producers of Predator sets disagree on
/// what their angles mean, but not on their ground points.
bool contradictsItself(const gis::CameraMetadata& camera) {
    constexpr double kRadiansPerDegree = std::numbers::pi / 180;
    constexpr double kLargestMiss = 30 * kRadiansPerDegree;
    GeoCoordinate sensor, centre;
    double azimuth = 0, elevation = 0;
    if (!camera.getCameraLocation(sensor) || !camera.getImageCenter(centre) || !isKnown(centre) ||
        !camera.getCameraAzimuthAngle(azimuth) || !camera.getCameraElevationAngle(elevation)) {
        return false;
    }
    azimuth *= kRadiansPerDegree;
    elevation *= kRadiansPerDegree;
    const Point<double> boresight(std::cos(elevation) * std::cos(azimuth),
                                  std::cos(elevation) * std::sin(azimuth), -std::sin(elevation));
    Point<double> toCentre = Geodesy::convertEllipsoidGeodeticToNED(sensor, centre);
    return toCentre.normalize() && toCentre.dot(boresight) < std::cos(kLargestMiss);
}

}  // namespace

Ground::Ground(const std::string& geoidFolder, const std::string& terrainFolder)
    : _terrainFolder(terrainFolder) {
    if (terrainFolder.empty()) {
        _model = std::make_unique<LevelGround>(0);
    } else {
        _model = std::make_unique<gis::DigitalTerrainElevationData>();
        require(_model->initialize(terrainFolder, kCachedDegrees), terrainFolder, "holds no DTED");
    }
    _geodesy.initialize(geoidFolder, _model.get());
    require(_geodesy.usingGeoid(), geoidFolder, "holds no EGM2008 grid; name one with --geoid");
    _footprint.initialize(&_geodesy);
}

void Ground::settleUnder(const gis::CameraMetadata& camera) {
    if (_settled) return;
    GeoCoordinate centre;
    const bool hasCentre = camera.getImageCenter(centre) && isKnown(centre);
    if (!_terrainFolder.empty()) {
        _settled = hasCentre || (camera.getCameraLocation(centre) && isKnown(centre));
        double height = 0;
        require(!_settled || _model->getElevation(height, centre.getLatitude(),
                                                  centre.getLongitude(), false),
                _terrainFolder, "has no terrain where the flight begins");
    } else if (hasCentre && centre.isAltitudeSet() && std::isfinite(centre.getAltitude())) {
        auto level = std::make_unique<LevelGround>(
            _geodesy.getHeight(centre, camera.getFrameCenterVerticalDatum(), Geodesy::GEOID));
        _geodesy.setDigitalElevationModel(level.get());
        _model = std::move(level);
        _settled = true;
    }
}

gis::CameraMetadata Ground::completed(gis::CameraMetadata camera, const Size& size) const {
    if (contradictsItself(camera)) {
        camera.clear(gis::CameraMetadata::CAMERA_AZIMUTH_ANGLE);
        camera.clear(gis::CameraMetadata::CAMERA_ELEVATION_ANGLE);
        camera.clear(gis::CameraMetadata::CAMERA_ROLL_ANGLE);
    }
    _footprint.repairMetadata(camera, double(size.getWidth()) / size.getHeight(), true);
    if (GeoCoordinate location; camera.getCameraLocation(location) && isKnown(location)) {
        location.setAltitude(
            _geodesy.getHeight(location, camera.getSensorVerticalDatum(), Geodesy::GEOID));
        camera.setCameraLocation(location);
        camera.setSensorVerticalDatum(Geodesy::GEOID);
    }
    return camera;
}
