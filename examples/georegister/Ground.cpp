#include "Ground.h"

#include <quarnel/gis/DigitalTerrainElevationData.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <numbers>
#include <optional>

#include "Footprint.h"
#include "Require.h"

using namespace quarnel;
using gis::CameraMetadata;
using gis::GeoCoordinate;
using gis::Geodesy;

namespace {

constexpr double kCachedDegrees = 0.2;

constexpr auto kGroundPoints = {&CameraMetadata::getImageCenter, &CameraMetadata::getImageUpperLeft,
                                &CameraMetadata::getImageUpperRight,
                                &CameraMetadata::getImageLowerRight,
                                &CameraMetadata::getImageLowerLeft};

/// Goes by the distances of the ground points, which shrink as the ground rises towards the camera.
/// Nothing without any, or if they are about straight below.
std::optional<double> findHeight(const CameraMetadata& camera) {
    constexpr double kLeastDistance = 0.05;  // of the altitude
    CameraMetadata atSeaLevel;
    gis::FourCorners footprint;
    footprint.initialize(nullptr);
    if (!footprint.update(camera) || !footprint.get(atSeaLevel)) return std::nullopt;

    GeoCoordinate sensor;
    camera.getCameraLocation(sensor);
    double products = 0, squares = 0;
    for (const auto get : kGroundPoints) {
        GeoCoordinate stated, lower;
        if (!(camera.*get)(stated) || !isKnown(stated) || !(atSeaLevel.*get)(lower)) continue;
        const Point<double> a = Geodesy::convertEllipsoidGeodeticToNED(sensor, stated);
        const Point<double> b = Geodesy::convertEllipsoidGeodeticToNED(sensor, lower);
        products += a.getX() * b.getX() + a.getY() * b.getY();
        squares += b.getX() * b.getX() + b.getY() * b.getY();
    }
    const double altitude = sensor.getAltitude();
    if (!(std::sqrt(squares) > kLeastDistance * altitude)) return std::nullopt;
    return altitude * (1 - products / squares);
}

}  // namespace

/// Is as high at each place as where the camera looked near there, and at sea level before that.
class Ground::Seen : public gis::DigitalElevationModel {
public:
    Seen() { _initialized = true; }

    bool isEmpty() const { return _places.empty(); }
    void add(const GeoCoordinate& place) {
        constexpr std::size_t kMost = 1000;
        _places.push_back(place);
        if (_places.size() > kMost) _places.pop_front();
    }

    Seen* clone() const override { return new Seen(*this); }
    bool initialize(const std::string&, double) override { return true; }
    bool getElevation(double& elevation, double latitude, double longitude, bool) override {
        constexpr double kReach = 30 / 111e3;  // 30 m, in degrees of latitude
        const double shrinkage = std::cos(latitude * std::numbers::pi / 180);
        double sum = 0, weights = 0;
        for (const GeoCoordinate& place : _places) {
            const double north = (place.getLatitude() - latitude) / kReach;
            const double east =
                std::remainder(place.getLongitude() - longitude, 360) * shrinkage / kReach;
            const double weight = std::pow(1 + north * north + east * east, -2);
            sum += weight * place.getAltitude();
            weights += weight;
        }
        elevation = isEmpty() ? 0 : sum / weights;
        return true;
    }
    bool getElevations(std::vector<short>&, unsigned int&, double&, double&, GeoCoordinate&,
                       const GeoCoordinate&, bool) override {
        return false;
    }

private:
    std::deque<GeoCoordinate> _places;
};

Ground::Ground(const std::string& geoidFolder, const std::string& terrainFolder)
    : _terrainFolder(terrainFolder) {
    if (terrainFolder.empty()) {
        _model = std::make_unique<Seen>();
        _seen = static_cast<Seen*>(_model.get());
    } else {
        _model = std::make_unique<gis::DigitalTerrainElevationData>();
        require(_model->initialize(terrainFolder, kCachedDegrees), terrainFolder, "holds no DTED");
    }
    _geodesy.initialize(geoidFolder, _model.get());
    require(_geodesy.usingGeoid(), geoidFolder, "holds no EGM2008 grid; name one with --geoid");
    _footprint.initialize(&_geodesy);
}

Ground::~Ground() = default;

bool Ground::isHeightKnown() const {
    return !_seen || !_seen->isEmpty();
}

void Ground::lookAt(const CameraMetadata& camera) {
    GeoCoordinate place;
    const bool hasPlace = std::ranges::any_of(
        kGroundPoints, [&](auto get) { return (camera.*get)(place) && isKnown(place); });
    double height = 0;
    if (!_seen) {
        if (_checked) return;
        if (!hasPlace) camera.getCameraLocation(place);
        require(_model->getElevation(height, place.getLatitude(), place.getLongitude(), false),
                _terrainFolder, "has no terrain where the flight begins");
        _checked = true;
    } else if (hasPlace) {
        constexpr double kLeastHeight = 1;  // 0 often stands for one that is not known
        if (place.isAltitudeSet()) {
            height =
                _geodesy.getHeight(place, camera.getFrameCenterVerticalDatum(), Geodesy::GEOID);
        }
        const bool isStated = std::abs(height) >= kLeastHeight && std::isfinite(height);
        if (const auto found = isStated ? std::optional(height) : findHeight(camera)) {
            place.setAltitude(*found);
            _seen->add(place);
        }
    }
}

CameraMetadata Ground::completed(CameraMetadata camera, const Size& size) const {
    _footprint.repairMetadata(camera, double(size.getWidth()) / size.getHeight(), true);
    if (GeoCoordinate location; camera.getCameraLocation(location) && isKnown(location)) {
        location.setAltitude(
            _geodesy.getHeight(location, camera.getSensorVerticalDatum(), Geodesy::GEOID));
        camera.setCameraLocation(location);
        camera.setSensorVerticalDatum(Geodesy::GEOID);
    }
    return camera;
}
